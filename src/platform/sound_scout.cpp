/*
 * Captures the process trees of sounding programs one by one and mixes them, so that chosen
 * programs can stay out. read() drives everything: at intervals look() brings the set of captures
 * up to date, then mix() polls them and passes their frames through the mixer. Captures end in
 * let_go(), which keeps programs_ and the mixer in step.
 */
#include "platform/sound_scout.h"

#include <functional>

#include "platform/sound_mixer.h"

namespace pexlo {

namespace {

constexpr Milliseconds between_looks{300}, until_stale = Seconds(8), until_tried_again = Seconds(5);
constexpr std::size_t most_programs = 40;

class Scout final : public SoundCapture {
public:
    Scout(const Platform& system, Clock& clock, VoicesChoice voices)
        : system_(system), clock_(clock), voices_(std::move(voices))
    {}

    bool read(std::string& frames, Milliseconds time) override
    {
        if (clock_.uptime() >= next_look_) {
            look();
            next_look_ = clock_.uptime() + between_looks;
        }
        auto before = frames.size();
        mix(frames);
        // Many captures cannot be waited for at once, so they are asked in turn.
        for (Milliseconds step{10}; frames.size() == before && time.count() > 0; time -= step) {
            // With 25 ms to spend this waits 10, 10 and 5 ms. A wait that returns false ends the
            // whole capture.
            if (!clock_.wait(std::min(step, time)))
                return false;
            mix(frames);
        }
        return true;
    }

private:
    struct Program {
        std::unique_ptr<SoundCapture> capture;
        Milliseconds seen_playing;
    };

    void mix(std::string& frames)
    {
        let_go([&](ProcessId root, Program& program) {
            std::string heard;
            bool goes_on = program.capture->read(heard, {});
            // The last frames must be queued before let_go() calls remove(): a later add() would
            // make the mixer await the source again.
            mixer_.add(root, heard);
            return !goes_on;
        });
        mixer_.take(frames);
    }

    void look()
    {
        auto playing = system_.sound->playing_processes();
        // With nothing to take in or let go, the listing of all processes is spared.
        if (playing.empty() && programs_.empty())
            return;
        auto now = clock_.uptime();
        OtherPrograms others(*system_.processes, *voices_);
        std::erase_if(failed_, [&](const auto& one) { return now - one.second > until_tried_again; });
        for (auto root : others.roots_of(playing)) {
            if (auto known = programs_.find(root); known != programs_.end())
                known->second.seen_playing = now;
            else if (programs_.size() < most_programs && !failed_.contains(root))
                take_in(root, now);
        }
        // Silent programs are tested too: a tree may have gained a process that is left out, or
        // the choice of voices may have changed.
        let_go([&](ProcessId root, Program& program) {
            return now - program.seen_playing >= until_stale || !others.may_be_heard(root);
        });
    }

    // A failure is noted with its time, so that the same root is not tried again at every look.
    void take_in(ProcessId root, Milliseconds now)
    {
        if (auto capture = system_.sound->capture_tree(root, Sound::Tree::Only))
            programs_.emplace(root, Program{std::move(capture), now});
        else
            failed_.emplace(root, now);
    }

    void let_go(const std::function<bool(ProcessId, Program&)>& is_over)
    {
        for (auto one = programs_.begin(); one != programs_.end();) {
            if (is_over(one->first, one->second)) {
                // Comes before the erase, which destroys the key that is read here.
                mixer_.remove(one->first);
                one = programs_.erase(one);
            } else {
                ++one;
            }
        }
    }

    const Platform system_;
    Clock& clock_;
    const VoicesChoice voices_;
    Milliseconds next_look_{0};
    std::map<ProcessId, Program> programs_;
    std::map<ProcessId, Milliseconds> failed_;
    SoundMixer mixer_;
};

}

std::unique_ptr<SoundCapture> capture_other_programs(const Platform& system, Clock& clock,
                                                     VoicesChoice voices)
{
    // This capture is dropped at once; it only shows whether sound can be captured at all.
    return system.sound->capture_output() ? std::make_unique<Scout>(system, clock, std::move(voices))
                                          : nullptr;
}

}
