// Blocking work beside the window thread.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

namespace pexlo {

// Takes any number of jobs at once: each runs on an idle thread or a new one, and threads that find nothing
// to do for a while end. A job may therefore wait for the service, a dialog or a child process. While the
// system has no more threads to give, jobs wait for one of those that are there.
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
    void add_threads();
    void work();
    void work_off_alone(std::unique_lock<std::mutex>& lock);
    void run_first(std::unique_lock<std::mutex>& lock);

    std::mutex mutex_;
    std::condition_variable job_came_, thread_ended_, job_ended_;
    std::deque<std::function<void()>> jobs_;
    std::size_t threads_ = 0, running_ = 0; // threads, and jobs that run
    bool short_of_threads_ = false, ending_ = false;
};

}
