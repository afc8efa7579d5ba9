/*
 * Turns JSON text into values and back. Both readers go through parse(), which lets the library's
 * events drive a Builder that puts each value in its place and notes where reading stopped. A
 * parsed value does not remember where it stood, so error_at() walks the valid text again along a
 * path of positions to find a line and column. Whole values are written by the library, single
 * strings by append_json_string().
 */
#include "base/json.h"

#include <algorithm>
#include <array>
#include <vector>

#include <fmt/format.h>

#include "base/secret.h"
#include "base/text.h"

namespace pexlo {

namespace {

constexpr std::size_t deepest_level = 127;

// Reading stopped behind the first `read` bytes.
JsonError error_behind(std::string reason, std::string_view text, std::size_t read)
{
    auto before = text.substr(0, read);
    auto line_start = before.rfind('\n') + 1; // 0 in the first line
    return {std::move(reason), 1 + static_cast<std::size_t>(std::ranges::count(before, '\n')),
            read - line_start};
}

// Builds the value from the library's parsing events, which carry no limit of their own.
template <class Json>
class Builder {
public:
    using string_t = std::string;

    explicit Builder(Json& root) : root_(root) {}

    bool null() { return add(nullptr); }
    bool boolean(bool value) { return add(value); }
    bool number_integer(std::int64_t value)
    {
        // Signed zero is the one integer that only a float can hold.
        return value == 0 ? add(-0.0) : add(value);
    }
    bool number_unsigned(std::uint64_t value) { return add(value); }
    bool number_float(double value, const string_t&) { return add(value); }
    bool string(string_t& value) { return add(std::move(value)); }
    bool binary(typename Json::binary_t&) { return false; }

    bool start_object(std::size_t) { return open(Json::object()); }
    bool key(string_t& name)
    {
        auto& members = open_.back()->template get_ref<typename Json::object_t&>();
        if constexpr (std::is_same_v<Json, ParsedJson>) {
            // Not `operator[]`, which would look for an earlier occurrence.
            members.push_back({std::move(name), Json()});
            place_ = &members.back().second;
        } else {
            // A repeated key gives the same slot again, so the later value replaces the earlier:
            // {"a":1,"a":2} ends with 2.
            place_ = &members[std::move(name)];
        }
        return true;
    }
    bool end_object() { return close(); }
    bool start_array(std::size_t) { return open(Json::array()); }
    bool end_array() { return close(); }

    // The library's own text quotes the input, which may hold a secret.
    bool parse_error(std::size_t position, const std::string&, const nlohmann::detail::exception&)
    {
        position_ = position;
        return false;
    }

    JsonError error(std::string_view text) const
    {
        // Asked first: the library reports no position when a handler itself stops the parse, so
        // this error carries no line.
        if (too_deep_)
            return {"recursion limit exceeded"};
        if (complete_ && open_.empty())
            return error_behind("trailing characters", text, position_);
        // The library counts the end of the input as one more byte read, so a position past the
        // text means that it ran out.
        if (position_ > text.size())
            return error_behind("EOF while parsing a value", text, text.size());
        return error_behind("invalid JSON", text, position_);
    }

private:
    template <class Value>
    bool add(Value&& value)
    {
        *next_place() = std::forward<Value>(value);
        complete_ = true;
        return true;
    }
    Json* next_place()
    {
        if (open_.empty())
            return &root_;
        if (open_.back()->is_object())
            return place_;
        return &open_.back()->template get_ref<typename Json::array_t&>().emplace_back();
    }
    bool open(Json container)
    {
        // The root container is level 1, so the 128th open one is refused. This also bounds how
        // deep free_value() and wipe() recurse into a parsed value.
        if (open_.size() == deepest_level) {
            too_deep_ = true;
            return false;
        }
        // Taken before the push, while open_.back() is still the container around this one.
        auto* place = next_place();
        *place = std::move(container);
        open_.push_back(place);
        complete_ = true; // once it is closed
        return true;
    }
    bool close()
    {
        open_.pop_back();
        return true;
    }

