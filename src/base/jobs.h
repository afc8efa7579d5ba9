// Blocking work beside the window thread.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

namespace pexlo {

// Takes any number of jobs at once: each runs on an idle thread or a new one, and threads that find nothing
// to do for a while end. A job may therefore wait for the service, a dialog or a child process.
class JobPool {
public:
    JobPool() = default;
    JobPool(const JobPool&) = delete;
    // Waits for the running jobs. Stop their clock first.
    ~JobPool();

    void run(std::function<void()> job);

    // Returns when nothing runs and nothing waits to run.
    void await_idle();

private:
    void work();

    std::mutex mutex_;
    std::condition_variable job_came_, thread_ended_, job_ended_;
    std::deque<std::function<void()>> jobs_;
    int threads_ = 0, idle_ = 0, running_ = 0;
    bool ending_ = false;
};

}
