/*
 * Opens the capture that suits the target and gives it to a thread, which hands on each piece
 * until it is told to stop or the capture fails.
 */
#include "share/sound_thread.h"

#include "base/thread_name.h"
#include "platform/sound_scout.h"

namespace pexlo {

namespace {

std::unique_ptr<SoundCapture> open_sound(Core& core, const ShareTarget& target, VoicesChoice voices)
{
    if (target.source.kind == CaptureSource::Kind::Monitor)
        return capture_other_programs(core.system, *core.clock, std::move(voices));
    // Not of Pexlo's own windows, nor of the terminal that started it.
    if (!target.process ||
        !OtherPrograms(*core.system.processes, Voices::Heard).may_be_heard(*target.process))
        return nullptr;
    return core.system.sound->capture_tree(*target.process, Sound::Tree::Only);
}

}

std::unique_ptr<SoundThread> spawn_share_audio_thread(Core& core, const ShareTarget& target,
                                                      VoicesChoice voices,
                                                      std::function<void(std::string_view frames)> on_piece)
{
    // Opened in the caller's thread, so that a missing capture is known at once and no thread
    // starts for nothing.
    auto capture = open_sound(core, target, std::move(voices));
    if (!capture)
        return nullptr;
    return std::make_unique<SoundThread>(
        [capture = std::move(capture), on_piece = std::move(on_piece)](std::stop_token stop) {
            name_thread("pexlo-sound");
            // A read waits at most 100 ms, so a stop is noticed soon even in silence. `frames` is
            // emptied after each round, so no piece is handed on twice.
            for (std::string frames; !stop.stop_requested() && capture->read(frames, Milliseconds(100));
                 frames.clear())
                if (!frames.empty())
                    on_piece(frames);
        });
}

}
