// What differs between systems in getting and calling ffmpeg and ffprobe.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace pexlo {

// The archive in which the service offers the two programs.
struct VideoComponent {
    std::string name;
    std::uint64_t size = 0;
    std::string sha256;             // in lower-case hexadecimal digits
    std::vector<std::string> files; // that are taken from it
    std::string when_not_offered;   // a sentence
};

// The H.264 encoder that needs no graphics card.
struct SoftwareEncoder {
    std::string codec, label;
    std::vector<std::string> options;
};

// A part of the desktop, in pixels, and how it is to be filmed.
struct ScreenInput {
    int x = 0, y = 0, width = 0, height = 0;
    unsigned fps = 30;
    bool with_pointer = true;

    bool operator==(const ScreenInput&) const = default;
};

class VideoTools {
public:
    virtual ~VideoTools() = default;

    // ffmpeg's arguments for one input, the last two being "-i" and its name.
    virtual std::vector<std::string> screen_input(const ScreenInput& screen) const = 0;

    std::string ffmpeg, ffprobe; // the programs' file names
    VideoComponent component;
    SoftwareEncoder software_encoder;
};

}
