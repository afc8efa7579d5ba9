/*
 * Reads a crop, first giving an object's "width" and "height" the short keys "w" and "h" that the
 * record knows.
 */
#include "records/clips.h"

namespace pexlo {

bool Value<Crop>::read(Reading& reading, const ParsedJson& from, Crop& to)
{
    if (!from.is_object())
        return read_record(reading, from, &to, Crop::record_type());
    ParsedJson renamed = ParsedJson::object();
    auto& members = renamed.get_ref<ParsedJson::object_t&>();
    // push_back drops no duplicates: with "w" and "width" both given, read_record meets "w" twice.
    for (const auto& [key, value] : from.get_ref<const ParsedJson::object_t&>())
        members.push_back({key == "width" ? "w" : key == "height" ? "h" : key, value});
    return read_record(reading, renamed, &to, Crop::record_type());
}

}
