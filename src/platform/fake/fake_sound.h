// Speakers that note what they were to play, and programs whose sound a test puts in by hand.
#pragma once

#include <map>
#include <thread>

#include "base/guarded.h"
#include "platform/sound.h"

namespace pexlo {

class FakeSound final : public Sound {
public:
    struct Played {
        Waveform waveform;
        Repeat repeat;
    };

    void play(Waveform waveform, Repeat repeat) override
    {
        played.lock()->push_back({std::move(waveform), repeat});
        // Stays true until stop_playing(), whatever repeat says, as no sound runs out by itself
        // here.
        playing = true;
    }
    void stop_playing() override { playing = false; }

    std::unique_ptr<SoundCapture> capture_output() override { return capture("output"); }
    std::unique_ptr<SoundCapture> capture_microphone() override { return capture("microphone"); }
    std::unique_ptr<SoundCapture> capture_tree(ProcessId root, Tree tree) override
    {
        return capture((tree == Tree::Only ? "only " : "all but ") + std::to_string(root));
    }
    std::vector<ProcessId> playing_processes() override { return processes.copy(); }
    bool hears_speakers() override { return false; }

    Guarded<std::vector<Played>> played;
    std::atomic<bool> playing = false;
    std::atomic<bool> absent = false; // nothing can be captured
    Guarded<std::vector<ProcessId>> processes;
    // The open captures ("output", "microphone", "only 12", "all but 12"), with what each reads next.
    Guarded<std::map<std::string, std::string>> captures;

private:
    struct Capture final : SoundCapture {
        Capture(FakeSound& of, std::string called) : sound(of), name(std::move(called))
        {
            // Shows the test that the capture is open; try_emplace() leaves sound that was put in
            // beforehand.
            sound.captures.lock()->try_emplace(name);
        }
        ~Capture() override { sound.captures.lock()->erase(name); }
        bool read(std::string& frames, Milliseconds time) override
        {
            // Takes the waiting sound and leaves an empty text, so each piece is read once. The
            // lock ends with this statement, before the sleep, so the test can put in more
            // meanwhile.
            auto next = std::exchange((*sound.captures.lock())[name], {});
            // With nothing to read it waits out the time; otherwise a caller that reads in a loop
            // would spin.
            if (next.empty())
                std::this_thread::sleep_for(time);
            frames += next;
            // Setting absent while a capture is open makes its next read() false, though sound
            // that was waiting is still appended.
            return !sound.absent;
        }

        // The destructor uses this too, so the speakers must outlive their captures.
        FakeSound& sound;
        std::string name;
    };

    std::unique_ptr<SoundCapture> capture(std::string name)
    {
        return absent ? nullptr : std::make_unique<Capture>(*this, std::move(name));
    }
};

}
