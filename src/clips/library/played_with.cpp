/*
 * Remembers in stretches of time who played together, and names those people on clips taken during
 * or close to a stretch. Each record either extends the latest stretch or begins a new one, then
 * drops what is too old and saves the rest. Naming only reads a copy.
 */
#include "clips/library/played_with.h"

#include <algorithm>

#include "base/clock.h"
#include "base/kept_record.h"

namespace pexlo {

namespace {

constexpr auto longest_break = Milliseconds(Minutes(6)).count(), leeway = Milliseconds(Minutes(3)).count();
constexpr auto remembered = Milliseconds(std::chrono::days(120)).count();

}

PlayedWith::PlayedWith(Path file)
    : file_(std::move(file)), stretches_(load_record<std::vector<PlayedTogether>>(file_))
{}

void PlayedWith::record(std::int64_t now, const std::vector<Mate>& people)
{
    if (people.empty())
        return;
    auto all = stretches_.with([&](auto& stretches) {
        // A clock that was set back also begins a new stretch, as extending the last would make it
        // end before its latest record. Emptiness is tested first because back() needs an element.
        if (stretches.empty() || now < stretches.back().to || now - longest_break > stretches.back().to)
            stretches.push_back({.from = now});
        auto& last = stretches.back();
        last.to = now;
        // Someone already in the stretch is overwritten, so the latest display name wins.
        for (const auto& person : people) {
            auto known = std::ranges::find(last.people, person.username, &Mate::username);
            (known == last.people.end() ? last.people.emplace_back() : *known) = person;
        }
        std::erase_if(stretches, [&](const auto& stretch) { return stretch.to < now - remembered; });
        return stretches;
    });
    (void)save_record(file_, all);
}

void PlayedWith::name_people(std::vector<ClipRow>& clips) const
{
    auto stretches = stretches_.copy();
    // A stretch counts if it touches the six minutes around the clip. Someone found in two
    // stretches is named once.
    for (auto& clip : clips)
        for (const auto& stretch : stretches)
            if (clip.takenAt - leeway <= stretch.to && stretch.from <= clip.takenAt + leeway)
                for (const auto& person : stretch.people)
                    if (std::ranges::find(clip.with, person.username, &Mate::username) == clip.with.end())
                        clip.with.push_back(person);
}

}
