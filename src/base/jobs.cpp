#include "base/jobs.h"

#include <chrono>
#include <system_error>
#include <thread>
#include <utility>

#include "base/log.h"
#include "base/thread_name.h"

namespace pexlo {

JobPool::~JobPool()
{
    std::unique_lock lock(mutex_);
    ending_ = true;
    job_came_.notify_all();
    thread_ended_.wait(lock, [this] { return threads_ == 0; });
    work_off_alone(lock);
}

void JobPool::run(std::function<void()> job)
{
    std::scoped_lock lock(mutex_);
    jobs_.push_back(std::move(job));
    add_threads();
    job_came_.notify_one();
}

void JobPool::await_idle()
{
    std::unique_lock lock(mutex_);
    work_off_alone(lock);
    job_ended_.wait(lock, [this] { return running_ == 0 && jobs_.empty(); });
}

// One for each job that no thread is free for, also for those that had to wait for want of threads.
void JobPool::add_threads()
{
    while (threads_ < running_ + jobs_.size()) {
        try {
            std::thread([this] { work(); }).detach();
        } catch (const std::system_error& failure) {
            if (!std::exchange(short_of_threads_, true))
                log_warning("Jobs have to wait: the system gives no further thread ({})", failure.what());
            return;
        }
        ++threads_;
        short_of_threads_ = false;
    }
}

void JobPool::work()
{
    constexpr auto idle_time = std::chrono::seconds(10);
    name_thread("pexlo-job");
    std::unique_lock lock(mutex_);
    while (job_came_.wait_for(lock, idle_time, [this] { return !jobs_.empty() || ending_; }) &&
           !jobs_.empty())
        run_first(lock);
    --threads_;
    // Notified under the lock: the pool may be gone right after it is released.
    thread_ended_.notify_all();
}

// Whoever waits for the jobs does them where not one thread could be had.
void JobPool::work_off_alone(std::unique_lock<std::mutex>& lock)
{
    while (threads_ == 0 && !jobs_.empty())
        run_first(lock);
}

void JobPool::run_first(std::unique_lock<std::mutex>& lock)
{
    auto job = std::move(jobs_.front());
    jobs_.pop_front();
    ++running_;
    add_threads();
    lock.unlock();
    job();
    job = nullptr; // what it holds is released before the job counts as ended
    lock.lock();
    --running_;
    job_ended_.notify_all();
}

}
