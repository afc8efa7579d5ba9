// Opening a clip for cutting, and making new videos of it. Each waits for ffmpeg, and tells the page how far
// it is with "clips:progress".
#pragma once

#include "clips/library/clip_library.h"
#include "clips/recorder/recorder.h"

namespace pexlo {

class Editor {
public:
    Editor(Core& core, Encoder& encoder, Recorder& recorder, ClipLibrary& library, const Path& folder);

    Result<EditorClip> open(const std::string& id);
    Result<ExportResult> export_clip(const std::string& id, ExportRequest request);
    // A copy that the page can play. It is kept for the next time.
    Result<PlayableResult> make_playable(const std::string& id);

private:
    Result<Path> find_for_editing(const std::string& id);
    Result<> convert(const std::string& id, const Path& clip, const Path& copy);
    void tell_progress(const std::string& id, double fraction);
    // Makes a video of that part, or says that what was wanted could not be done.
    Result<> run(const Arguments& arguments, const std::string& id, const ExportRequest& part,
                 const ClipProbe& probe, std::string_view wanted);

    Core& core_;
    Encoder& encoder_;
    Recorder& recorder_;
    ClipLibrary& library_;
    const Path copies_folder_;
    std::mutex opening_, converting_;
};

}
