/*
 * Takes pictures from a source on a thread of its own, brings them to the shared size and hands
 * them to the listener, with a report about once a second. Beats are counted from the start, so
 * delays do not add up. The thread ends when the source is gone or when the destructor rings the
 * bell.
 */
#include "share/capture_thread.h"

#include <algorithm>
#include <limits>

#include "base/thread_name.h"

namespace pexlo {

CaptureOptions options_of_quality(std::string_view name)
{
    constexpr std::pair<std::string_view, CaptureOptions> qualities[] = {
        {"smooth", {720, 30}}, {"hd30", {720, 30}},   {"hd60", {720, 60}},   {"sharp", {1080, 15}},
        {"fhd60", {1080, 60}}, {"qhd30", {1440, 30}}, {"qhd60", {1440, 60}},
    };
    for (auto [known, options] : qualities)
        if (name == known)
            return options;
    // An unknown name gets the defaults: 1080 lines, 30 pictures a second.
    return {};
}

PixelSize shared_size(PixelSize source, CaptureOptions options)
{
    // Only the height is limited: 2560x1440 becomes 1920x1080 at 1080 lines.
    auto size = fit_within(source, {std::numeric_limits<std::uint32_t>::max(), options.lines});
    // Clearing the lowest bit makes 767 into 766; a side of 1 would become 0, hence the minimum.
    return {std::max(size.width & ~1u, 2u), std::max(size.height & ~1u, 2u)};
}

CaptureThread::CaptureThread(Clock& clock, std::unique_ptr<Capture> capture, CaptureOptions options,
                             CaptureListener listener)
    : clock_(clock)
    , options_(options)
    , listener_(std::move(listener))
    , thread_([this, capture = std::move(capture)] { run(*capture); })
{}

CaptureThread::~CaptureThread()
{
    // Must come before the join in the destructor of `thread_`, which would otherwise wait for a
    // loop that goes on.
    clock_.ring(stop_);
}

void CaptureThread::run(Capture& capture)
{
    name_thread("pexlo-pictures");
    auto count = [](auto number) { return static_cast<std::uint32_t>(number); };
    const auto began = clock_.uptime();
    // At a rate of 30, beats 1, 2 and 3 are due after 33, 66 and 100 ms. The rate must not be 0.
    auto time_of = [&](std::int64_t beat) { return began + Milliseconds(beat * 1000 / options_.rate); };
    auto report_due = began + Seconds(1);
    CaptureReport report;
    bool following = false;

    for (std::int64_t beat = 0;;) {
        auto woke = clock_.uptime();
        if (following != following_)
            capture.follow_clicks(following = !following);
        auto picture = capture.next();
        // An empty result ends the thread; an empty picture inside it only means that nothing is
        // handed over at this beat.
        if (!picture)
            return listener_.source_gone();
        if (*picture) {
            auto taken = clock_.unix_millis() * 1000;
            auto shared = in_shared_size(**picture);
            listener_.picture(shared, taken);
            report.size = shared.size;
            ++report.pictures;
            report.work_millis += count((clock_.uptime() - woke).count());
        }
        report.late_millis =
            std::max(report.late_millis, count(std::max(woke - time_of(beat), Milliseconds(0)).count()));

        // A beat that is a little late is made up for; older ones are left out.
        auto now = clock_.uptime();
        // At a rate of 30, if beat 10 ends at 480 ms, 480 * 30 / 1000 gives 14: beats 11 to 13 are
        // left out, and 14, due at 466, follows late.
        auto next = std::max(beat + 1, (now - began).count() * options_.rate / 1000);
        report.late_beats += count(next - beat - 1);
        beat = next;

        if (now >= report_due) {
            // After a long delay the next report still keeps half a second's distance: due at 1000
            // and sent at 3200, the next is due at 3700.
            report_due = std::max(report_due, now - Milliseconds(500)) + Seconds(1);
            // Until here a sum, now the mean; a second without pictures must not divide by 0.
            report.work_millis /= std::max(report.pictures, 1u);
            if (listener_.report)
                listener_.report(report);
            // The size stays, as a source that does not change brings no picture to take it from.
            report = {.size = report.size};
        }
        if (clock_.wait(time_of(beat) - now, stop_) != Clock::Woke::Time)
            return;
    }
}

// The view points into the source's picture or into `scaled_`, which the next scaling overwrites,
// so it is good only during the listener's call.
PixelView CaptureThread::in_shared_size(PixelView picture)
{
    auto size = shared_size(picture.size, options_);
    // An odd row or column is cut off: scaling would blur all the others.
    if (size == PixelSize{picture.size.width & ~1u, picture.size.height & ~1u})
        return {picture.bytes, size, picture.stride};
    if (scaled_.size != size)
        scaled_ = Pixels(size);
    scale(picture, scaled_);
    return scaled_;
}

Result<std::unique_ptr<CaptureThread>>
spawn_share_follow_thread(Core& core, CaptureSource source, CaptureOptions options, CaptureListener listener)
{
    // Opened on the caller's thread, so a failure is returned and no thread starts.
    auto capture = TRY(core.system.screens->capture(source));
    return std::make_unique<CaptureThread>(*core.clock, std::move(capture), options, std::move(listener));
}

}
