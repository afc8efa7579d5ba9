// Clips and screenshots: the recorder, the library of all that this PC has, and the editor.
//
// What other features get here:
//   the video programs         core.clips->encoder
//   a program's sound          core.system.sound->capture_tree(process, Sound::Tree::Only)
//   a stream without pauses    SoundPacer
//   a game's moments           core.clips->moments.mark, and recorder.keep_a_minute while it may mark any
#pragma once

#include "clips/editor/editor.h"
#include "clips/library/thumbnails.h"
#include "clips/recorder/moments.h"
#include "clips/recorder/triggers.h"
#include "clips/sound/pacer.h"
#include "core/commands.h"

namespace pexlo {

class Clips {
public:
    Clips(Core& core, const Path& folder);

    Encoder encoder;
    Recorder recorder;
    Saver saver;
    Moments moments;
    Triggers triggers;
    ClipLibrary library;
    Thumbnails thumbnails;
    Editor editor;
};

void make_clips(Core& core);
void begin_clips(Core& core); // starts the recorder and takes its keys
void add_clip_commands(Commands& commands);

// "/ID": a listed clip, read where the page asks.
std::optional<SchemeContent> serve_clip(Core& core, const SchemeRequest& request);

}
