// Wine keeps a registry as text:
//
//     [Software\\Valve\\Steam] 1798276677
//     "SteamPath"="c:/program files (x86)/steam"
//     "Language"=str(2):"%LANG%"
//     "Running"=dword:00000001
//
// It can be some megabytes, so only the places of the keys are noted; values are read where they stand.
#include "platform/registry.h"

#include <algorithm>
#include <charconv>
#include <memory>

#include <sys/stat.h>

#include "base/files.h"
#include "base/guarded.h"
#include "base/text.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

// In bytes, 256 MiB. When read_file gives nothing, RegistryRoot goes on with an empty registry.
constexpr std::size_t largest_registry = 256u << 20;

// Between the names of a path stands '\0', which no name holds and which sorts before everything: so all that
// lies below one key stands together.
constexpr char below = '\0';

std::string comparable(std::string_view key)
{
    // A backslash at the end would leave an empty last name, and the path would no longer equal
    // the stored one.
    while (key.ends_with('\\'))
        key.remove_suffix(1);
    auto path = to_lower(key);
    std::ranges::replace(path, '\\', below);
    return path;
}

// Reads up to the closing quote or bracket, moving `text` behind it. Wine writes what is not ASCII as \x and
// up to four digits of UTF-16, and most control characters in up to three octal digits.
std::string read_escaped(std::string_view& text, char end, char backslash)
{
    // Units are collected and converted together, because a character such as \xd83d\xde00 stands
    // as two escapes that mean nothing alone. Anything else that is added must flush first, to
    // keep the order.
    std::u16string units;
    std::string plain;
    auto flush = [&] {
        if (!units.empty())
            plain += utf8_from_utf16(units);
        units.clear();
    };
    // An unescaped newline ends the text too, so a missing quote does not swallow the lines after
    // it.
    while (!text.empty() && text.front() != end && text.front() != '\n') {
        char byte = text.front();
        text.remove_prefix(1);
        // A backslash as the very last byte has nothing to escape and is kept as it is.
        if (byte != '\\' || text.empty()) {
            flush();
            plain += byte;
            continue;
        }
        char escaped = text.front();
        bool is_octal = escaped >= '0' && escaped <= '7';
        // An octal digit already belongs to the number and stays; an x or any other letter is
        // taken off.
        text.remove_prefix(is_octal ? 0 : 1);
        if (escaped == 'x' || is_octal) {
            unsigned unit = 0;
            // The limit matters: \0002 is the character 0 followed by the digit 2. from_chars
            // stops earlier at the first character that is no digit, and without any digit the
            // unit stays 0.
            auto digits = text.substr(0, is_octal ? 3 : 4);
            auto [stop, error] =
                std::from_chars(digits.data(), digits.data() + digits.size(), unit, is_octal ? 8 : 16);
            text.remove_prefix(static_cast<std::size_t>(stop - digits.data()));
            units += static_cast<char16_t>(unit);
            continue;
        }
        flush();
        switch (escaped) {
        // In the name of a key a doubled backslash separates two names, so the constructor passes
        // '\0' for it; values pass a real backslash.
        case '\\':
            plain += backslash;
            break;
        case 'n':
            plain += '\n';
            break;
        case 'r':
            plain += '\r';
            break;
        case 't':
            plain += '\t';
            break;
        default:
            plain += escaped;
        }
    }
    flush();
    // Takes off the closing character, or the newline that ended the text in its place.
    if (!text.empty())
        text.remove_prefix(1);
    return plain;
}

// Takes the first line off `text` and returns it without its line end. The last line may lack one,
// hence the limits.
std::string_view next_line(std::string_view& text)
{
    auto end = std::min(text.find('\n'), text.size());
    auto line = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    if (line.ends_with('\r'))
        line.remove_suffix(1);
    return line;
}

// Owns the text of one registry file and a list of its keys, sorted by path. The `values` of the
// keys are views into text_, so the text must not change or move once the constructor has run.
// Everything public is const, and a change in the file leads to a new object.
class RegistryFile {
public:
    explicit RegistryFile(std::string text) : text_(std::move(text))
    {
        // Over the member, since the parameter has been moved from and the views must outlive this
        // call.
        std::string_view rest = text_;
        while (!rest.empty()) {
            auto line = next_line(rest);
            if (!line.starts_with('['))
                continue;
            line.remove_prefix(1);
            auto name = read_escaped(line, ']', below);
            // `rest` now begins on the line behind the heading. It reaches to the end of the file;
            // value() stops at the next heading.
            keys_.push_back({to_lower(name), name, rest});
        }
        // Sorting makes the binary search and the grouping in subkeys() possible. Being stable, it
        // leaves a path that occurs twice in the order of the file, so that the first one is
        // found.
        std::ranges::stable_sort(keys_, {}, &Key::path);
    }

