#pragma once

#include <set>

#include "base/clock.h"
#include "base/files.h"
#include "base/guarded.h"
#include "platform/hold.h"

namespace pexlo {

// What one recording has filmed and is still kept: pieces of two seconds each, numbered in their order, in a
// folder that goes with this object. Times are unix milliseconds.
class Film : public std::enable_shared_from_this<Film> {
public:
    static constexpr Seconds piece_length{2};
    static constexpr const char* piece_names = "%09d.ts";

    struct Scene {
        std::int64_t begins = 0; // as its first piece does
        std::vector<std::string> pieces;
    };

    Film(Path folder, std::vector<std::string> tracks, std::int64_t began);
    ~Film();
    Film(const Film&) = delete;

    const Path folder;
    const std::vector<std::string> tracks; // what each of its sounds is called

    // For the recording: when the first picture was really taken, that nothing more comes, and what is too
    // old for a clip.
    void set_beginning(std::int64_t first_picture) { began_ = first_picture; }
    void end() { has_ended_ = true; }
    void forget_before(std::int64_t time);
    // While the disk has little room, the oldest piece goes at each call. False when that did not help.
    bool leave_room();

    // Nothing from that time on is forgotten while this is held, and the film stays also when its recording
    // has ended.
    Hold keep_from(std::int64_t time);

    bool has_ended() const { return has_ended_; }
    Seconds finished() const;     // how much lies in complete pieces
    std::int64_t reaches() const; // until when; on a busy PC that is a good while ago
    Scene all() const { return scene(INT64_MIN, INT64_MAX); }
    Scene scene(std::int64_t from, std::int64_t until) const; // the pieces that hold it

private:
    std::int64_t beginning_of(const std::string& piece) const;
    std::int64_t end_of(const std::string& piece) const
    {
        return beginning_of(piece) + Milliseconds(piece_length).count();
    }

    std::atomic<std::int64_t> began_;
    std::atomic<bool> has_ended_ = false;
    Guarded<std::multiset<std::int64_t>> kept_from_;
};

}
