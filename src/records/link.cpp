/*
 * Turns a Source into one flat JSON object and back: reading first looks for "kind", then reads
 * the same object again as the variant that it names.
 */
#include "records/link.h"

namespace pexlo {

namespace {

// In the order of Source's alternatives, because write casts source.index() to it: index 1, a
// WindowSource, becomes "window".
enum class SourceKind { Screen, Window };
SPELLINGS(SourceKind, "screen", "window")

}

bool Value<Source>::read(Reading& reading, const ParsedJson& from, Source& to)
{
    if (!from.is_object())
        return reading.wrong_kind(from, "internally tagged enum Source");
    // The tag may stand anywhere among the variant's own keys.
    std::optional<SourceKind> kind;
    // Does not stop at the first "kind", so that a second one is met and refused.
    for (const auto& [key, value] : from.get_ref<const ParsedJson::object_t&>()) {
        if (key != "kind")
            continue;
        if (kind)
            return reading.fail("duplicate field `kind`");
        if (!value.is_string())
            return reading.wrong_kind(value, "variant identifier");
        if (!read_value(reading, value, kind.emplace()))
            return false;
    }
    if (!kind)
        return reading.fail("missing field `kind`");
    return *kind == SourceKind::Screen ? read_value(reading, from, to.emplace<ScreenSource>())
                                       : read_value(reading, from, to.emplace<WindowSource>());
}

void Value<Source>::write(JsonWriter& writer, const Source& source)
{
    writer.begin('{');
    writer.key("kind");
    write_value(writer, static_cast<SourceKind>(source.index()));
    // Writes just the variant's members, without braces, so they land beside "kind" in the object
    // already begun.
    std::visit([&writer](const auto& variant) { write_members(writer, &variant, variant.record_type()); },
               source);
    writer.end('}');
}

}
