#include "platform/video_tools.h"

#include <fmt/format.h>

#include "platform/linux/services.h"

namespace pexlo {

namespace {

class LinuxVideoTools final : public VideoTools {
public:
    LinuxVideoTools()
    {
        ffmpeg = "ffmpeg";
        ffprobe = "ffprobe";
        // Two scripts that hand over to the distribution's programs: the digest vouches for no more than
        // that.
        component = {"ffmpeg-linux.zip",
                     289,
                     "2fd4377245a8b6d7b04e3849d3c2b714d6c63e36b8638e3b7eeffb87a1b17ebc",
                     {ffmpeg, ffprobe},
                     "Install ffmpeg with your system's package manager."};
        // Without the tuning, the last 0.8 seconds would still be inside the encoder when a clip is asked
        // for.
        software_encoder = {"libx264", "Processor (x264)", {"-preset", "veryfast", "-tune", "zerolatency"}};
    }

    std::vector<std::string> screen_input(const ScreenInput& screen) const override
    {
        const char* display = std::getenv("DISPLAY");
        // Left to itself, ffmpeg would study several pictures before it begins.
        return {"-f",          "x11grab",
                "-probesize",  "32",
                "-framerate",  std::to_string(screen.fps),
                "-draw_mouse", screen.with_pointer ? "1" : "0",
                "-video_size", fmt::format("{}x{}", screen.width, screen.height),
                "-i",          fmt::format("{}+{},{}", display ? display : ":0", screen.x, screen.y)};
    }
};

}

std::shared_ptr<VideoTools> linux_video_tools()
{
    return std::make_shared<LinuxVideoTools>();
}

}
