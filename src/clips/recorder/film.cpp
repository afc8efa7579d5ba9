/*
 * Looks after the folder into which a recording is written in pieces of equal length. A piece's
 * name begins with its number, and all times are worked out from that and the beginning. Old
 * pieces are deleted on request or when the disk runs short, except those a Hold still needs, and
 * the folder goes with the Film.
 */
#include "clips/recorder/film.h"

#include <algorithm>

#include "clips/clip_folder.h"

namespace pexlo {

namespace {

constexpr std::uintmax_t most_for_others = 100 << 20; // bytes

}

Film::Film(Path the_folder, std::vector<std::string> the_tracks, std::int64_t began)
    : folder(std::move(the_folder)), tracks(std::move(the_tracks)), began_(began)
{}

Film::~Film()
{
    discard(folder);
}

void Film::forget_before(std::int64_t time)
{
    // Locked until the deleting is done, so that no new hold can come in between. The earliest
    // hold sets the limit for all.
    auto kept_from = kept_from_.lock();
    if (!kept_from->empty())
        time = std::min(time, *kept_from->begin());
    for (const auto& piece : all().pieces)
        if (end_of(piece) <= time)
            discard(folder / piece);
}

bool Film::leave_room()
{
    std::error_code unknown;
    auto disk = std::filesystem::space(folder, unknown);
    if (unknown)
        return true;
    // On a disk of 1 GiB this is a twentieth, about 51 MiB; from 2000 MiB on it is the full 100.
    auto for_others = std::min(most_for_others, disk.capacity / 20), wanted = for_others;
    // A clip of all of it must fit on the disk, and what is filmed meanwhile.
    for (const auto& piece : clip_folder_files(folder))
        wanted += 2 * piece.size;
    auto pieces = all().pieces;
    // The only piece cannot be given up, so filming goes on until half the reserve is used.
    if (pieces.size() <= 1)
        return disk.available >= for_others / 2;
    if (disk.available < wanted)
        forget_before(end_of(pieces.front()));
    return true;
}

Hold Film::keep_from(std::int64_t time)
{
    // Erasing by position ends just this hold, even if another has the same time. The shared
    // pointer keeps the Film, and so its folder, alive as long as the hold.
    auto kept = kept_from_.lock()->insert(time);
    return Hold([film = shared_from_this(), kept] { film->kept_from_.lock()->erase(kept); });
}

Seconds Film::finished() const
{
    // The last piece is not counted, as it may still be growing.
    return piece_length * std::max<std::ptrdiff_t>(std::ssize(all().pieces) - 1, 0);
}

std::int64_t Film::reaches() const
{
    auto pieces = all().pieces;
    return pieces.empty() ? began_.load() : end_of(pieces.back());
}

Film::Scene Film::scene(std::int64_t from, std::int64_t until) const
{
    Scene scene;
    for (auto& file : clip_folder_files(folder))
        if (end_of(file.name) > from && beginning_of(file.name) < until)
            scene.pieces.push_back(std::move(file.name));
    // Sorts as text, which is the order in time only while the numbers have equally many digits.
    std::ranges::sort(scene.pieces);
    if (!scene.pieces.empty())
        scene.begins = beginning_of(scene.pieces.front());
    return scene;
}

std::int64_t Film::beginning_of(const std::string& piece) const
{
    return began_ + std::atoll(piece.c_str()) * Milliseconds(piece_length).count();
}

}
