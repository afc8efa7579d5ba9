/*
 * Picks the names and types of wanted apps out of a binary app list that is held whole in memory.
 * read_appinfo checks the header, loads the key table if the version has one, and hops from entry
 * to entry by their stated sizes. A wanted entry is decoded through Values, a cursor that moves
 * forward over its bytes. Keys and texts are views into those bytes until read_common copies what
 * it keeps. A malformed value costs its own entry, while a bad header or key table leaves the
 * result empty.
 */
#include "library/launchers/steam_appinfo.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "base/text.h"

namespace pexlo {

namespace {

constexpr int deepest_section = 24;
// Each entry begins with its id and size; 60 further bytes of dates and sums stand before its values.
constexpr std::size_t entry_header = 8, values_start = 60;
constexpr std::size_t most_names = 4'000'000; // an empty one takes a byte there and sixteen here

// The lowest byte comes first: 02 01 gives 0x0102, which is 258. Bounds are not checked here, so
// the caller makes sure that offset + size lies within the bytes.
std::uint64_t number_at(std::string_view bytes, std::size_t offset, std::size_t size)
{
    std::uint64_t number = 0;
    for (std::size_t i = 0; i < size; ++i)
        number |= std::uint64_t{static_cast<unsigned char>(bytes[offset + i])} << (8 * i);
    return number;
}

enum Type : unsigned char { Section = 0, Text = 1, WideText = 5, End = 8 };

// Reads on from the front of an entry. What does not fit makes it `broken`, and then everything reads as the
// end.
class Values {
public:
    Values(std::string_view bytes, const std::optional<std::vector<std::string_view>>& names)
        : rest_(bytes), names_(names)
    {}

    bool broken() const { return broken_; }

    unsigned char type()
    {
        auto byte = take(1);
        return broken_ ? static_cast<unsigned char>(End) : static_cast<unsigned char>(byte[0]);
    }

    std::string_view key()
    {
        if (!names_)
            return text();
        // With a table the key is a four-byte index into it, and an index past its end breaks the
        // entry.
        auto bytes = take(4);
        auto index = broken_ ? 0 : number_at(bytes, 0, 4);
        if (broken_ || index >= names_->size())
            return fail();
        return (*names_)[index];
    }

    std::string_view text()
    {
        auto end = rest_.find('\0');
        if (end == rest_.npos)
            return fail();
        return take(end + 1).substr(0, end);
    }

    // Moves past a value whose type and key were already read, so that the next type() begins at
    // the value after it.
    void skip(unsigned char type, int depth = 0)
    {
        switch (type) {
        case Section:
            // This bounds the recursion. After fail() the loop below meets End at once.
            if (depth == deepest_section)
                fail();
            for (auto child = this->type(); child != End; child = this->type()) {
                key();
                skip(child, depth + 1);
            }
            break;
        case Text:
            text();
            break;
        case WideText:
            // The length is given because a plain literal would end at its first zero. When the
            // data runs out take() returns an empty view, and broken_ is what ends the loop.
            while (!broken_ && take(2) != std::string_view("\0\0", 2)) {
            }
            break;
        case 2:
        case 3:
        case 4:
        case 6:
            take(4);
            break;
        case 7:
        case 10:
            take(8);
            break;
        default:
            // The length of an unknown type is unknown too, so nothing behind it could be found.
            fail();
        }
    }

private:
    std::string_view take(std::size_t size)
    {
        if (broken_ || rest_.size() < size)
            return fail();
        auto taken = rest_.substr(0, size);
        rest_.remove_prefix(size);
        return taken;
    }
    std::string_view fail()
    {
        broken_ = true;
        rest_ = {};
        return {};
    }

    std::string_view rest_;
    const std::optional<std::vector<std::string_view>>& names_;
    bool broken_ = false;
};

std::optional<AppInfoEntry> read_common(Values& values)
{
    AppInfoEntry entry;
    for (auto type = values.type(); type != End; type = values.type()) {
        auto key = values.key();
        if (type == Text && (key == "name" || key == "type"))
            (key == "name" ? entry.name : entry.type) = std::string(trim(utf8_lossy(values.text())));
        else
            values.skip(type);
    }
    // Broken data also reads as End, so a name found before the damage must not count.
    return values.broken() || entry.name.empty() ? std::nullopt : std::optional(std::move(entry));
}

std::optional<AppInfoEntry> read_entry(Values values)
{
    if (values.type() != Section)
        return std::nullopt;
    values.key();
    for (auto type = values.type(); type != End; type = values.type()) {
        // key() stands first because it has to be read whatever the type is; otherwise skip()
        // would start at the key instead of the value.
        if (values.key() == "common" && type == Section)
            return read_common(values);
        values.skip(type);
    }
    return std::nullopt;
}

// Since version 29 the keys stand once, in a table at the end.
std::optional<std::vector<std::string_view>> read_names(std::string_view bytes)
{
    // A file too short to hold the table's offset gets its own size as one, which the next check
    // refuses.
    auto place = bytes.size() < 16 ? bytes.size() : number_at(bytes, 8, 8);
    if (bytes.size() < 4 || place > bytes.size() - 4)
        return std::nullopt;
    auto count = number_at(bytes, place, 4);
    if (count > most_names)
        return std::nullopt;
    std::vector<std::string_view> names;
    names.reserve(std::min<std::size_t>(count, 100'000));
    for (auto rest = bytes.substr(place + 4); names.size() < count;) {
        auto end = rest.find('\0');
        if (end == rest.npos)
            return std::nullopt;
        names.push_back(rest.substr(0, end));
        rest.remove_prefix(end + 1);
    }
    return names;
}

}

std::map<std::uint32_t, AppInfoEntry> read_appinfo(std::string_view bytes,
                                                   const std::set<std::uint32_t>& wanted)
{
    std::map<std::uint32_t, AppInfoEntry> apps;
    if (bytes.size() < 8 || bytes.substr(1, 3) != "\x44\x56\x07" || (bytes[0] != 0x28 && bytes[0] != 0x29))
        return apps;
    bool has_names = bytes[0] == 0x29;
    auto names = has_names ? read_names(bytes) : std::nullopt;
    if (has_names && !names)
        return apps;

    // place never passes the end of the bytes, so this subtraction cannot wrap; the size check
    // below keeps it so.
    for (std::size_t place = has_names ? 16 : 8; bytes.size() - place >= entry_header;) {
        auto id = static_cast<std::uint32_t>(number_at(bytes, place, 4));
        auto size = static_cast<std::size_t>(number_at(bytes, place + 4, 4));
        place += entry_header;
        // The size counts what follows the id and size fields: 100 means 60 bytes to pass over and
        // 40 of values. An id of 0 ends the list, and a size that does not fit ends it too,
        // keeping the apps read so far.
        if (id == 0 || size < values_start || size > bytes.size() - place)
            break;
        if (wanted.contains(id))
            if (auto entry =
                    read_entry(Values(bytes.substr(place + values_start, size - values_start), names)))
                apps.insert_or_assign(id, std::move(*entry));
        place += size;
    }
    return apps;
}

}
