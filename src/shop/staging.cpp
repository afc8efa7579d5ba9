/*
 * Prepares a build in its staged folder, apart from the installed files, so that a swap can put it
 * in place whole. check sorts what is already there into unchanged files, pieces found in
 * installed files and pieces still missing; download_missing fetches the missing ones, and
 * assemble_verified_files links or writes the files. They must run in this order, since the later
 * ones live on the lists that check fills. Fetched pieces stay in the pieces folder, so another
 * try goes on from there.
 */
#include "shop/staging.h"

#include <algorithm>
#include <fstream>

#include "api/download.h"
#include "api/interruption.h"
#include "base/text.h"
#include "core/side_by_side.h"
#include "crypto/crypto.h"
#include "shop/build_file_writer.h"
#include "shop/requests.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;

// 1,200 missing pieces take three address requests, for 500, 500 and 200, with at most four
// downloads at a time.
constexpr std::size_t most_at_once = 4, addresses_at_once = 500;
constexpr Seconds longest_pause{32}, patience = Minutes(30);

std::unexpected<Error> damaged_piece()
{
    return said("A piece of the game came damaged, so Pexlo did not install it.");
}

// No further one is begun after a failure, and the first failure is the result.
Result<> for_each_in_parallel(Core& core, std::size_t count, const std::function<Result<>(std::size_t)>& work)
{
    Guarded<Result<>> outcome;
    side_by_side(
        core, count,
        [&](std::size_t index) {
            // Work that has begun when another fails runs to its end; later indexes return here at
            // once.
            if (!outcome.copy())
                return;
            // Tested and set under one lock, so of two failures at the same time the earlier
            // stays.
            if (auto done = work(index); !done)
                outcome.with([&](Result<>& first) { first = first ? done : first; });
        },
        most_at_once);
    return outcome.copy();
}

std::optional<Bytes> read_part(const Path& file, std::uint64_t offset, std::size_t size)
{
    std::ifstream stream(file, std::ios::binary);
    Bytes bytes(size, '\0');
    // A file that has become shorter yields nothing instead of a piece padded with zeros.
    if (!stream.seekg(static_cast<std::streamoff>(offset)).read(bytes.data(), std::ssize(bytes)))
        return std::nullopt;
    return bytes;
}

}

Staging::Staging(Core& core, GameFolder folder, const BuildManifest& build, PieceOpener opener,
                 std::stop_token stop)
    : core_(core)
    , folder_(std::move(folder))
    , build_(build)
    , opener_(std::move(opener))
    , stop_(std::move(stop))
{}

Result<> Staging::check(const std::optional<BuildManifest>& installed, const Advance& advance)
{
    // Where a piece lay when it was installed, and where it belongs now.
    Places places;
    for (const auto* manifest : {installed ? &*installed : &build_, &build_})
        for (const auto& file : manifest->files) {
            if (!size_of_own_file(folder_.path, file.path))
                continue;
            std::uint64_t offset = 0;
            // exchange yields the offset before the piece: pieces of 5, 7 and 3 bytes lie at 0, 5
            // and 12. The same id may have several places.
            for (const auto& chunk : file.chunks)
                places.emplace(chunk.id, Place{&file, std::exchange(offset, offset + chunk.size)});
        }

    std::set<std::string_view> seen;
    for (const auto& file : build_.files) {
        // A file of the right size is read twice when it has changed, but counts once.
        std::uint64_t counted = 0;
        auto count_up_to = [&](std::uint64_t bytes) {
            if (bytes > counted)
                advance(bytes - std::exchange(counted, bytes));
        };
        if (is_unchanged(file, count_up_to)) {
            mark_as_built(folder_.path, file); // at once: who plays during the download may save into it
            unchanged_.insert(file.path);
            continue;
        }
        std::uint64_t offset = 0;
        for (const auto& chunk : file.chunks) {
            TRY(go_on());
            // A piece that occurs twice is looked for and fetched once, so two downloads cannot
            // write the same file.
            if (seen.insert(chunk.id).second && !is_on_this_pc(chunk, places))
                missing_.push_back(&chunk);
            count_up_to(offset += chunk.size);
        }
    }
    // A stop makes has_content and the search for a piece break off, so without this last look a
    // half-checked build could pass as finished.
    return go_on();
}

