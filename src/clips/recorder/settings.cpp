/*
 * Brings the recorder's settings into their bounds and derives from them the picture size and bit
 * rate of a recording. Out-of-range numbers are moved to a permitted value without an error; only
 * keys can make checked_settings() fail.
 */
#include "clips/recorder/settings.h"

#include <algorithm>

#include "base/text.h"
#include "platform/key_combo.h"

namespace pexlo {

RecorderSettings within_bounds(RecorderSettings settings)
{
    auto tidy = [](std::string& text, std::size_t most) {
        text = std::string(first_chars(trim(text), most));
    };
    settings.seconds = std::clamp(settings.seconds, 10u, 600u);
    settings.fps = settings.fps < 45 ? 30 : 60;
    // 0 stays as it is and means the monitor's own height. Others go down to the next step, 1200
    // to 1080, but never below 720.
    if (auto& height = settings.height; height != 0)
        height = height < 1080 ? 720 : height < 1440 ? 1080 : 1440;
    settings.monitor = std::min(settings.monitor, 15u);
    tidy(settings.clipKey, 40);
    tidy(settings.shotKey, 40);
    tidy(settings.folder, 400);
    return settings;
}

Result<RecorderSettings> checked_settings(RecorderSettings settings)
{
    settings = within_bounds(std::move(settings));
    for (auto* key : {&settings.clipKey, &settings.shotKey})
        if (!key->empty())
            *key = combo_text(TRY(parse_key_combo(*key, Modifiers::Required)));
    // Compared after both were rewritten by combo_text(), so two spellings of one combination
    // count as the same.
    if (!settings.clipKey.empty() && settings.clipKey == settings.shotKey)
        return said("The clip key and the screenshot key must be different.");
    return settings;
}

bool records_alike(const RecorderSettings& a, const RecorderSettings& b)
{
    auto shape = [](const RecorderSettings& of) {
        return std::tie(of.enabled, of.when, of.fps, of.height, of.quality, of.gameAudio, of.discordAudio,
                        of.mic, of.encoder);
    };
    return shape(a) == shape(b);
}

PixelSize recorded_size(PixelSize monitor, const RecorderSettings& settings)
{
    // Only ever shrinks: 2560x1440 at height 1080 becomes 1920x1080. The last bit is cleared below
    // because the usual video formats need even sides.
    if (settings.height != 0 && monitor.height > settings.height)
        monitor = {settings.height * monitor.width / monitor.height, settings.height};
    return {monitor.width & ~1u, monitor.height & ~1u};
}

std::uint32_t recorded_kbps(PixelSize size, const RecorderSettings& settings)
{
    constexpr std::uint64_t at_1080p60[] = {8'000, 16'000, 28'000};
    // In proportion to pixels and frames: 16,000 at 2560x1440 and 60 fps gives 28,444. 8,000 at
    // 1280x720 and 30 fps gives 1,777, which is raised to 2,500. Multiplied first, in 64 bits, to
    // lose nothing to the division.
    auto kbps =
        at_1080p60[std::to_underlying(settings.quality)] * size.pixels() * settings.fps / (1920 * 1080 * 60);
    return static_cast<std::uint32_t>(std::clamp<std::uint64_t>(kbps, 2'500, 80'000));
}

}
