// Brings a build together beside the game's folder, from what is on this PC and what has to be downloaded.
// No file of the game's folder is changed. Its three steps are taken once each, in their order.
#pragma once

#include <stop_token>

#include "core/core.h"
#include "shop/game_folder.h"
#include "shop/pieces.h"

namespace pexlo {

class Staging {
public:
    // From any thread: that many more bytes are done.
    using Advance = std::function<void(std::uint64_t bytes)>;

    Staging(Core& core, GameFolder folder, const BuildManifest& build, PieceOpener opener,
            std::stop_token stop);

    // Looks for what need not be fetched, in the installed files and the pieces of an earlier try.
    Result<> check(const std::optional<BuildManifest>& installed, const Advance& advance);
    Result<> download_missing(const Advance& advance);
    Result<> assemble_verified_files(const Advance& advance);

    std::uint64_t build_size() const;
    std::uint64_t download_size() const;
    const std::set<std::string>& unchanged_files() const { return unchanged_; }

private:
    struct Place {
        const BuildFile* file;
        std::uint64_t offset;
    };
    using Places = std::multimap<std::string_view, Place>; // by the piece's id

    Result<> go_on() const;
    template <class Attempt>
    auto persist(const Attempt& attempt) const -> decltype(attempt());
    bool is_unchanged(const BuildFile& file, const Advance& advance) const;
    bool is_on_this_pc(const BuildChunk& chunk, const Places& places);
    std::optional<Bytes> open_kept(const BuildChunk& chunk) const;
    Result<> check_room() const;
    // By the pieces' ids.
    Result<std::map<std::string, std::string>> addresses_of(const std::vector<std::string>& ids) const;
    Result<> download_piece(const BuildChunk& chunk, std::string address, const Advance& advance) const;
    Result<> assemble(const BuildFile& file, const Advance& advance) const;
    void allow_to_run(const BuildFile& file) const;

    Core& core_;
    const GameFolder folder_;
    const BuildManifest& build_;
    const PieceOpener opener_;
    const std::stop_token stop_;

    std::set<std::string> unchanged_;
    std::map<std::string, std::pair<Path, std::uint64_t>> installed_pieces_; // file and offset, by id
    std::vector<const BuildChunk*> missing_;
};

}
