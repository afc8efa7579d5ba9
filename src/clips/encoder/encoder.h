// ffmpeg and ffprobe, which do all the work on videos: getting them, finding the H.264 encoders that work on
// this PC, and running them. Whatever runs one of them waits for it: never on the window thread.
#pragma once

#include <atomic>
#include <functional>
#include <stop_token>

#include "clips/encoder/encoder_process.h"
#include "core/core.h"
#include "records/clips.h"

namespace pexlo {

// The best first.
enum class EncoderKind { Nvenc, Amf, Qsv, MediaFoundation, Software };

struct EncoderRun {
    Path folder; // to run in
    // How many seconds of the output are done, now and then.
    std::function<void(double seconds)> on_progress;
};

// What could not be done, and why where a person can mend that. ffmpeg's own words go to the log.
std::unexpected<Error> failure_for_person(std::string_view what, const Error& why);

class Encoder {
public:
    Encoder(Core& core, const Path& folder);

    // The component is there, or the system has the two programs itself.
    bool is_installed() const { return tool(Tool::Ffmpeg) && tool(Tool::Ffprobe); }
    bool is_installing() const { return installing_; }
    std::uint64_t download_bytes() const;
    // Fetches the component, telling the page with "clips:install" and, at the end, "clips:recorder".
    Result<> install();
    Result<> install_if_missing(); // waits for an installation that is under way
    Signal<> install_ended;

    std::vector<EncoderKind> usable(); // the first call tries them out
    std::vector<EncoderKind> known_usable() const { return kinds_.copy().usable; }
    // Any that works when the preferred one does not.
    Result<EncoderKind> pick(EncoderPreference preference = EncoderPreference::Auto);
    void give_up(EncoderKind kind); // it keeps failing

    std::string label(EncoderKind kind) const;
    static std::string pixel_format(EncoderKind kind);
    // What its pictures' colours are, as players take them of a large picture: before an input or an output.
    static Arguments colours();
    // From "-c:v" on; a key picture comes every second, and at least every `key_interval` pictures.
    Arguments video_arguments(EncoderKind kind, std::uint32_t kbps, std::uint32_t key_interval) const;

    // Runs ffmpeg quietly to its end, overwriting what is there. Gives what it wrote to "pipe:1", or why it
    // failed: see failure_for_person.
    Result<Bytes> run(const Arguments& arguments, const EncoderRun& how = {});
    Result<ClipProbe> probe(const Path& file);
    // An ffmpeg that goes on until it is stopped.
    Result<std::unique_ptr<EncoderProcess>> start(EncoderStart how);

    void end_runs() { ending_.request_stop(); } // and the download; for the program's end

private:
    enum class Tool { Ffmpeg, Ffprobe };
    struct Kinds {
        std::vector<EncoderKind> usable, failed;
    };

    std::optional<Path> tool(Tool which) const;
    Result<Bytes> run_tool(Tool which, Arguments arguments, const EncoderRun& how);
    Result<> fetch_component();
    bool works(EncoderKind kind);
    std::string codec(EncoderKind kind) const;

    Core& core_;
    const Path component_folder_;
    std::atomic<bool> installing_ = false;
    Guarded<Kinds> kinds_;
    std::stop_source ending_;
};

}
