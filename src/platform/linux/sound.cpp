/*
 * Plays waveforms and records sound through a PulseAudio server, from the speakers, the microphone
 * or the streams of a process tree. Each capture and each playing has a connection of its own,
 * whose callbacks run while that connection is being waited on, so their flags need no lock. A
 * device's capture ends when its device is no longer the wanted one, and the caller opens another;
 * a tree's capture follows its streams and mixes them until the connection ends. Playing happens
 * in jobs, which a counter tells to stop. Short questions share one idle connection.
 */
#include "platform/sound.h"

#include <algorithm>
#include <map>
#include <span>

#include "base/guarded.h"
#include "base/jobs.h"
#include "platform/linux/engine_sound.h"
#include "platform/linux/services.h"
#include "platform/sound_mixer.h"

namespace pexlo {

namespace {

constexpr std::uint32_t server_decides = UINT32_MAX;

// From a device, or from one stream that is being played.
SoundStream record(SoundServer& server, const char* device, std::optional<std::uint32_t> played = {})
{
    constexpr pa_sample_spec format{PA_SAMPLE_S16LE, sound_frames_per_second, 2};
    // The size of the pieces in which sound arrives: at 48000 frames a second of 4 bytes each, a
    // fiftieth of a second would be 3840 bytes.
    constexpr std::uint32_t twenty_milliseconds = sound_frames_per_second * sound_frame_bytes / 50;
    constexpr pa_buffer_attr sizes{server_decides, server_decides, server_decides, server_decides,
                                   twenty_milliseconds};
    SoundStream stream(pa_stream_new(server.context(), "Recording", &format, nullptr));
    if (!stream || (played && pa_stream_set_monitor_stream(stream.get(), *played) < 0))
        return nullptr;
    // The capture of a played stream must end, not move along, when that stream changes speakers:
    // follow_streams looks for ended captures and opens them anew.
    auto flags =
        static_cast<pa_stream_flags_t>(PA_STREAM_ADJUST_LATENCY | (played ? PA_STREAM_DONT_MOVE : 0));
    return pa_stream_connect_record(stream.get(), device, &sizes, flags) < 0 ? nullptr : std::move(stream);
}

bool is_ready(const SoundStream& stream)
{
    return pa_stream_get_state(stream.get()) == PA_STREAM_READY;
}

bool has_ended(const SoundStream& stream)
{
    return !PA_STREAM_IS_GOOD(pa_stream_get_state(stream.get()));
}

bool await_ready(SoundServer& server, const SoundStream& stream)
{
    // A stream that fails also ends the waiting, so a refusal does not cost the whole patience.
    server.run_until([&] { return is_ready(stream) || has_ended(stream); }, SoundServer::patience);
    return is_ready(stream);
}

void take_recorded(const SoundStream& stream, std::string& frames)
{
    const void* bytes = nullptr;
    std::size_t size = 0;
    while (is_ready(stream) && pa_stream_peek(stream.get(), &bytes, &size) == 0 && size > 0) {
        if (bytes)
            frames.append(static_cast<const char*>(bytes), size);
        else // a hole
            frames.append(size, '\0');
        // Without this the next peek would give the same piece again. The loop gets here with a
        // size above zero, since an empty buffer has nothing to drop.
        pa_stream_drop(stream.get());
    }
}

class DeviceCapture final : public SoundCapture {
public:
    enum class Kind { Output, Microphone };

    static std::unique_ptr<SoundCapture> open(Kind kind)
    {
        // Null comes back where the server does not answer, has no monitor for its speakers or
        // does not start the stream in time. A microphone is opened with a null device, which
        // leaves the choice to the server.
        auto server = SoundServer::connect();
        // By its name: to PipeWire, "@DEFAULT_MONITOR@" is the microphone.
        auto monitor = server && kind == Kind::Output ? server->monitor() : std::nullopt;
        if (!server || (kind == Kind::Output && !monitor))
            return nullptr;
        auto capture = std::make_unique<DeviceCapture>(kind, std::move(server));
        return capture->begin(monitor ? monitor->c_str() : nullptr) ? std::move(capture) : nullptr;
    }

    DeviceCapture(Kind kind, std::unique_ptr<SoundServer> server) : kind_(kind), server_(std::move(server)) {}

