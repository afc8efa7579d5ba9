/*
 * Turns what ffmpeg and ffprobe print into facts: the end of a log into a complaint, a progress
 * line into seconds, a JSON report into a probe of the clip. Small helpers give 0 or an empty
 * value for what is missing or of the wrong type, so an odd report yields defaults, and only
 * broken JSON or a missing length fails the probe.
 */
#include "clips/encoder/reports.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include <fmt/format.h>

#include "base/text.h"

namespace pexlo {

namespace {

// Names that programs give to a track that has none.
constexpr std::string_view nameless[] = {"SoundHandler", "Core Media Audio", "Sound Media Handler",
                                         "AudioHandler", "Mono"};

// 0 for what is no number from 0 up.
double amount(std::string_view text)
{
    double value = 0;
    // The whole text has to be a number: "12x", "inf" and "" give 0, and so does "-3".
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() && end == text.data() + text.size() && std::isfinite(value)
               ? std::max(value, 0.0)
               : 0;
}

const json& member(const json& object, const char* key)
{
    // Shared by all misses, so that a reference can be returned. It is null, so looking into it
    // misses again and a loop over it runs zero times.
    static const json none;
    auto found = object.find(key);
    return found == object.end() ? none : *found;
}

std::string_view text_of(const json& value)
{
    return value.is_string() ? std::string_view(value.get_ref<const std::string&>()) : "";
}

std::uint32_t count_of(const json& value)
{
    return value.is_number_unsigned() ? value.get<std::uint32_t>() : 0;
}

std::string track_title(const json& tags, std::size_t index)
{
    // A title wins over the handler's name, but either is passed over when it is empty or a mere
    // default. Index 0 then gives "Track 1".
    for (const char* tag : {"title", "handler_name"}) {
        auto title = trim(text_of(member(tags, tag)));
        if (!title.empty() &&
            std::ranges::none_of(nameless, [&](auto name) { return equal_ignoring_ascii_case(name, title); }))
            return std::string(first_chars(title, 60));
    }
    return fmt::format("Track {}", index + 1);
}

double frame_rate(std::string_view text)
{
    auto slash = text.find('/');
    auto divisor = slash == text.npos ? 1 : amount(text.substr(slash + 1));
    // "30000/1001" gives about 29.97, and "60" is divided by 1. "0/0" gives 0 instead of dividing
    // by zero.
    return divisor > 0 ? amount(text.substr(0, slash)) / divisor : 0;
}

// MP4 has it in seconds, Matroska as "00:00:04.023000000".
double end_of_track(const json& stream)
{
    auto parts = split(text_of(member(member(stream, "tags"), "DURATION")), ':');
    // "00:01:04.5" gives 0 + 60 + 4.5 = 64.5 seconds.
    return parts.size() == 3 ? amount(parts[0]) * 3600 + amount(parts[1]) * 60 + amount(parts[2])
                             : amount(text_of(member(stream, "duration")));
}

bool is_turned(const json& stream)
{
    // The first rotation that is a number decides. A quarter turn either way leaves 90: -90
    // becomes 90, and 270 % 180 is 90, while 180 leaves 0.
    for (const auto& data : member(stream, "side_data_list"))
        if (const auto& rotation = member(data, "rotation"); rotation.is_number())
            return std::lround(std::abs(rotation.get<double>())) % 180 == 90;
    return false;
}

}

void append_to_log(std::string& log, std::string_view bytes)
{
    log += bytes;
    // Cut back to the last 4096 bytes only once past 8192, so that not each append moves the text.
    // The cut can fall inside a line or a character.
    if (log.size() > 8192)
        log.erase(0, log.size() - 4096);
}

std::string ffmpeg_complaint(std::string_view log, std::size_t lines)
{
    // It goes on to say much else, under which the one thing that a person can mend would be lost.
    if (log.contains("No space left on device") || log.contains("Disk quota exceeded"))
        return std::string(disk_is_full);
    auto text = utf8_lossy(log);
    std::vector<std::string_view> said;
    for (auto line : split(text, '\n'))
        if (!trim(line).empty())
            said.push_back(trim(line));
    if (said.empty())
        return "ffmpeg stopped unexpectedly.";
    auto last = fmt::format("{}", fmt::join(std::span(said).last(std::min(lines, said.size())), " | "));
    return std::string(first_chars(last, 400));
}

std::optional<std::int64_t> first_picture_time(std::string_view log)
{
    // "Duration: N/A, start: 1798290754.123456, bitrate: …"
    constexpr std::string_view before = ", start: ";
    // With several inputs the last one's start counts. What is no number gives 0, and the cap
    // keeps the milliseconds within 64 bits: 1e15 * 1000 is 1e18.
    auto found = log.rfind(before);
    if (found == log.npos)
        return std::nullopt;
    auto rest = log.substr(found + before.size());
    return std::llround(std::min(amount(rest.substr(0, rest.find(','))), 1e15) * 1000);
}

std::optional<double> parse_progress_line(std::string_view line)
{
    // Both are microseconds.
    if (!line.starts_with("out_time_us=") && !line.starts_with("out_time_ms="))
        return std::nullopt;
    auto digits = trim(line.substr(12));
    // Checked here because amount() would make 0 of "N/A", which would read as the very beginning.
    if (digits.empty() || digits.find_first_not_of("0123456789") != digits.npos)
        return std::nullopt;
    return amount(digits) / 1e6;
}

Result<ClipProbe> parse_clip_probe(std::string_view report)
{
    auto facts = read_json(utf8_lossy(report));
    if (facts.is_discarded())
        return said("That file could not be read.");
    const auto& format = member(facts, "format");
    ClipProbe probe;
    probe.duration = amount(text_of(member(format, "duration")));
    if (probe.duration <= 0)
        return said("That file has no length.");
    // Capped before the cast, because a double beyond 32 bits must not be converted.
    probe.bitrateKbps = static_cast<std::uint32_t>(
        std::min<double>(amount(text_of(member(format, "bit_rate"))) / 1000, UINT32_MAX));
    for (const auto& stream : member(facts, "streams")) {
        auto type = text_of(member(stream, "codec_type"));
        if (type == "audio") {
            probe.audio.push_back({.index = probe.audio.size(),
                                   .title = track_title(member(stream, "tags"), probe.audio.size()),
                                   .ends = end_of_track(stream)});
        } else if (type == "video" && !probe.hasVideo) {
            probe.width = count_of(member(stream, "width"));
            probe.height = count_of(member(stream, "height"));
            probe.fps = frame_rate(text_of(member(stream, "avg_frame_rate")));
            // With a size of 0 this stays false, so a later video stream is tried and overwrites
            // these values.
            probe.hasVideo = probe.width != 0 && probe.height != 0;
            // The stored size becomes the shown one: 1920 by 1080 with a rotation of -90 is 1080
            // by 1920.
            if (is_turned(stream))
                std::swap(probe.width, probe.height);
            probe.picture_format = text_of(member(stream, "codec_name"));
            probe.picture_ends = end_of_track(stream);
        }
    }
    return probe;
}

}
