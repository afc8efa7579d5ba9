/*
 * Looks after one running ffmpeg with up to two threads: one collects its log and tells when it
 * has begun, the other, only where there is a feed, writes queued chunks to its input. The queue
 * is shared with the callers of feed() under a mutex. A stop lets ffmpeg finish by way of its
 * input; destruction ends it and then joins the threads.
 */
#include "clips/encoder/encoder_process.h"

#include <fmt/format.h>

#include "base/thread_name.h"
#include "clips/encoder/reports.h"

namespace pexlo {

Arguments joined(std::initializer_list<Arguments> parts)
{
    Arguments all;
    for (const auto& part : parts)
        all.insert(all.end(), part.begin(), part.end());
    return all;
}

EncoderProcess::EncoderProcess(std::unique_ptr<Child> child, EncoderStart how)
    : child_(std::move(child))
    , feed_capacity_(how.feed_capacity)
    , feeder_(feed_capacity_ > 0 ? std::jthread([this](std::stop_token stop) { write_feed(stop); })
                                 : std::jthread())
    , log_reader_([this, on_ready = std::move(how.on_ready)] { read_log(on_ready); })
{}

EncoderProcess::~EncoderProcess()
{
    // The child must end first: the members' destructors then join the threads, and the log's
    // reader returns only when the errors have run dry.
    end();
}

bool EncoderProcess::feed(std::shared_ptr<const Bytes> chunk)
{
    std::scoped_lock lock(feed_mutex_);
    if (feed_ended_ || feed_capacity_ == 0)
        return false;
    if (feed_.size() == feed_capacity_) {
        ++dropped_;
        return false;
    }
    feed_.push_back(std::move(chunk));
    fed_.notify_one();
    return true;
}

std::optional<std::string> EncoderProcess::failure()
{
    auto code = child_->wait({});
    if (!code)
        return std::nullopt;
    log_ended_.wait_for(Seconds(3)); // its last words may still be on their way
    auto complaint = ffmpeg_complaint(log_.copy(), 3);
    // One that was ended from outside had no time to say anything about it.
    if (*code > 128 && *code < 255)
        complaint = ffmpeg_complaint("", 0);
    return complaint == disk_is_full ? complaint : fmt::format("exit code: {} {}", *code, complaint);
}

void EncoderProcess::stop()
{
    if (feed_capacity_ > 0) {
        feeder_.request_stop();
    } else {
        child_->write("q\n");
        child_->close_input();
    }
    if (!child_->wait(Seconds(3)))
        end();
}

void EncoderProcess::read_log(std::function<void(std::string_view)> on_ready)
{
    name_thread("pexlo-ffmpeglog");
    for (std::string bytes; !(bytes = child_->read(Child::Stream::Errors)).empty();) {
        append_to_log(*log_.lock(), bytes);
        // The log so far is searched, not just the new bytes, because the words may arrive split
        // over two reads. It is a copy, so on_ready runs without the lock, and the exchange makes
        // it run once.
        if (auto log = on_ready ? log_.copy() : ""; log.contains("Press [q] to stop"))
            std::exchange(on_ready, nullptr)(log);
    }
    log_ends_.set_value();
}

void EncoderProcess::write_feed(std::stop_token stop)
{
    name_thread("pexlo-link-feed");
    std::unique_lock lock(feed_mutex_);
    // After a stop request the wait still gives true while chunks are queued, so those are written
    // before the input is closed. Writing goes without the lock, so that feed() need not wait for
    // ffmpeg.
    for (bool taken = true; taken && fed_.wait(lock, stop, [&] { return !feed_.empty(); });) {
        auto chunk = std::move(feed_.front());
        feed_.pop_front();
        lock.unlock();
        taken = child_->write(*chunk);
        lock.lock();
    }
    feed_ended_ = true;
    child_->close_input();
}

}
