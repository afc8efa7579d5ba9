/*
 * Lists monitors and windows as pairs: the target that a capture needs and the source that a page
 * is shown. list_targets() makes the pairs, list_with_programs() adds names of programs and
 * browsers, and collect_share_sources() adds pictures. Only the sources go out to the page;
 * find_share_target() leads from an id back to its target.
 */
#include "share/sources.h"

#include <algorithm>

#include <fmt/format.h>

#include "core/side_by_side.h"
#include "share/browser_acceleration.h"

namespace pexlo {

namespace {

constexpr std::uint32_t icon_size = 64;

struct Listed {
    ShareTarget target;
    ShareSource source;
};

std::vector<Listed> list_targets(Core& core)
{
    std::vector<Listed> all;
    auto add = [&](ShareTarget target, ShareSource source) {
        source.width = static_cast<std::int32_t>(target.area.size.width);
        source.height = static_cast<std::int32_t>(target.area.size.height);
        all.push_back({target, std::move(source)});
    };
    // The titles count what is listed so far, so the monitors must come before the windows: the
    // first is "Screen 1", the second "Screen 2".
    for (const auto& monitor : core.system.screens->monitors())
        add({.source = {CaptureSource::Kind::Monitor, monitor.handle}, .area = monitor.area},
            {.id = fmt::format("m:{}", monitor.handle),
             .kind = "screen",
             .title = fmt::format("Screen {}", all.size() + 1),
             .primary = monitor.primary});
    for (const auto& window : core.system.screens->windows())
        add({{CaptureSource::Kind::Window, window.handle}, window.area, window.process},
            {.id = fmt::format("w:{}", window.handle), .kind = "window", .title = window.title});
    return all;
}

std::vector<Listed> list_with_programs(Core& core)
{
    auto all = list_targets(core);
    auto processes = core.system.processes->list();
    for (auto& [target, source] : all) {
        // A monitor has no process, and an empty optional equals no pid, so monitors are passed
        // over here. So is a window whose process has ended since.
        auto process = std::ranges::find(processes, target.process, &ProcessEntry::pid);
        if (process == processes.end())
            continue;
        source.app = process->name;
        if (const auto* browser = find_browser_by_program(core, source.app))
            source.browser = browser->id;
    }
    return all;
}

std::optional<std::string> icon_of(Core& core, CaptureSource source)
{
    if (source.kind != CaptureSource::Kind::Window)
        return std::nullopt;
    auto icon = core.system.screens->window_icon(source.handle, icon_size);
    if (!icon)
        return std::nullopt;
    auto png = encode_png(*icon);
    return png ? std::optional(to_data_url("image/png", *png)) : std::nullopt;
}

std::vector<ShareSource> sources_of(std::vector<Listed> all)
{
    std::vector<ShareSource> sources;
    for (auto& listed : all)
        sources.push_back(std::move(listed.source));
    return sources;
}

}

std::vector<ShareSource> enumerate_share_targets(Core& core)
{
    return sources_of(list_with_programs(core));
}

std::vector<ShareSource> collect_share_sources(Core& core, ThumbnailOptions options)
{
    auto all = list_with_programs(core);
    // Each call touches only the element of its own index and the vector does not grow meanwhile,
    // so no lock is needed.
    side_by_side(core, all.size(), [&](std::size_t i) {
        auto& [target, source] = all[i];
        source.thumb = share_thumbnail(core, target.source, options);
        if (options.with_icons)
            source.icon = icon_of(core, target.source);
    });
    return sources_of(std::move(all));
}

// Two things can leave it empty: no picture of the source, or a picture that cannot be encoded.
std::optional<std::string> share_thumbnail(Core& core, CaptureSource source, ThumbnailOptions options)
{
    auto picture = core.system.screens->picture(source, options.limits);
    if (!picture)
        return std::nullopt;
    auto jpeg = encode_jpeg(*picture, options.quality);
    return jpeg ? std::optional(to_data_url("image/jpeg", *jpeg)) : std::nullopt;
}

// Lists everything anew, so an id such as "w:5" is good only while that handle is still there. It
// does without programs and pictures, which a start does not need.
Result<ShareTarget> find_share_target(Core& core, std::string_view id)
{
    for (const auto& [target, source] : list_targets(core))
        if (source.id == id)
            return target;
    return said("That window is gone. Choose another one.");
}

}