    // A key also exists when it only stands in the path of another one. The empty key exists as
    // soon as the file has any key.
    bool has(std::string_view key) const
    {
        auto path = comparable(key);
        auto found = first_from(path);
        // If the key has no heading of its own, the search lands on the first one below it,
        // because '\0' sorts before all else. The added separator keeps "gog" from matching
        // "gog.com".
        return found != keys_.end() &&
               (found->path == path || path.empty() || found->path.starts_with(path + below));
    }

    // What stands behind the equals sign of a value.
    std::optional<std::string_view> value(std::string_view key, std::string_view name) const
    {
        auto path = comparable(key);
        auto found = first_from(path);
        if (found == keys_.end() || found->path != path)
            return std::nullopt;
        auto wanted = to_lower(name);
        for (auto rest = found->values; !rest.empty() && !rest.starts_with('[');) {
            // Keeps the whole rest and not only this line, as a hex value can go on in the next
            // ones. The view returned therefore runs past the value, and its reader must find the
            // end.
            auto line = rest;
            next_line(rest);
            std::string found_name;
            if (line.starts_with('"')) {
                line.remove_prefix(1);
                found_name = read_escaped(line, '"', '\\');
            } else if (line.starts_with('@')) {
                // This is the unnamed value: found_name stays empty, so asking for "" finds it.
                line.remove_prefix(1);
            } else {
                continue;
            }
            if (line.starts_with('=') && to_lower(found_name) == wanted)
                return line.substr(1);
        }
        return std::nullopt;
    }

    // The names directly below a key, each once, in the order of their lower case and with the
    // capitals of the first heading that has them.
    std::vector<std::string> subkeys(std::string_view key) const
    {
        auto path = comparable(key);
        // With the separator, "gog.com" does not take in "gog.com 2". The empty path stays empty,
        // matches every key and so lists the topmost names.
        if (!path.empty())
            path += below;
        std::vector<std::string> names;
        std::string_view last;
        for (auto found = first_from(path); found != keys_.end() && found->path.starts_with(path); ++found) {
            auto name = std::string_view(found->path).substr(path.size());
            name = name.substr(0, name.find(below));
            // One name comes up again for each key below it. These stand together, so comparing
            // with the last one is enough.
            if (name.empty() || name == last)
                continue;
            last = name;
            // Counted in separators, since a name can be longer in lower case.
            auto written = std::string_view(found->written);
            // For Software\GOG.com the path holds two separators, so two names are cut off the
            // front.
            for (auto depth = std::ranges::count(path, below); depth > 0; --depth)
                written.remove_prefix(written.find(below) + 1);
            names.emplace_back(written.substr(0, written.find(below)));
        }
        return names;
    }

private:
    struct Key {
        std::string path;    // comparable
        std::string written; // with its own capitals
        std::string_view values;
    };

    // The first key whose path is not less than `path`, or the end. Needs keys_ sorted by path.
    std::vector<Key>::const_iterator first_from(std::string_view path) const
    {
        return std::ranges::lower_bound(keys_, path, {},
                                        [](const Key& key) { return std::string_view(key.path); });
    }

    std::string text_;
    std::vector<Key> keys_;
};

std::string without_end_zeros(std::string text)
{
    // If there are only zeros, npos + 1 is 0 and everything goes. Zeros between texts, as in
    // str(7), stay.
    text.erase(text.find_last_not_of('\0') + 1);
    return text;
}

