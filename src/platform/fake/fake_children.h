/*
 * Hands program starts on to the real Children and, once before_ffmpeg() has written a script,
 * reroutes those of ffmpeg through sh.
 */
#pragma once

#include <atomic>

#include "platform/children.h"

namespace pexlo {

// Real programs, but a shell script may stand before ffmpeg: what that does not answer itself goes on to the
// real one.
class FakeChildren final : public Children {
public:
    explicit FakeChildren(std::shared_ptr<Children> real) : real_(std::move(real)) {}

    void before_ffmpeg(const std::string& script)
    {
        // exec puts ffmpeg in the shell's place, so the process id stays the one that start()
        // noted; a script that exits earlier never gets there.
        replace_file(folder_ / "script", script + "\nexec ffmpeg \"$@\"\n").value();
    }

    Result<std::unique_ptr<Child>> start(const ChildCommand& command) override
    {
        auto line = command;
        if (command.program.filename() == "ffmpeg" && std::filesystem::exists(folder_ / "script")) {
            line.program = *real_->find("sh");
            // The script goes first: "ffmpeg -i a" becomes "sh FOLDER/script -i a", and "$@" is
            // "-i a" again.
            line.arguments.insert(line.arguments.begin(), folder_ / "script");
        }
        auto child = TRY(real_->start(line));
        last_started = child->id();
        return child;
    }
    std::optional<Path> find(std::string_view name) const override
    {
        return on_path ? real_->find(name) : std::nullopt;
    }
    const VideoTools& video_tools() const override { return real_->video_tools(); }

    std::atomic<bool> on_path = true;
    std::atomic<ProcessId> last_started = 0;

private:
    std::shared_ptr<Children> real_;
    TemporaryFolder folder_;
};

}
