/*
 * Runs the share from a page's request to the end of its threads. start() looks up the source,
 * claims the place in `running_`, spawns the picture and sound threads without the lock, and hands
 * them over only if the share still holds its place. Pictures go from the capture thread through
 * the listener straight into the page's channel, or into slots that serve_share_slot() reads. A
 * running share is ended by let_go() with `mutex_` held, whoever asks for it.
 */
#include "share/share.h"

#include "base/random.h"
#include "base/text.h"
#include "share/browser_acceleration.h"
#include "share/frames.h"
#include "shell/channel.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr auto was_stopped = "Sharing was stopped.";
constexpr int jpeg_quality = 80;
constexpr std::size_t most_untaken_sound = 50; // pieces: about a second

Voices voices_of(bool left_out)
{
    return left_out ? Voices::LeftOut : Voices::Heard;
}

// The prefix alone would take in "call-toast", so that one is ruled out by name.
bool can_share(std::string_view label)
{
    return label == "main" || (label.starts_with("call-") && label != "call-toast");
}

}

// `pictures` and `sound` stay null until the last lines of start(), so whoever finds this in
// `running_` earlier must reckon with a share that has no threads yet.
struct Share::Running {
    WindowPtr window;
    std::uint64_t call = 0;
    std::shared_ptr<FrameSlots> slots; // none for JPEG
    EncoderWishes wishes;
    std::unique_ptr<CaptureThread> pictures;
    std::unique_ptr<SoundThread> sound;
    VoicesChoice voices = std::make_shared<std::atomic<Voices>>(Voices::Heard); // in the sound
};

Result<ShareStarted> Share::start(const WindowPtr& window, std::uint64_t call, ShareRequest request)
{
    auto target = TRY(find_share_target(core_, request.id));
    auto share = std::make_shared<Running>(window, call);
    // Made before the claim, so that a failure here leaves a share that is already running alone.
    if (request.raw)
        share->slots = std::make_shared<FrameSlots>(TRY(random_uuid()));
    if (!claim(share))
        return said(was_stopped);

    // Sent before the capture thread exists, so that no picture can come ahead of it.
    if (share->slots)
        request.frames->send_text(share->slots->description(shared_size(target.area.size, request.options)));
    auto pictures =
        spawn_share_follow_thread(core_, target.source, request.options, listener_for(share, request.frames));
    // The page learns of this from the returned error, so the share ends as Asked and no event
    // follows.
    if (!pictures) {
        end(share.get(), Ending::Asked);
        return std::unexpected(pictures.error());
    }
    std::unique_ptr<SoundThread> sound;
    *share->voices = voices_of(request.leave_voices_out);
    if (request.sound)
        sound = spawn_share_audio_thread(core_, target, share->voices,
                                         [channel = request.sound](std::string_view frames) {
                                             // At 20 ms a piece, 50 pieces are 1000 ms. Past that
                                             // new pieces are dropped, so that a slow page does
                                             // not fall further and further behind.
                                             if (channel->untaken() < most_untaken_sound)
                                                 channel->send_text('"' + base64_encode(frames) + '"');
                                         });
    ShareStarted started{.sound = sound != nullptr, .raw = request.raw};

    // Its window may have gone before the share was there to be ended with it.
    if (request.frames->closed() || core_.shell.find(window->label()) != window)
        end(share.get(), Ending::Asked);
    std::scoped_lock lock(mutex_);
    // A stop or another start may have taken the place meanwhile, and let_go() then found no
    // threads to end. They are still locals here and end on return. `lock` is declared after them
    // and so released before them, which lets a thread that waits for the mutex in end() finish.
    if (running_ != share)
        return said(was_stopped);
    share->pictures = std::move(*pictures);
    // A wish that came after the claim found no thread and was only noted; it takes effect here.
    share->pictures->follow_clicks(share->wishes.follow.value_or(false));
    share->sound = std::move(sound);
    return started;
}

void Share::stop(const std::string& label, std::uint64_t call)
{
    std::scoped_lock lock(mutex_);
    // The larger number stays: after a stop 2 a late stop 1 changes nothing, nor does the 0 that
    // comes with a destroyed window.
    last_stop_[label] = std::max(last_stop_[label], call);
    if (running_ && running_->window->label() != label)
        return;
    let_go(Ending::Asked);
    watcher.share_ended(); // also without a share: a browser may have been changed for one that never began
}

void Share::stop_all()
{
    std::scoped_lock lock(mutex_);
    if (!running_)
        return;
    let_go(Ending::Unasked);
    watcher.share_ended();
}

