// An ffmpeg that goes on until it is stopped: the recorder's, or that of a stream.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <thread>

#include "base/guarded.h"
#include "base/secret.h"
#include "platform/children.h"

namespace pexlo {

using Arguments = std::vector<std::string>;

Arguments joined(std::initializer_list<Arguments> parts);

struct EncoderStart {
    Arguments arguments;
    Path folder;               // to run in
    bool gives_output = false; // to "pipe:1"
    // For the input "pipe:0": how many chunks may wait for it.
    std::size_t feed_capacity = 0;
    // Once, on a thread of its own, when it has opened its inputs and begins; with what it has said so far.
    // One that is fed does not tell.
    std::function<void(std::string_view log)> on_ready;
};

// When this goes, ffmpeg is ended at once.
class EncoderProcess {
public:
    EncoderProcess(std::unique_ptr<Child> child, EncoderStart how);
    ~EncoderProcess();

    // Waits for the next bytes of its output; none when it has ended.
    Bytes read() { return child_->read(Child::Stream::Output); }
    // Never waits, so that a slow encoder holds nobody up: false when the chunk was dropped.
    bool feed(std::shared_ptr<const Bytes> chunk);
    std::uint64_t dropped() const { return dropped_; } // because too many were waiting

    // None while it runs; then its exit code and its last words.
    std::optional<std::string> failure();

    // From any thread. stop() gives it three seconds to finish its output.
    void stop();
    void end() { child_->end(); }

private:
    void read_log(std::function<void(std::string_view)> on_ready);
    void write_feed(std::stop_token stop);

    const std::unique_ptr<Child> child_;
    const std::size_t feed_capacity_;
    Guarded<std::string> log_;
    std::promise<void> log_ends_;
    const std::future<void> log_ended_ = log_ends_.get_future();

    std::mutex feed_mutex_;
    std::condition_variable_any fed_;
    std::deque<std::shared_ptr<const Bytes>> feed_;
    bool feed_ended_ = false;
    std::atomic<std::uint64_t> dropped_ = 0;

    // The log's reader is the last: it ends with the child only, and so could not be undone.
    std::jthread feeder_, log_reader_;
};

}
