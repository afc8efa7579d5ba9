/*
 * Gets ffmpeg, finds out which H.264 encoders work here, builds their arguments and runs the
 * programs. Each run looks its program up anew, first in the installed component, then on the
 * system. The kinds found working and those given up share one lock and are forgotten after a new
 * installation. One stop source cuts short the download and the runs that are waited for; a
 * process from start() is its holder's to stop.
 */
#include "clips/encoder/encoder.h"

#include <algorithm>
#include <future>
#include <thread>

#include <fmt/format.h>

#include "api/download.h"
#include "base/log.h"
#include "base/text.h"
#include "clips/clip_folder.h"
#include "clips/encoder/component.h"
#include "clips/encoder/reports.h"
#include "platform/video_tools.h"

namespace pexlo {

namespace {

using enum EncoderKind;

// In the enum's order, because usable() finds a kind's trial by the enum's value, and best first,
// because pick() falls back on the first that works.
constexpr EncoderKind all_kinds[] = {Nvenc, Amf, Qsv, MediaFoundation, Software};

struct HardwareEncoder {
    const char *codec, *label;
};
// Indexed by the enum's value. Software, the last kind, has no row and must be handled before the
// lookup.
constexpr HardwareEncoder hardware[] = {{"h264_nvenc", "NVIDIA graphics card (NVENC)"},
                                        {"h264_amf", "AMD graphics card (AMF)"},
                                        {"h264_qsv", "Intel graphics (Quick Sync)"},
                                        {"h264_mf", "Windows (Media Foundation)"}};

// Empty for Auto, which makes pick() take the best that works. Software has a second choice, so
// without it Media Foundation comes before the graphics cards' own encoders.
std::vector<EncoderKind> candidates(EncoderPreference preference)
{
    switch (preference) {
    case EncoderPreference::Nvenc:
        return {Nvenc};
    case EncoderPreference::Amf:
        return {Amf};
    case EncoderPreference::Qsv:
        return {Qsv};
    case EncoderPreference::Software:
        return {Software, MediaFoundation};
    case EncoderPreference::Auto:
        break;
    }
    return {};
}

auto not_started()
{
    return said("ffmpeg could not be started.");
}

}

std::unexpected<Error> failure_for_person(std::string_view what, const Error& why)
{
    if (why.kind() == Error::Kind::Said)
        return said(fmt::format("{}: {}", what, why.message()));
    log_warning("{}: {}", what, why.message());
    return said(fmt::format("{}.", what));
}

Encoder::Encoder(Core& core, const Path& folder) : core_(core), component_folder_(folder / "ffmpeg") {}

std::uint64_t Encoder::download_bytes() const
{
    return core_.system.children->video_tools().component.size;
}

Result<> Encoder::install()
{
    if (installing_.exchange(true))
        return said("It is already being downloaded.");
    auto result = fetch_component();
    // Both lists were made with the ffmpeg before this one; an encoder that failed there gets a
    // new trial.
    if (result)
        kinds_.set({});
    installing_ = false;
    install_ended.emit();
    core_.emit(events::clips_recorder);
    return result;
}

Result<> Encoder::install_if_missing()
{
    while (!is_installed() && installing_ && core_.clock->wait(Milliseconds(500))) {
    }
    return is_installed() ? Result<>() : install();
}

Result<> Encoder::fetch_component()
{
    const auto& tools = core_.system.children->video_tools();
    const auto& component = tools.component;
    auto tell = [&](std::uint64_t done, std::uint64_t announced) {
        core_.emit(events::clips_install, InstallProgress{done, announced ? announced : component.size});
    };
    auto archive = download(*core_.api, {.from = "/modules/components/" + url_encode(component.name),
                                         .most_bytes = component.size + 1024,
                                         .time_out = Seconds(900),
                                         .on_progress = tell,
                                         .stop = ending_.get_token()});
    if (!archive && archive.error() == rejected(404).error())
        return said(component.when_not_offered);
    TRY(unpack_component(component, tools.ffmpeg, TRY(archive), component_folder_));
    // What it holds may only hand over to programs of the system, which need not be there.
    if (run_tool(Tool::Ffmpeg, {"-version"}, {}))
        return {};
    // It has to go, because tool() prefers an installed component and would not get to the
    // system's own programs.
    discard(component_folder_);
    return said(component.when_not_offered);
}

std::vector<EncoderKind> Encoder::usable()
{
    // That none works is not remembered: the person may be about to mend it.
    if (auto known = known_usable(); !known.empty())
        return known;
    std::vector<std::future<bool>> trials;
    for (auto kind : all_kinds)
        trials.push_back(std::async([this, kind] { return works(kind); }));
    std::vector<EncoderKind> usable;
    for (auto kind : all_kinds)
        if (trials[std::to_underlying(kind)].get())
            usable.push_back(kind);
    return kinds_.lock()->usable = usable;
}

bool Encoder::works(EncoderKind kind)
{
    // Encodes eight pictures of a test pattern and throws the result away. An encoder that ffmpeg
    // merely lists can still fail for want of its hardware or driver, which only a real encode
    // shows.
    return run({"-f", "lavfi", "-i", "testsrc2=size=1280x720:rate=30", "-frames:v", "8", "-pix_fmt",
                pixel_format(kind), "-c:v", codec(kind), "-b:v", "4000k", "-f", "null", "-"})
        .has_value();
}

Result<EncoderKind> Encoder::pick(EncoderPreference preference)
{
    auto working = usable();
    if (working.empty())
        return said("No video encoder works on this PC.");
    // The last one is never given up: the fault may well lie elsewhere, and pass.
    for (auto failed : kinds_.copy().failed)
        if (working.size() > 1)
            std::erase(working, failed);
    auto preferred = candidates(preference);
    auto found = std::ranges::find_first_of(preferred, working);
    return found == preferred.end() ? working.front() : *found;
}

void Encoder::give_up(EncoderKind kind)
{
    auto kinds = kinds_.lock();
    // A kind given up again moves to the end, which keeps the list free of duplicates and the
    // latest failure last, as pick() needs.
    std::erase(kinds->failed, kind);
    kinds->failed.push_back(kind);
}

std::string Encoder::codec(EncoderKind kind) const
{
    return kind == Software ? core_.system.children->video_tools().software_encoder.codec
                            : hardware[std::to_underlying(kind)].codec;
}

std::string Encoder::label(EncoderKind kind) const
{
    return kind == Software ? core_.system.children->video_tools().software_encoder.label
                            : hardware[std::to_underlying(kind)].label;
}

std::string Encoder::pixel_format(EncoderKind kind)
{
    return kind == Nvenc || kind == Software ? "yuv420p" : "nv12";
}

Arguments Encoder::colours()
{
    return {"-colorspace", "bt709", "-color_primaries", "bt709", "-color_trc", "bt709", "-color_range", "tv"};
}

Arguments Encoder::video_arguments(EncoderKind kind, std::uint32_t kbps, std::uint32_t key_interval) const
{
    // The product is made in 64 bits, so a large rate does not overflow. 4000 kbps give 4000k on
    // average, 5600k at the peak and a buffer of 8000k.
    auto tenths = [&](std::uint64_t count) { return fmt::format("{}k", kbps * count / 10); };
    Arguments rate{"-b:v", tenths(10)}, peak{"-maxrate", tenths(14)}, buffer{"-bufsize", tenths(20)};
    Arguments own;
    switch (kind) {
    case Nvenc:
        own = joined({{"-preset", "p4", "-rc", "vbr"},
                      rate,
                      peak,
                      buffer,
                      {"-spatial-aq", "1", "-profile:v", "high", "-forced-idr", "1"}});
        break;
    case Amf:
        own = joined({{"-quality", "balanced", "-rc", "vbr_peak"}, rate, peak, {"-bf", "0"}});
        break;
    case Qsv:
        own = joined({{"-preset", "medium"}, rate, peak});
        break;
    case MediaFoundation:
        own = joined({rate, {"-rate_control", "pc_vbr", "-hw_encoding", "1"}});
        break;
    case Software:
        own = joined({core_.system.children->video_tools().software_encoder.options, rate, peak, buffer});
    }
    // The expression asks for a key picture at each whole second, whatever the frame rate; -g
    // limits the distance counted in pictures.
    return joined({{"-c:v", codec(kind)},
                   own,
                   {"-g", std::to_string(key_interval), "-force_key_frames", "expr:gte(t,n_forced*1)"}});
}

Result<Bytes> Encoder::run(const Arguments& arguments, const EncoderRun& how)
{
    // Without -xerror it calls a file a success whose end did not fit on the disk.
    Arguments quiet{"-hide_banner", "-loglevel", "error", "-xerror", "-nostdin", "-y"};
    // Progress takes over standard output, so with on_progress the arguments must not write to
    // "pipe:1" themselves: run_tool() consumes the lines.
    auto progress = how.on_progress ? Arguments{"-progress", "pipe:1", "-nostats"} : Arguments{};
    return run_tool(Tool::Ffmpeg, joined({progress, quiet, arguments}), how);
}

Result<ClipProbe> Encoder::probe(const Path& file)
{
    const char* facts = "format=duration,bit_rate:"
                        "stream=codec_type,codec_name,duration,width,height,avg_frame_rate:"
                        "stream_tags=title,handler_name,DURATION:stream_side_data=rotation";
    auto report =
        run_tool(Tool::Ffprobe, {"-v", "error", "-show_entries", facts, "-of", "json", file.string()}, {});
    if (!report && report.error() != not_started().error())
        return said("That file could not be read.");
    return parse_clip_probe(TRY(report));
}

Result<std::unique_ptr<EncoderProcess>> Encoder::start(EncoderStart how)
{
    auto program = tool(Tool::Ffmpeg);
    if (!program)
        return not_started();
    // Unlike run() it leaves out -nostdin, since stop() may type q, and logs at level info, since
    // read_log() waits for a line that ffmpeg does not print at level error.
    auto line = joined({{"-hide_banner", "-loglevel", "info", "-nostats", "-y"}, how.arguments});
    auto child =
        core_.system.children->start({*program, std::move(line), how.folder, true, how.gives_output});
    if (!child)
        return not_started();
    try {
        return std::make_unique<EncoderProcess>(*std::move(child), std::move(how));
    } catch (const std::system_error&) { // no thread was to be had
        return not_started();
    }
}

std::optional<Path> Encoder::tool(Tool which) const
{
    const auto& tools = core_.system.children->video_tools();
    const auto& name = which == Tool::Ffprobe ? tools.ffprobe : tools.ffmpeg;
    // The component is judged by its ffmpeg even when ffprobe is wanted, so once it is installed
    // both are taken from it.
    if (component_is_installed(tools.component, tools.ffmpeg, component_folder_))
        return component_folder_ / name;
    return core_.system.children->find(name);
}

Result<Bytes> Encoder::run_tool(Tool which, Arguments arguments, const EncoderRun& how)
{
    auto program = tool(which);
    if (!program)
        return not_started();
    auto started = core_.system.children->start({*program, std::move(arguments), how.folder, false, true});
    if (!started)
        return not_started();
    auto& child = **started;
    // Ends the child when end_runs() is called, or at once if that was called before. Declared
    // after the child, it is gone before the child is.
    std::stop_callback at_the_end(ending_.get_token(), [&] { child.end(); });

    std::string log, output;
    // Where no thread can be had, it listens afterwards: there is room for a complaint.
    auto listening = std::async([&] {
        // Read at the same time as the output: a full pipe of errors would halt ffmpeg, and the
        // loop below would wait for bytes that do not come.
        for (std::string bytes; !(bytes = child.read(Child::Stream::Errors)).empty();)
            append_to_log(log, bytes);
    });
    for (std::string bytes; !(bytes = child.read(Child::Stream::Output)).empty();) {
        output += bytes;
        // Whole lines are taken off the front, and an unfinished one stays for the next bytes.
        // Without on_progress nothing is removed and the output is returned complete.
        for (std::size_t end; how.on_progress && (end = output.find('\n')) != output.npos;
             output.erase(0, end + 1))
            if (auto seconds = parse_progress_line(std::string_view(output).substr(0, end)))
                how.on_progress(*seconds);
    }
    listening.wait();
    // No exit within the minute is an empty optional, which is unequal to 0 and so counts as a
    // failure.
    if (child.wait(Minutes(1)) == 0)
        return output;
    auto complaint = ffmpeg_complaint(log, 4);
    return complaint == disk_is_full ? said(complaint) : word(complaint);
}

}
