// A record that is kept in a file of its own, and that the program can do without.
#pragma once

#include "base/files.h"
#include "base/log.h"
#include "base/record.h"

namespace pexlo {

// The defaults when there is no such file, or one that does not read.
template <class T>
T load_record(const Path& file)
{
    auto text = read_file(file);
    if (!text)
        return {};
    auto record = from_json<T>(std::string_view(*text));
    if (!record)
        keep_as_bad(file);
    return std::move(record).value_or(T{});
}

// What cannot be written still holds until the program ends.
template <class T>
void save_record(const Path& file, const T& record, JsonWriter::Layout layout = JsonWriter::Layout::Compact)
{
    if (auto written = replace_file(file, to_json(record, layout)); !written)
        log_warning("{}", written.error().message());
}

}
