// Records that the program keeps: each in a file of its own here, by name in the database (Store::record).
// One rule holds for all of them. What is not there, or does not read, counts as never kept; what does not
// read is set aside first, so that the next save does not lose it. What cannot be written still holds until
// the program ends: the log says so, and whoever cannot go on without it looks at the result.
#pragma once

#include "base/files.h"
#include "base/log.h"
#include "base/record.h"

namespace pexlo {

template <class T, class SetAside>
T read_kept(const std::optional<std::string>& text, SetAside set_aside)
{
    if (!text || text->empty())
        return {};
    auto record = from_json<T>(std::string_view(*text));
    if (!record)
        set_aside();
    return std::move(record).value_or(T{});
}

inline Result<> note_when_lost(std::string_view name, Result<> written)
{
    if (!written)
        log_warning("{} is not kept: {}", name, written.error().text());
    return written;
}

// For a record without a sensible default, T is an std::optional.
template <class T>
T load_record(const Path& file)
{
    return read_kept<T>(read_file(file), [&] { keep_as_bad(file); });
}

template <class T>
Result<> save_record(const Path& file, const T& record,
                     JsonWriter::Layout layout = JsonWriter::Layout::Compact)
{
    return note_when_lost(file.filename().string(), replace_file(file, to_json(record, layout)));
}

}