void Share::wish(std::string_view label, const EncoderWishes& wishes)
{
    std::scoped_lock lock(mutex_);
    if (!running_ || running_->window->label() != label)
        return;
    auto& kept = running_->wishes;
    for (auto flag :
         {&EncoderWishes::encoded, &EncoderWishes::high, &EncoderWishes::key, &EncoderWishes::follow})
        if (wishes.*flag)
            kept.*flag = wishes.*flag;
    if (wishes.kbps)
        kept.kbps = wishes.kbps;
    // Not noted in `kept`: the sound capture shares this atomic, so the change reaches it while it
    // runs.
    if (wishes.leave_voices_out)
        *running_->voices = voices_of(*wishes.leave_voices_out);
    if (running_->pictures)
        running_->pictures->follow_clicks(kept.follow.value_or(false));
}

std::optional<std::string> Share::read_slot(std::string_view path)
{
    // Only the pointer is taken under the lock. The copy keeps the slots alive if the share ends
    // now, and reading a large picture holds up no start or stop.
    std::unique_lock lock(mutex_);
    auto slots = running_ ? running_->slots : nullptr;
    lock.unlock();
    return slots ? slots->read(path) : std::nullopt;
}

// The watcher hears of no end in between: a browser that was changed for the old share stays so.
bool Share::claim(const RunningPtr& share)
{
    auto label = share->window->label();
    std::scoped_lock lock(mutex_);
    // After stop 2 a start numbered 1 is refused and one numbered 2 goes through. A number below
    // that of the running share is refused too.
    if (share->call < last_stop_[label] || (running_ && share->call < running_->call))
        return false;
    if (running_)
        let_go(running_->window == share->window ? Ending::Asked : Ending::Unasked);
    running_ = share;
    // Must follow let_go(), which clears the same mark: when a window replaces its own share, the
    // other order would leave it cleared.
    core_.windows->set_at_work(label, "share", true);
    watcher.share_began();
    return true;
}

// Holds no share: its thread would have to wait for itself if it were the last to let go of it.
CaptureListener Share::listener_for(const RunningPtr& running, std::shared_ptr<Channel> frames)
{
    const auto* share = running.get();
    auto send_picture = [frames, slots = share->slots](PixelView picture, std::int64_t unix_micros) {
        if (slots)
            frames->send_newest(slots->write(picture, unix_micros));
        else if (auto jpeg = encode_jpeg(picture, jpeg_quality))
            frames->send_newest(std::move(*jpeg));
    };
    auto send_report = [this, share, frames](const CaptureReport& report) {
        frames->send_bytes(report_message(report));
        // While a share runs, a closed channel is noticed here, so the share ends with the next
        // report and not at once.
        if (frames->closed())
            end(share, Ending::Asked);
    };
    return {send_picture, send_report, [this, share] { end(share, Ending::Unasked); }};
}

// `share` is only compared, so a late call from the thread of a share that was replaced does not
// end its successor.
void Share::end(const Running* share, Ending ending)
{
    std::scoped_lock lock(mutex_);
    if (running_.get() != share)
        return;
    let_go(ending);
    watcher.share_ended();
}

// The caller holds `mutex_` and tells the watcher itself.
void Share::let_go(Ending ending)
{
    auto share = std::exchange(running_, nullptr);
    if (!share)
        return;
    if (ending == Ending::Unasked)
        share->window->emit(events::share_ended);
    core_.windows->set_at_work(share->window->label(), "share", false);
    // Its threads are waited for elsewhere: this may be the window thread, or one of them.
    core_.run([share = std::move(share)] {
        // Reset by hand, because start() may still hold the share for a moment and would otherwise
        // be the one to wait for the threads.
        share->pictures.reset();
        share->sound.reset();
    });
}

void make_share(Core& core)
{
    core.share = std::make_shared<Share>(core);
    auto& share = *core.share;
    share.watcher.restore_closed_browser = [&core](const BrowserMarker& marker) {
        return restore_if_closed(core, marker);
    };
    core.windows->happened.listen([&share](const WindowEvent& event) {
        // stop() tells the watcher even when nothing is shared, so closing such a window also sets
        // off a look at the changed browsers.
        if (event.kind == WindowEvent::Kind::Destroyed && can_share(event.label))
            share.stop(event.label, 0);
    });
    core.signed_out.listen([&share] { share.stop_all(); });
    core.ending.listen([&share] { share.stop_all(); });
}

void begin_share(Core& core)
{
    // run() returns only when the clock is stopping, so it must not hold up the caller.
    core.run([&core] { core.share->watcher.run(); });
}

std::optional<SchemeContent> serve_share_slot(Core& core, const SchemeRequest& request)
{
    auto slot = core.share->read_slot(request.path);
    return slot ? std::optional(SchemeContent{.type = "application/octet-stream", .bytes = std::move(*slot)})
                : std::nullopt;
}

}