    bool read(std::string& frames, Milliseconds time) override
    {
        server_->run_until(
            [&, before = frames.size()] {
                // The flag is cleared before the question, so a change that arrives during it is
                // looked at in the next round. Letting the stream go makes goes_on false, which
                // ends this read and tells the caller that the capture is over.
                if (std::exchange(changed_, false) && !is_wanted())
                    stream_.reset();
                if (stream_)
                    take_recorded(stream_, frames);
                return frames.size() > before || !goes_on();
            },
            time);
        return goes_on();
    }

private:
    bool begin(const char* device)
    {
        if (!(stream_ = record(*server_, device)))
            return false;
        // The server keeps the address of changed_, so the object must stay where it is while
        // connected; open holds it by pointer.
        auto note = [](pa_stream*, void* changed) { *static_cast<bool*>(changed) = true; };
        pa_stream_set_moved_callback(stream_.get(), note, &changed_);
        server_->watch(PA_SUBSCRIPTION_MASK_SERVER, changed_);
        return await_ready(*server_, stream_);
    }
    // The server leaves it where it is when other speakers are chosen, and moves it to the microphone when
    // they are unplugged.
    bool is_wanted()
    {
        if (kind_ == Kind::Microphone)
            return true;
        // Asked first: meanwhile the stream may be moved, and the name of its device is freed.
        auto monitor = server_->monitor();
        const char* device = pa_stream_get_device_name(stream_.get());
        // A monitor that could not be found equals no name, so the capture then ends too.
        return device && device == monitor;
    }
    bool goes_on() const { return stream_ && !has_ended(stream_); }

    const Kind kind_;
    // It begins as true so that the first read checks the device even without an event. It stands
    // before the server and the stream because members are destroyed in reverse: whoever may still
    // write to it goes first.
    bool changed_ = true; // its device, or the choice of speakers
    std::unique_ptr<SoundServer> server_;
    SoundStream stream_;
};

// The server has no such thing as a program's sound: each stream is captured alone, and they come and go.
class TreeCapture final : public SoundCapture {
public:
    TreeCapture(std::unique_ptr<SoundServer> server, std::shared_ptr<Processes> processes, ProcessId root,
                Sound::Tree tree)
        : server_(std::move(server)), processes_(std::move(processes)), root_(root), tree_(tree)
    {
        // A source: what is played may come out of a new microphone.
        server_->watch(static_cast<pa_subscription_mask_t>(PA_SUBSCRIPTION_MASK_SINK_INPUT |
                                                           PA_SUBSCRIPTION_MASK_SOURCE),
                       changed_);
        // Watching begins before this first look, so a stream that starts in between still sets
        // changed_ and is found by the next read.
        follow_streams();
    }

    bool read(std::string& frames, Milliseconds time) override
    {
        server_->run_until(
            [&, before = frames.size()] {
                if (std::exchange(changed_, false))
                    follow_streams();
                // Each stream gives what it has, perhaps nothing yet, and the mixer joins it under
                // the stream's index. New captures are not waited for: take_recorded leaves them
                // alone until they are ready.
                for (const auto& [index, stream] : streams_) {
                    std::string recorded;
                    take_recorded(stream, recorded);
                    mixer_.add(index, recorded);
                }
                mixer_.take(frames);
                return frames.size() > before;
            },
            time);
        // Silence or the end of all streams does not end this capture, as a program may play again
        // later. Losing the server does.
        return server_->is_connected();
    }

private:
    void follow_streams()
    {
        auto played = server_->played_streams();
        // The capture of a stream that went to other speakers has ended too, and is opened again below.
        std::erase_if(streams_, [&](const auto& one) {
            if (has_ended(one.second))
                mixer_.remove(one.first);
            return has_ended(one.second);
        });
        // A stream whose sound now reaches nobody but a microphone is dropped. Another is opened
        // once, if its process lies inside the tree for Only, or outside it otherwise. One that
        // cannot be opened is not stored, so it is tried again at the next change.
        for (const auto& one : played)
            if (one.unheard) {
                if (streams_.erase(one.index))
                    mixer_.remove(one.index);
            } else if (!streams_.contains(one.index) &&
                       is_in_tree(one.process) == (tree_ == Sound::Tree::Only))
                if (auto stream = record(*server_, nullptr, one.index))
                    streams_.emplace(one.index, std::move(stream));
    }

    bool is_in_tree(ProcessId process) const
    {
        // Climbs from parent to parent: with root 100, process 300 under 200 under 100 is found
        // after two steps. An unknown parent counts as 0 and ends the climb, and the limit of 40
        // levels ends it even if the numbers form a circle.
        for (int level = 0; process != 0 && process != root_ && level < 40; ++level)
            process = processes_->parent(process).value_or(0);
        return process == root_;
    }