// A service that restarts, or a line that breaks off, does not end a download of hours.
template <class Attempt>
auto Staging::persist(const Attempt& attempt) const -> decltype(attempt())
{
    Bell stopped;
    // A stop rings the bell and ends the pause at once; one requested earlier rings it right here.
    std::stop_callback on_stop(stop_, [&] { core_.clock->ring(stopped); });
    // The pauses add up to 31 seconds after five, and to 1,823 after 56 more, where the next
    // failure is returned. The time that attempts take does not count, and an error that is no
    // interruption is returned at once.
    for (Seconds pause(1), waited(0);; waited += pause, pause = std::min(pause * 2, longest_pause)) {
        auto outcome = attempt();
        if (outcome || !is_interruption(outcome.error()) || waited >= patience ||
            core_.clock->wait(pause, stopped) != Clock::Woke::Time)
            return outcome;
    }
}

Result<> Staging::download_missing(const Advance& advance)
{
    TRY(check_room());
    for (std::span rest(missing_); !rest.empty();) {
        auto chunks = rest.first(std::min(addresses_at_once, rest.size()));
        rest = rest.subspan(chunks.size());
        std::vector<std::string> ids;
        for (const auto* chunk : chunks)
            ids.push_back(chunk->id);
        const auto addresses = TRY(persist([&] { return addresses_of(ids); }));
        TRY(for_each_in_parallel(core_, chunks.size(), [&](std::size_t index) {
            return download_piece(*chunks[index], addresses.at(ids[index]), advance);
        }));
    }
    return {};
}

Result<std::map<std::string, std::string>> Staging::addresses_of(const std::vector<std::string>& ids) const
{
    auto addresses = TRY(fetch_piece_addresses(*core_.api, build_.app, ids, stop_));
    // An answer that lacks an id is refused here, so the callers' at() finds what it asks for.
    for (const auto& id : ids)
        if (auto address = addresses.find(id);
            address == addresses.end() || !address->second.starts_with("https://"))
            return said("The service gave no safe address for a piece of the game.");
    return addresses;
}

Result<> Staging::assemble_verified_files(const Advance& advance)
{
    // The program's working folder may hold no file of the build, so it is made by itself.
    TRY(make_folders(folder_.staged() / build_.launch.workdir));
    TRY(for_each_in_parallel(core_, build_.files.size(),
                             [&](std::size_t index) { return assemble(build_.files[index], advance); }));
    return go_on();
}

std::uint64_t Staging::build_size() const
{
    std::uint64_t size = 0;
    for (const auto& file : build_.files)
        size += file.size;
    return size;
}

// Counts the pieces as they are stored by the service, not their size in the files. It means
// something once check has run.
std::uint64_t Staging::download_size() const
{
    std::uint64_t size = 0;
    for (const auto* chunk : missing_)
        size += chunk->stored;
    return size;
}

Result<> Staging::go_on() const
{
    if (stop_.stop_requested())
        return word("stopped");
    return {};
}

// `advance` hears how far into the file it has come.
bool Staging::is_unchanged(const BuildFile& file, const Advance& advance) const
{
    return has_content(folder_.path, file, [&](std::uint64_t read) {
        advance(read);
        return go_on().has_value();
    });
}

bool Staging::is_on_this_pc(const BuildChunk& chunk, const Places& places)
{
    for (auto [place, end] = places.equal_range(chunk.id); place != end && go_on(); ++place) {
        auto file = folder_.path / place->second.file->path;
        auto content = read_part(file, place->second.offset, chunk.size);
        // The id is worked out from the bytes found, so a file that the player has changed is no
        // source, even though a manifest lists it.
        if (content && opener_.id_of(*content) == chunk.id) {
            installed_pieces_[chunk.id] = {file, place->second.offset};
            return true;
        }
    }
    return open_kept(chunk).has_value();
}

// One that does not open is deleted, so that the next try fetches it.
std::optional<Bytes> Staging::open_kept(const BuildChunk& chunk) const
{
    auto file = folder_.pieces() / chunk.id;
    auto piece = read_file(file, chunk.stored);
    auto content = piece ? opener_.open(chunk, *piece) : std::nullopt;
    if (std::error_code failed; !content)
        fs::remove(file, failed);
    return content;
}

