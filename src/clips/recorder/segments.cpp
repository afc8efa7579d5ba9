/*
 * Lists the pieces of a recording's folder and picks those for a stretch of time by when each was
 * last written.
 */
#include "clips/recorder/segments.h"

#include <algorithm>

#include "clips/clip_folder.h"

namespace pexlo {

namespace {

constexpr Milliseconds margin = Seconds(3);

}

Segments list_segments(const Path& buffer)
{
    auto segments = clip_folder_files(buffer);
    std::erase_if(segments, [](const auto& file) {
        return !file.name.starts_with("seg-") || !file.name.ends_with(".ts");
    });
    // The numbers are padded to nine digits, so the order of names is that of time.
    std::ranges::sort(segments, {}, &FolderEntry::name);
    return segments;
}

void remove_segments_before(const Path& buffer, std::int64_t time)
{
    for (const auto& segment : list_segments(buffer))
        if (segment.modified < time)
            discard(buffer / segment.name);
}

Segments recent_segments(Segments all, std::int64_t now, Seconds length)
{
    // The search stops here, so the last two stay however old they are. For 30 s at 100,000,
    // earlier ones go if written before 67,000.
    auto last_two = all.end() - std::min<std::ptrdiff_t>(2, std::ssize(all));
    auto from = now - (length + margin).count();
    all.erase(all.begin(),
              std::find_if(all.begin(), last_two, [&](const auto& one) { return one.modified >= from; }));
    return all;
}

Segments segments_around(Segments all, std::int64_t end, Seconds length)
{
    std::erase_if(all, [&](const auto& one) {
        return one.modified < end - (length + margin).count() || one.modified > end + margin.count();
    });
    return all;
}

}
