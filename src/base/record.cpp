/*
 * Reads and writes records through a RecordType, the table of their fields with key, offset and
 * value functions, so that one set of untyped functions serves different records. Reading hands
 * each member to its field's own reader. A failure sets its reason where it occurs, and each level
 * on the way out adds its position, so the path has the innermost first, as error_at() in json.h
 * takes it. JsonWriter builds the text; first_ and depth_ decide on commas and indentation.
 */
#include "base/record.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include <fmt/format.h>

namespace pexlo {

namespace {

constexpr std::size_t usual_size = 500; // of a record's text, in bytes

std::string_view kind_of(const ParsedJson& value)
{
    switch (value.type()) {
    case json::value_t::null:
        return "null";
    case json::value_t::boolean:
        return "boolean";
    case json::value_t::number_integer:
    case json::value_t::number_unsigned:
        return "integer";
    case json::value_t::number_float:
        return "floating point number";
    case json::value_t::string:
        return "string";
    case json::value_t::array:
        return "sequence";
    default:
        return "map";
    }
}

bool may_be_absent(const RecordField& field)
{
    // Asked for the object form alone, where an absent member leaves the field as the record had
    // it.
    return field.rule != FieldRule::Plain || field.type->optional;
}

void* member_of(void* record, const RecordField& field)
{
    return static_cast<std::byte*>(record) + field.offset;
}

bool read_object_form(Reading& reading, const ParsedJson& from, void* record, const RecordType& type)
{
    const auto& fields = type.fields;
    // One bit for each field, so a record can have at most 64.
    std::uint64_t seen = 0;
    // Keys mostly come in the record's own order, so each search begins behind the last hit.
    std::size_t next = 0, position = 0;
    for (const auto& [key, value] : from.get_ref<const ParsedJson::object_t&>()) {
        // With fields a, b, c and keys c, a: c takes three tries and sets `next` to 3, which wraps
        // to 0 and finds a at once. A key that matches no field is passed over.
        std::size_t field = next, tried = 0;
        for (; tried < fields.size(); ++tried, ++field) {
            if (field >= fields.size())
                field = 0;
            if (fields[field].key == key)
                break;
        }
        if (tried < fields.size()) {
            auto bit = std::uint64_t{1} << field;
            // fail() gives false, so inside() runs as well and its false is the result.
            if (seen & bit)
                return reading.fail(fmt::format("duplicate field `{}`", key)) || reading.inside(position);
            if (!fields[field].type->read(reading, value, member_of(record, fields[field])))
                return reading.inside(position);
            seen |= bit;
            next = field + 1;
        }
        // Unknown members count too, since error_at() counts every member in the text.
        ++position;
    }
    // No inside() here: what is absent has no place, so the error points to the record itself.
    // With three fields and `seen` at 0b101, field 1 is missing.
    for (std::size_t field = 0; field < fields.size(); ++field)
        if (!(seen >> field & 1) && !may_be_absent(fields[field]))
            return reading.fail(fmt::format("missing field `{}`", fields[field].key));
    return true;
}

bool read_array_form(Reading& reading, const ParsedJson& from, void* record, const RecordType& type)
{
    const auto& fields = type.fields;
    for (std::size_t i = 0; i < fields.size(); ++i) {
        // Elements belong to fields by position. Here only the rule lets a field be absent: a
        // Plain one must be there even if its type is optional.
        if (i < from.size()) {
            if (!fields[i].type->read(reading, from[i], member_of(record, fields[i])))
                return reading.inside(i);
        } else if (fields[i].rule == FieldRule::Plain) {
            return reading.fail(fmt::format("invalid length {}, expected struct {} with {} element{}", i,
                                            type.cited_as, fields.size(), fields.size() == 1 ? "" : "s"));
        }
    }
    if (from.size() > fields.size())
        return reading.fail(
                   fmt::format("invalid length {}, expected fewer elements in array", from.size())) ||
               reading.inside(fields.size());
    return true;
}

}

void JsonWriter::begin(char bracket)
{
    if (out_.empty())
        out_.reserve(usual_size);
    out_ += bracket;
    ++depth_;
    first_ = true;
}

void JsonWriter::end(char bracket)
{
    // Lowered first, so that the bracket lines up with the line that opened it. An empty container
    // still has first_ set and stays on one line, as {}.
    --depth_;
    if (!first_)
        new_line();
    first_ = false;
    out_ += bracket;
}

void JsonWriter::key(std::string_view name)
{
    separate();
    text(name);
    out_ += ':';
    if (indented_)
        out_ += ' ';
}

void JsonWriter::separate()
{
    if (!first_)
        out_ += ',';
    first_ = false;
    new_line();
}

void JsonWriter::new_line()
{
    if (!indented_)
        return;
    out_ += '\n';
    out_.append(static_cast<std::size_t>(depth_) * 2, ' ');
}

void JsonWriter::number(double value)
{
    // JSON has no form for NaN or infinity.
    if (!std::isfinite(value)) {
        out_ += "null";
        return;
    }
    char digits[32];
    auto end = std::to_chars(digits, digits + sizeof digits, value).ptr;
    std::string_view text(digits, static_cast<std::size_t>(end - digits));
    out_ += text;
    // 1 becomes 1.0, so that it reads back as a float; 1e+20 is left alone.
    if (text.find_first_of(".e") == text.npos)
        out_ += ".0";
}

void JsonWriter::integer(std::int64_t value)
{
    fmt::format_int digits(value);
    out_.append(digits.data(), digits.size());
}

void JsonWriter::integer(std::uint64_t value)
{
    fmt::format_int digits(value);
    out_.append(digits.data(), digits.size());
}

bool Reading::wrong_kind(const ParsedJson& found, std::string_view expected)
{
    return fail(fmt::format("invalid type: {}, expected {}", kind_of(found), expected));
}

bool Reading::out_of_range(std::string_view expected)
{
    return fail(fmt::format("invalid value: integer out of range, expected {}", expected));
}

// Gives false, as do inside() and the two above, so that a reader can return the call directly.
bool Reading::fail(std::string reason)
{
    reason_ = std::move(reason);
    return false;
}

bool Reading::inside(std::size_t element)
{
    path_.push_back(element);
    return false;
}

bool read_record(Reading& reading, const ParsedJson& from, void* record, const RecordType& type)
{
    if (from.is_object())
        return read_object_form(reading, from, record, type);
    if (from.is_array())
        return read_array_form(reading, from, record, type);
    return reading.wrong_kind(from, fmt::format("struct {}", type.cited_as));
}

// Lays a partial object over a record that already has values: {"a":null,"b":2} changes b alone.
// Unknown keys are passed over, a repeated key takes effect each time, and members before a
// failing one have been written already.
bool read_over(Reading& reading, const ParsedJson& from, void* record, const RecordType& type)
{
    if (!from.is_object())
        return reading.wrong_kind(from, fmt::format("struct {}", type.cited_as));
    std::size_t position = 0;
    for (const auto& [key, value] : from.get_ref<const ParsedJson::object_t&>()) {
        auto field = std::ranges::find(type.fields, std::string_view(key), &RecordField::key);
        if (field != type.fields.end() && !value.is_null() &&
            !field->type->read(reading, value, member_of(record, *field)))
            return reading.inside(position);
        ++position;
    }
    return true;
}

void write_record(JsonWriter& writer, const void* record, const RecordType& type)
{
    writer.begin('{');
    write_members(writer, record, type);
    writer.end('}');
}

// Without the brackets, for an object that the caller has begun and will end.
void write_members(JsonWriter& writer, const void* record, const RecordType& type)
{
    for (const auto& field : type.fields) {
        const void* value = static_cast<const std::byte*>(record) + field.offset;
        // An empty value is left out only under this rule; otherwise it is written like the rest.
        if (field.rule == FieldRule::LeftOut && field.type->is_empty(value))
            continue;
        writer.key(field.key);
        field.type->write(writer, value);
    }
}

bool Value<bool>::read(Reading& reading, const ParsedJson& from, bool& to)
{
    if (!from.is_boolean())
        return reading.wrong_kind(from, "a boolean");
    to = from.get<bool>();
    return true;
}

void Value<bool>::write(JsonWriter& writer, bool value)
{
    writer.raw(value ? "true" : "false");
}

bool Value<double>::read(Reading& reading, const ParsedJson& from, double& to)
{
    if (!from.is_number())
        return reading.wrong_kind(from, "f64");
    to = from.get<double>();
    return true;
}

bool Value<std::string>::read(Reading& reading, const ParsedJson& from, std::string& to)
{
    if (!from.is_string())
        return reading.wrong_kind(from, "a string");
    to = from.get_ref<const std::string&>();
    return true;
}

bool Value<Secret>::read(Reading& reading, const ParsedJson& from, Secret& to)
{
    if (!from.is_string())
        return reading.wrong_kind(from, "a string");
    to = Secret::copy_of(from.get_ref<const std::string&>());
    return true;
}

void to_json(json& to, const Secret& secret)
{
    to = secret.reveal();
}

bool Value<json>::read(Reading&, const ParsedJson& from, json& to)
{
    to = free_value(from);
    return true;
}

// Serves integers of different widths: the caller gives the limits and gets the value as 64 bits,
// in two's complement if it is negative.
bool read_integer(Reading& reading, const ParsedJson& from, std::int64_t lowest, std::uint64_t highest,
                  std::string_view name, std::uint64_t& bits)
{
    // Asked first, because is_number_integer() is true for unsigned values too, and one above 2^63
    // - 1 would turn negative below.
    if (from.is_number_unsigned()) {
        bits = from.get<std::uint64_t>();
        return bits <= highest || reading.out_of_range(name);
    }
    if (from.is_number_integer()) {
        auto value = from.get<std::int64_t>();
        bits = static_cast<std::uint64_t>(value);
        // The `bits` of a negative value are huge, so only `lowest` is compared for it: with
        // limits -128 and 127, -5 passes and -200 fails.
        bool inside = value >= lowest && (value < 0 || bits <= highest);
        return inside || reading.out_of_range(name);
    }
    return reading.wrong_kind(from, name);
}

// A choice is "a" or {"a":null}. The pointer leads into `from` and lasts no longer than that; null
// means that a reason has been set.
const std::string* read_choice(Reading& reading, const ParsedJson& from)
{
    if (from.is_string())
        return &from.get_ref<const std::string&>();
    if (!from.is_object()) {
        reading.wrong_kind(from, "string or map");
        return nullptr;
    }
    const auto& members = from.get_ref<const ParsedJson::object_t&>();
    if (members.size() != 1) {
        reading.fail("invalid value: map, expected map with a single key");
        return nullptr;
    }
    if (!members.front().second.is_null()) {
        reading.wrong_kind(members.front().second, "null");
        return nullptr;
    }
    return &members.front().first;
}

bool read_spelling(Reading& reading, const ParsedJson& from, std::span<const std::string_view> spellings,
                   std::size_t& position)
{
    const std::string* text = read_choice(reading, from);
    if (!text)
        return false;
    // On success `position` is the index of the spelling. The error lists the choices but not the
    // text that was found.
    for (position = 0; position < spellings.size(); ++position)
        if (spellings[position] == *text)
            return true;
    return reading.fail(fmt::format("unknown variant, expected one of `{}`", fmt::join(spellings, "`, `")));
}

}