Result<> Staging::check_room() const
{
    // Pieces and assembled files lie on the disk together, so both count. With 1,200 MB needed and
    // 1,000 MB free the message says 201, as 1 is added after the division.
    auto needed = download_size();
    for (const auto& file : build_.files)
        needed += unchanged_.contains(file.path) ? 0 : file.size;
    TRY(make_folders(folder_.path.parent_path()));
    std::error_code unknown;
    auto room = fs::space(folder_.path.parent_path(), unknown).available;
    // Where the free room cannot be told, the download goes on.
    if (!unknown && room < needed)
        return said("The disk has no room for this game, which needs " +
                    std::to_string((needed - room) / 1'000'000 + 1) + " MB more.");
    return {};
}

Result<> Staging::download_piece(const BuildChunk& chunk, std::string address, const Advance& advance) const
{
    TRY(go_on());
    std::uint64_t counted = 0;
    auto count = [&](std::uint64_t received, std::uint64_t) {
        if (received > counted) // else an earlier try had come that far
            advance(received - std::exchange(counted, received));
    };
    auto fetch = [&] {
        return download(*core_.api,
                        {.from = address, .most_bytes = chunk.stored, .on_progress = count, .stop = stop_});
    };
    // A refusal gets one new address within the same attempt, and `fetch` sees it because it holds
    // `address` by reference. A new address would not cure a 413, so that is passed on and ends as
    // a damaged piece.
    auto piece = persist([&]() -> Result<Bytes> {
        auto fetched = fetch();
        bool is_refused = !fetched && fetched.error().kind() == Error::Kind::Rejected;
        if (!is_refused || fetched.error().status() == 413)
            return fetched;
        // It may be signed for minutes, and hours have gone since the service gave it.
        address = TRY(addresses_of({chunk.id})).at(chunk.id);
        return fetch();
    });
    if (!piece && piece.error() == rejected(413).error())
        return damaged_piece();
    if (!piece && piece.error().kind() == Error::Kind::Rejected)
        return said("A piece of the game could not be downloaded.");
    if (!piece)
        return std::unexpected(piece.error());

    // Not flushed: a piece is checked whenever it is used.
    auto file = folder_.pieces() / chunk.id, part = Path(file) += ".part";
    std::error_code failed;
    // The piece gets its final name once it is written, so a write that was cut off is not taken
    // for a kept piece. A part from an earlier try is deleted first.
    fs::remove(part, failed);
    TRY(create_file(part, *piece));
    fs::rename(part, file, failed);
    if (failed)
        return not_written(failed);
    return {};
}

Result<> Staging::assemble(const BuildFile& file, const Advance& advance) const
{
    TRY(go_on());
    auto target = folder_.staged() / file.path;
    TRY(make_folders(target.parent_path()));
    bool unchanged = unchanged_.contains(file.path);
    if (unchanged) {
        // A second name costs neither room nor time. Where the disk has no such thing, the file is copied.
        std::error_code unsupported;
        // Both names then are one file, so its permissions hold for the installed one too. check
        // has marked it already.
        fs::create_hard_link(folder_.path / file.path, target, unsupported);
        if (!unsupported) {
            advance(file.size);
            allow_to_run(file);
            return {};
        }
    }

    BuildFileWriter writer(target);
    // The whole file is hashed although its pieces were checked: an installed file may have
    // changed since, and read_part does not judge what it reads.
    crypto::Hash hash(crypto::Hash::Kind::Sha256);
    std::uint64_t offset = 0;
    for (const auto& chunk : file.chunks) {
        TRY(go_on());
        std::optional<Bytes> content;
        if (unchanged)
            content = read_part(folder_.path / file.path, offset, chunk.size);
        else if (auto place = installed_pieces_.find(chunk.id); place != installed_pieces_.end())
            content = read_part(place->second.first, place->second.second, chunk.size);
        else
            content = open_kept(chunk);
        if (!content)
            return damaged_piece();
        hash.add(*content);
        TRY(writer.append(*content));
        offset += chunk.size;
        advance(chunk.size);
    }
    if (hex_lower(hash.digest()) != file.sha256)
        return said("A file of the game is not what its studio signed, so Pexlo did not install it.");
    // Comes after the hash agrees, and before allow_to_run, which may look at the file's
    // beginning.
    TRY(writer.finish());
    allow_to_run(file);
    mark_as_built(folder_.staged(), file);
    return {};
}

// A game's first program may be a script that starts others.
void Staging::allow_to_run(const BuildFile& file) const
{
    std::error_code unsupported; // on such disks everything may be started
    auto path = folder_.staged() / file.path;
    // The manifest names just the first program; others are known by how they begin.
    if (file.path == build_.launch.exe || begins_as_program(path))
        fs::permissions(path, fs::perms(0755), unsupported);
}

}
