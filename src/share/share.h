// Sharing a monitor or a window in a call. Sources, pictures and sound also serve a linked TV or phone.
#pragma once

#include <map>
#include <mutex>

#include "share/capture_thread.h"
#include "share/sound_thread.h"
#include "share/sources.h"
#include "share/watcher.h"
#include "shell/shell.h"

namespace pexlo {

class Commands;

struct ShareRequest {
    std::string id;
    CaptureOptions options;
    std::shared_ptr<Channel> frames, sound; // no channel, no sound
    bool raw = false, leave_voices_out = false;
};

// What a page wishes of the encoding; an absent one stays as it was.
struct EncoderWishes {
    std::optional<bool> encoded, high, key, follow, leave_voices_out;
    std::optional<std::uint32_t> kbps;
};

// One share at a time, which belongs to the window that started it.
class Share {
public:
    explicit Share(Core& core) : watcher(core), core_(core) {}

    // `call` is the number of the page's call: a stop also ends a start that was called before it and has not
    // begun yet.
    Result<ShareStarted> start(const WindowPtr& window, std::uint64_t call, ShareRequest request);
    void stop(const std::string& label, std::uint64_t call);
    void stop_all();
    void wish(std::string_view label, const EncoderWishes& wishes);

    std::optional<std::string> read_slot(std::string_view path);

    ShareWatcher watcher;

private:
    struct Running;
    using RunningPtr = std::shared_ptr<Running>;
    enum class Ending { Asked, Unasked }; // by its window, which is told of the second

    bool claim(const RunningPtr& share);
    CaptureListener listener_for(const RunningPtr& share, std::shared_ptr<Channel> frames);
    void end(const Running* share, Ending ending);
    void let_go(Ending ending);

    Core& core_;
    // Also held while watcher and windows are told, which never waits, so that they hear things in order.
    std::mutex mutex_;
    RunningPtr running_;
    std::map<std::string, std::uint64_t> last_stop_; // by label
};

void make_share(Core& core);
void begin_share(Core& core); // starts the watcher
void add_share_commands(Commands& commands);
std::optional<SchemeContent> serve_share_slot(Core& core, const SchemeRequest& request);

}
