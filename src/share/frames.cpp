/*
 * Packs pictures and reports into bytes. `write` puts a picture into the next slot of a ring and
 * returns a short message naming it; `read` then gives out the slot's bytes by path. The slots are
 * shared under a lock, but `spare_` and `sequence_` are not, so only one thread may write at a
 * time.
 */
#include "share/frames.h"

#include <fmt/format.h>

namespace pexlo {

namespace {

constexpr std::size_t header_bytes = 64, page_bytes = 4096;
constexpr std::uint32_t nv12_format = 0;

// Lowest byte first on every machine: 258 becomes 2, 1, 0, 0.
std::string little_endian(std::initializer_list<std::uint32_t> numbers)
{
    std::string bytes;
    for (auto number : numbers)
        for (int shift = 0; shift < 32; shift += 8)
            bytes += static_cast<char>(number >> shift);
    return bytes;
}

}

std::string report_message(const CaptureReport& report)
{
    constexpr std::uint32_t encoded = 0; // no graphics card encodes for us
    return "PSF2" + little_endian({report.pictures, report.late_millis, report.work_millis, report.late_beats,
                                   encoded, report.size.width, report.size.height});
}

std::string FrameSlots::description(PixelSize size) const
{
    // Rounded up to whole pages: 1920x1080 needs 8294464 bytes, which gives 2026 pages or 8298496
    // bytes.
    auto slot_bytes = (header_bytes + size.pixels() * 4 + page_bytes - 1) / page_bytes * page_bytes;
    return fmt::format(R"({{"kind":"pexlo-share","slotBytes":{},"header":{},"address":"ipc://localhost{}"}})",
                       slot_bytes, header_bytes, path_);
}

std::string FrameSlots::write(PixelView picture, std::int64_t unix_micros)
{
    auto [width, height] = picture.size;
    auto sequence = ++sequence_;
    // NV12 takes one and a half bytes a pixel, which needs even sides.
    spare_.resize(header_bytes + picture.size.pixels() * 3 / 2);
    // The time has 64 bits and goes in as two halves, the lower first.
    auto header = little_endian({sequence, sequence, width, height, nv12_format, width, width, width * height,
                                 static_cast<std::uint32_t>(unix_micros),
                                 static_cast<std::uint32_t>(unix_micros >> 32)});
    header.copy(spare_.data(), header.size());
    to_nv12(picture, reinterpret_cast<std::uint8_t*>(spare_.data()) + header_bytes);

    // Locked only for the swap, so readers do not wait for the conversion or see half a picture.
    // The slot's old buffer is the next spare.
    auto slots = slots_.lock();
    auto slot = static_cast<std::uint32_t>(sequence % slots->size());
    (*slots)[slot].swap(spare_);
    return "PSF1" + little_endian({slot, sequence});
}

std::optional<std::string> FrameSlots::read(std::string_view path)
{
    if (!path.starts_with(path_) || path.size() != path_.size() + 1)
        return std::nullopt;
    auto slots = slots_.lock();
    // One digit names the slot. A character below '0' turns into a huge number and fails the check
    // of the range.
    auto slot = static_cast<std::size_t>(path.back() - '0');
    if (slot >= slots->size() || (*slots)[slot].empty())
        return std::nullopt;
    return (*slots)[slot];
}

}
