#include "base/jobs.h"

#include <chrono>
#include <thread>

namespace pexlo {

JobPool::~JobPool()
{
    std::unique_lock lock(mutex_);
    ending_ = true;
    job_came_.notify_all();
    thread_ended_.wait(lock, [this] { return threads_ == 0; });
}

void JobPool::run(std::function<void()> job)
{
    std::scoped_lock lock(mutex_);
    jobs_.push_back(std::move(job));
    if (static_cast<std::size_t>(idle_) >= jobs_.size()) {
        job_came_.notify_one();
        return;
    }
    ++threads_;
    std::thread([this] { work(); }).detach();
}

void JobPool::await_idle()
{
    std::unique_lock lock(mutex_);
    job_ended_.wait(lock, [this] { return running_ == 0 && jobs_.empty(); });
}

void JobPool::work()
{
    constexpr auto idle_time = std::chrono::seconds(10);
    std::unique_lock lock(mutex_);
    for (;;) {
        if (jobs_.empty()) {
            ++idle_;
            bool woken = job_came_.wait_for(lock, idle_time, [this] { return !jobs_.empty() || ending_; });
            --idle_;
            if (!woken || jobs_.empty())
                break;
        }
        auto job = std::move(jobs_.front());
        jobs_.pop_front();
        ++running_;
        lock.unlock();
        job();
        job = nullptr; // what it holds is released before the job counts as ended
        lock.lock();
        --running_;
        job_ended_.notify_all();
    }
    --threads_;
    // Notified under the lock: the pool may be gone right after it is released.
    thread_ended_.notify_all();
}

}