    Json& root_;
    // From the root inward. The pointers stay valid because a container gains no member while one
    // inside it is open.
    std::vector<Json*> open_;
    Json* place_ = nullptr;
    std::size_t position_ = 0;
    bool complete_ = false, too_deep_ = false;
};

// The library takes two texts that are no JSON: one with a byte order mark, and one that goes on behind a
// zero byte.
template <class Json>
std::expected<Json, JsonError> parse(std::string_view text)
{
    if (text.starts_with("\xef\xbb\xbf"))
        return std::unexpected(error_behind("invalid JSON", text, 1));
    if (auto zero = text.find('\0'); zero != text.npos)
        return std::unexpected(error_behind("invalid JSON", text, zero + 1));
    Json root;
    Builder builder(root);
    if (Json::sax_parse(text, &builder))
        return root;
    return std::unexpected(builder.error(text));
}

// Nothing in it needs an escape or a second look, as in every key and most values.
bool is_plain_ascii(std::string_view text)
{
    static constexpr auto is_plain = [] {
        std::array<bool, 256> plain{};
        for (std::size_t byte = 0x20; byte < 0x80; ++byte)
            plain[byte] = byte != '"' && byte != '\\';
        return plain;
    }();
    // Unsigned, since a plain char may be negative for bytes from 0x80 on and would index outside
    // the table.
    return std::ranges::all_of(text, [](unsigned char byte) { return is_plain[byte]; });
}

// ---- Finding a place again in a text that was parsed before ----

std::size_t skip_space(std::string_view text, std::size_t position)
{
    return std::min(text.find_first_not_of(" \t\r\n", position), text.size());
}

// Expects the opening quote at `position` and gives the place behind the closing one. A backslash
// takes the next byte with it, so the inner quote of "a\"b" does not end the string.
std::size_t skip_string(std::string_view text, std::size_t position)
{
    for (++position; position < text.size() && text[position] != '"'; ++position)
        if (text[position] == '\\')
            ++position;
    return position + 1;
}

// Needs valid text with a value that starts at `position`. Strings are passed over whole, so
// brackets in them do not count: [1,"]"] ends at 7.
std::size_t skip_value(std::string_view text, std::size_t position)
{
    int depth = 0;
    do {
        char c = text[position];
        if (c == '"') {
            position = skip_string(text, position);
            // Goes to the loop's condition: at depth 0 the string was the whole value.
            continue;
        }
        depth += c == '{' || c == '[' ? 1 : c == '}' || c == ']' ? -1 : 0;
        ++position;
        if (depth == 0 && c != '}' && c != ']') // A number or a word.
            position = std::min(text.find_first_of(",]} \t\r\n", position), text.size());
    } while (depth > 0 && position < text.size());
    return position;
}

// The start of a member's or an element's value.
std::size_t enter(std::string_view text, std::size_t position, std::size_t element)
{
    // For {"a":1,"b":2} and element 1: past the key and colon to 5, past the value and comma to 7,
    // past the second key and colon to 11, where the 2 stands.
    bool object = text[position] == '{';
    for (position = skip_space(text, position + 1);; --element) {
        if (object)
            position = skip_space(text, skip_space(text, skip_string(text, position)) + 1);
        if (element == 0)
            return position;
        position = skip_space(text, skip_space(text, skip_value(text, position)) + 1);
    }
}

}

std::string JsonError::text() const
{
    return line == 0 ? reason : fmt::format("{} at line {} column {}", reason, line, column);
}

std::expected<ParsedJson, JsonError> parse_json(std::string_view text)
{
    return parse<ParsedJson>(text);
}

json read_json(std::string_view text)
{
    return parse<json>(text).value_or(json(json::value_t::discarded));
}

JsonError error_at(std::string reason, std::string_view text, const JsonPath& path)
{
    // The path has the innermost level first, hence the walk from its back. The column is that of
    // the value's last byte: 6 for {"a":1} and a path of one 0.
    auto position = skip_space(text, 0);
    for (auto level = path.rbegin(); level != path.rend(); ++level)
        position = enter(text, position, *level);
    return error_behind(std::move(reason), text, skip_value(text, position));
}

json free_value(const ParsedJson& value)
{
    if (value.is_object()) {
        json object = json::object();
        // Assignment lets the last of several equal keys win, as in read_json().
        for (const auto& [key, member] : value.get_ref<const ParsedJson::object_t&>())
            object[key] = free_value(member);
        return object;
    }
    if (value.is_array()) {
        json array = json::array();
        for (const auto& element : value)
            array.push_back(free_value(element));
        return array;
    }
    return json(value);
}

std::string write_json(const json& value)
{
    // No indentation, non-ASCII text left as it is, and U+FFFD for invalid UTF-8, where the
    // default handler would throw.
    return value.dump(-1, ' ', false, json::error_handler_t::replace);
}

void append_json_string(std::string& out, std::string_view text)
{
    if (is_plain_ascii(text)) [[likely]] {
        out += '"';
        out += text;
        out += '"';
        return;
    }
    if (!is_utf8(text)) [[unlikely]]
        return append_json_string(out, utf8_lossy(text));
    constexpr std::string_view digits = "0123456789abcdef";
    out += '"';
    std::size_t plain = 0; // start of what needs no escape
    for (std::size_t i = 0; i < text.size(); ++i) {
        auto byte = static_cast<unsigned char>(text[i]);
        if (byte >= 0x20 && byte != '"' && byte != '\\') [[likely]]
            continue;
        // Copies the run before this byte in one piece. In a"b the quote at 1 brings out the a,
        // then its escape; the b follows after the loop.
        out.append(text, plain, i - plain);
        plain = i + 1;
        out += '\\';
        constexpr std::string_view short_escapes = "\b\t\n\f\r", letters = "btnfr";
        if (auto which = short_escapes.find(text[i]); which != short_escapes.npos)
            out += letters[which];
        else if (byte >= 0x20)
            out += text[i];
        else
            out.append({'u', '0', '0', digits[byte >> 4], digits[byte & 15]});
    }
    out.append(text, plain);
    out += '"';
}

void wipe(ParsedJson& value)
{
    if (value.is_string())
        wipe(value.get_ref<std::string&>());
    else if (value.is_structured())
        for (auto& element : value)
            wipe(element);
}

}