// A text whose end is unusual stands as its bytes: hex(1):66,00,6f,00,\ and on in the next line.
std::optional<std::string> text_from_bytes(std::string_view digits)
{
    std::u16string units;
    unsigned unit = 0;
    bool high = false;
    while (!digits.empty() && digits.front() != '"' && digits.front() != '[') {
        unsigned byte = 0;
        auto [stop, error] =
            std::from_chars(digits.data(), digits.data() + std::min<std::size_t>(2, digits.size()), byte, 16);
        if (error != std::errc())
            break;
        digits.remove_prefix(static_cast<std::size_t>(stop - digits.data()));
        // The low byte comes first: f6,00 becomes 0x00f6. A single byte left over at the end is
        // dropped.
        unit = high ? unit | byte << 8 : byte;
        if (high)
            units += static_cast<char16_t>(unit);
        high = !high;
        if (!digits.starts_with(','))
            break;
        digits.remove_prefix(1);
        // A backslash behind the comma continues the list; it is skipped with the line end and the
        // indentation.
        if (digits.starts_with('\\'))
            digits.remove_prefix(std::min(digits.find_first_not_of("\\\r\n "), digits.size()));
    }
    return without_end_zeros(utf8_from_utf16(units));
}

// Decides by the type written before the data. Numbers and plain hex are no text and give nullopt.
std::optional<std::string> text_value(std::string_view written)
{
    for (std::string_view kind : {"\"", "str(2):\"", "str(7):\""})
        if (written.starts_with(kind)) {
            written.remove_prefix(kind.size());
            return without_end_zeros(read_escaped(written, '"', '\\'));
        }
    for (std::string_view kind : {"hex(1):", "hex(2):", "hex(7):"})
        if (written.starts_with(kind))
            return text_from_bytes(written.substr(kind.size()));
    return std::nullopt;
}

// One root of the registry, read again when its file changed.
class RegistryRoot {
public:
    explicit RegistryRoot(Path path) : path_(std::move(path)) {}

    // Parses only when size or time differ from the last call. The shared pointer lets a caller
    // finish with the old contents while a later call puts new ones in place.
    std::shared_ptr<const RegistryFile> read() const
    {
        struct stat facts = {};
        // Without a file the facts stay zero and an empty registry is kept; once the file appears,
        // its time differs and it is read. The facts are taken before reading, so a write in
        // between shows at the next call.
        stat(path_.c_str(), &facts);
        auto known = known_.lock();
        if (!known->file || known->size != facts.st_size || known->changed.tv_sec != facts.st_mtim.tv_sec ||
            known->changed.tv_nsec != facts.st_mtim.tv_nsec) {
            known->file = std::make_shared<RegistryFile>(read_file(path_, largest_registry).value_or(""));
            known->size = facts.st_size;
            known->changed = facts.st_mtim;
        }
        return known->file;
    }

private:
    struct Known {
        // Null until the first read, which therefore always parses.
        std::shared_ptr<const RegistryFile> file;
        off_t size = 0;
        struct timespec changed = {};
    };

    Path path_;
    mutable Guarded<Known> known_;
};

class LinuxRegistry final : public Registry {
public:
    explicit LinuxRegistry(const Path& pc) : machine_(pc / "system.reg"), user_(pc / "user.reg") {}

    bool has_key(Root root, std::string_view key) const override { return read(root)->has(key); }

    std::optional<std::string> text(Root root, std::string_view key, std::string_view name) const override
    {
        // `written` is a view into the text of this file, so the pointer has to be held until the
        // value is converted.
        auto file = read(root);
        auto written = file->value(key, name);
        return written ? text_value(*written) : std::nullopt;
    }

    std::optional<std::uint32_t> number(Root root, std::string_view key, std::string_view name) const override
    {
        auto file = read(root);
        auto written = file->value(key, name);
        if (!written || !written->starts_with("dword:"))
            return std::nullopt;
        // Behind the six characters of the prefix stand up to eight hex digits: 0000002a gives 42.
        auto digits = written->substr(6, 8);
        std::uint32_t value = 0;
        auto [stop, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, 16);
        return error == std::errc() ? std::optional(value) : std::nullopt;
    }

    std::vector<std::string> subkeys(Root root, std::string_view key) const override
    {
        return read(root)->subkeys(key);
    }

private:
    std::shared_ptr<const RegistryFile> read(Root root) const
    {
        // Any root other than LocalMachine is looked up in user.reg.
        return (root == Root::LocalMachine ? machine_ : user_).read();
    }

    RegistryRoot machine_, user_;
};

}

std::shared_ptr<Registry> linux_registry(const Path& pc)
{
    return std::make_shared<LinuxRegistry>(pc);
}

}