    bool changed_ = false;
    std::unique_ptr<SoundServer> server_;
    std::shared_ptr<Processes> processes_;
    ProcessId root_;
    Sound::Tree tree_;
    std::map<std::uint32_t, SoundStream> streams_;
    SoundMixer mixer_;
};

// Returns when it has been heard to its end, or is no longer wanted.
void play_through(const Waveform& waveform, Sound::Repeat repeat, const std::function<bool()>& unwanted)
{
    auto server = SoundServer::connect();
    if (!server || waveform.samples.empty())
        return;
    pa_sample_spec format{PA_SAMPLE_S16NE, waveform.samples_per_second, 1};
    // A quarter of a second waits in the server, and it begins with whatever there is.
    pa_buffer_attr sizes{server_decides, waveform.samples_per_second / 2, 2, server_decides, server_decides};
    SoundStream stream(pa_stream_new(server->context(), "Tone", &format, nullptr));
    if (!stream ||
        pa_stream_connect_playback(stream.get(), nullptr, &sizes, PA_STREAM_ADJUST_LATENCY, nullptr,
                                   nullptr) < 0 ||
        !await_ready(*server, stream))
        return;
    // Waits in slices of 20 milliseconds so that a stop is noticed soon. It is false when the
    // sound is unwanted or the stream has ended, whichever comes first.
    auto await = [&](const std::function<bool()>& done) {
        while (is_ready(stream) && !unwanted())
            if (server->run_until(done, Milliseconds(20)))
                return is_ready(stream);
        return false;
    };

    do
        for (std::span rest(waveform.samples); !rest.empty();) {
            if (!await([&] { return pa_stream_writable_size(stream.get()) >= 2; }))
                return;
            auto count = std::min(rest.size(), pa_stream_writable_size(stream.get()) / 2);
            // Without a function to free them, the server's library copies the samples, so the
            // waveform need not outlive the call.
            pa_stream_write(stream.get(), rest.data(), count * 2, nullptr, 0, PA_SEEK_RELATIVE);
            rest = rest.subspan(count);
        }
    while (repeat == Sound::Repeat::UntilStopped);
    // Up to a quarter of a second is still waiting in the server, and leaving now would cut it
    // off. A stopped sound returns above and skips this, so it falls silent early.
    if (auto* draining = pa_stream_drain(stream.get(), nullptr, nullptr)) {
        await([&] { return pa_operation_get_state(draining) != PA_OPERATION_RUNNING; });
        pa_operation_unref(draining);
    }
}

class LinuxSound final : public Sound {
public:
    explicit LinuxSound(std::shared_ptr<Processes> processes) : processes_(std::move(processes)) {}
    ~LinuxSound() override { stop_playing(); }

    void play(Waveform waveform, Repeat repeat) override
    {
        // The turn is taken here, in the caller's thread, not when the job starts. If the first
        // sound has turn 1, a second one raises the counter to 2, and the first finds itself
        // unwanted.
        players_.run([this, waveform = std::move(waveform), repeat, turn = ++turn_] {
            play_through(waveform, repeat, [&] { return turn_ != turn; });
        });
    }
    void stop_playing() override { ++turn_; }

    std::unique_ptr<SoundCapture> capture_output() override
    {
        return DeviceCapture::open(DeviceCapture::Kind::Output);
    }
    std::unique_ptr<SoundCapture> capture_microphone() override
    {
        return DeviceCapture::open(DeviceCapture::Kind::Microphone);
    }
    std::unique_ptr<SoundCapture> capture_tree(ProcessId root, Tree tree) override
    {
        auto server = SoundServer::connect();
        return server ? std::make_unique<TreeCapture>(std::move(server), processes_, root, tree) : nullptr;
    }

    std::vector<ProcessId> playing_processes() override
    {
        return ask([](SoundServer& server) {
            std::vector<ProcessId> playing;
            // A paused stream makes no sound, and one that leads to a microphone alone is not
            // heard from the speakers.
            for (const auto& stream : server.played_streams())
                if (!stream.paused && !stream.unheard)
                    playing.push_back(stream.process);
            return playing;
        });
    }
    bool hears_speakers() override
    {
        return ask([this](SoundServer& server) {
            // Stays set until the clean-up reports success, so a failed one is tried again with
            // the next question.
            if (engine_may_be_lost_)
                engine_may_be_lost_ = !end_lost_engine_sound(server, *processes_);
            // True where the default microphone is the monitor of the default speakers, so that
            // recording it records what is played.
            auto microphone = server.microphone();
            return !microphone.empty() && microphone == server.monitor();
        });
    }

private:
    // Several times a second, so the connection is kept for the next time. The program's end waits for an
    // answer that is due: not for long where the server hangs.
    template <typename Question>
    std::invoke_result_t<Question, SoundServer&> ask(Question question)
    {
        // The connection is taken out while in use: a second caller meanwhile finds null and makes
        // its own. Whichever is put back last is kept.
        auto server = idle_server_.exchange(nullptr);
        // No time is given, but events that wait are still handled, so a connection that broke
        // while idle is noticed before it is asked.
        if (!server || !server->run_until([&] { return server->is_connected(); }, {})) {
            if (!(server = SoundServer::connect(Milliseconds(1000))))
                return {};
            engine_may_be_lost_ = true; // this may be another server than before
        }
        auto answer = question(*server);
        if (server->is_connected())
            idle_server_.set(std::move(server));
        return answer;
    }

    std::shared_ptr<Processes> processes_;
    Guarded<std::unique_ptr<SoundServer>> idle_server_;
    std::atomic<bool> engine_may_be_lost_ = true;
    std::atomic<std::uint64_t> turn_ = 0;
    // It stands last to be destroyed first, while the counter that its jobs read still exists.
    JobPool players_;
};

}

std::shared_ptr<Sound> linux_sound(std::shared_ptr<Processes> processes)
{
    return std::make_shared<LinuxSound>(std::move(processes));
}

}
