/*
 * Starts programs as child processes and gives the caller their streams, exit code and end.
 * LinuxChildren::start builds the arguments and pipes, then hands a Birth to one lasting thread,
 * which calls vfork; become prepares the new process and calls execv. A byte on the report pipe
 * means that this failed, the end of that pipe that the program took over. LinuxChild owns Pexlo's
 * ends of the streams and the process: letting go of it kills the process group and reaps the
 * child.
 */
#include "platform/children.h"

#include <array>
#include <cerrno>
#include <csignal>
#include <deque>
#include <future>
#include <system_error>
#include <thread>

#include <fcntl.h>
#include <linux/close_range.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/guarded.h"
#include "base/text.h"
#include "base/thread_name.h"
#include "platform/linux/descriptor.h"
#include "platform/linux/services.h"
#include "platform/video_tools.h"

namespace pexlo {

namespace {

constexpr int below_normal = 5;

struct Pipe {
    Descriptor reading{-1}, writing{-1};
};

Result<Pipe> make_pipe()
{
    int ends[2];
    // Close-on-exec keeps these ends out of other programs. A stray copy of a writing end would
    // keep its reader from ever seeing the end.
    if (pipe2(ends, O_CLOEXEC) != 0)
        return word("failed");
    return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

// Writing to a pipe whose reader has ended would end Pexlo with a signal; a socket can be told not to.
Result<Pipe> make_input_pipe()
{
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return word("failed");
    return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

// This borrows what it points to. That holds because start is blocked in on_parent_thread until
// the child has taken over or ended.
struct Birth {
    char* const* arguments;
    const char* folder;
    std::array<int, 3> streams;
    int report; // gets a byte when the program did not take over
    pid_t parent;
};

// In the new process, which borrows Pexlo's memory until the program takes over: nothing but system calls.
[[noreturn]] void become(const Birth& birth)
{
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    // A group with the child's own number lets end() reach, through kill(-id_), what the program
    // itself has started in that group.
    setpgid(0, 0);
    setpriority(PRIO_PROCESS, 0, below_normal);
    // Signals that are ignored would stay so after execv. This comes before the mask is lifted, or
    // a pending signal could run one of Pexlo's handlers in the shared memory.
    for (int number = 1; number < NSIG; ++number)
        signal(number, SIG_DFL);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    for (int stream = 0; stream <= 2; ++stream)
        dup2(birth.streams[stream], stream);
    // Marked for closing at execv, not closed now: the report pipe must still carry a byte if
    // execv fails, and must close by itself if it succeeds.
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    // If Pexlo ended before the prctl above, no death signal will come. The parent's number has
    // changed by then, and the program is not started.
    if (getppid() == birth.parent && (!*birth.folder || chdir(birth.folder) == 0))
        execv(birth.arguments[0], birth.arguments);
    [[maybe_unused]] auto written = write(birth.report, "!", 1);
    // Unlike exit, this runs no exit handlers and flushes no buffers, which here would be Pexlo's
    // own.
    _exit(127);
}

[[gnu::noinline]] pid_t give_birth(const Birth& birth)
{
    // A copy of all of Pexlo's memory would take longer than many a child's whole work.
    auto child = vfork();
    // The child uses this very stack frame while the calling thread stands still, so it must never
    // return from here; become does not.
    if (child == 0)
        become(birth);
    return child;
}

class LinuxChild final : public Child {
public:
    LinuxChild(pid_t id, Descriptor input, Descriptor output, Descriptor errors)
        : id_(id)
        , watch_(static_cast<int>(syscall(SYS_pidfd_open, id, 0)))
        , input_(std::move(input))
        , output_(std::move(output))
        , errors_(std::move(errors))
    {}
    ~LinuxChild() override
    {
        // Killing comes first, so that the wait is short. Waiting reaps the child, which would
        // otherwise stay behind as a zombie.
        end();
        while (!wait(Hours(1))) {
        }
    }

    ProcessId id() const override { return static_cast<ProcessId>(id_); }

    // Blocks until there are bytes, at most 65536 at a time. An empty string means the end of the
    // stream or a failed read.
    std::string read(Stream stream) override
    {
        std::array<char, 65536> bytes;
        ssize_t size;
        do
            size = ::read(stream == Stream::Output ? output_ : errors_, bytes.data(), bytes.size());
        while (size < 0 && errno == EINTR);
        return {bytes.data(), static_cast<std::size_t>(std::max<ssize_t>(size, 0))};
    }

    bool write(std::string_view bytes) override
    {
        while (!bytes.empty()) {
            auto sent = send(input_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (sent < 0 && errno != EINTR)
                return false;
            // An interrupted send gives -1, which removes nothing and so tries again. If 10 of 25
            // bytes went out, the other 15 follow in the next round.
            bytes.remove_prefix(static_cast<std::size_t>(std::max<ssize_t>(sent, 0)));
        }
        return true;
    }

    void close_input() override { shutdown(input_, SHUT_WR); }

    std::optional<int> wait(Milliseconds time) override
    {
        auto deadline = std::chrono::steady_clock::now() + time;
        for (;;) {
            // Asked before the time is looked at, so a wait of zero still finds a child that has
            // ended.
            auto code = collect();
            // Rounded up, since 0.4 ms cut down to 0 would make poll return at once and the loop
            // spin.
            auto left = std::chrono::ceil<Milliseconds>(deadline - std::chrono::steady_clock::now());
            if (code || left.count() <= 0)
                return code;
            // Without a watch (an old kernel) this only sleeps.
            pollfd watched{watch_, POLLIN, 0};
            poll(&watched, 1,
                 static_cast<int>(std::min(left, Milliseconds(watch_ >= 0 ? 60'000 : 5)).count()));
        }
    }

    // The lock spans both the check and the kill. As collect reaps under the same lock, the number
    // cannot become free in between.
    void end() override
    {
        // Once it is collected, its number may be another program's.
        if (auto code = code_.lock(); !*code)
            kill(-id_, SIGKILL);
    }

private:
    std::optional<int> collect()
    {
        auto code = code_.lock();
        int status = 0;
        // waitpid tells of an end just once, so the code is kept. Exit code 3 stays 3, an end by
        // SIGKILL (9) becomes 137, and a failed waitpid counts as 255.
        if (auto found = *code ? 0 : waitpid(id_, &status, WNOHANG); found != 0)
            *code = found < 0 ? 255 : WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
        return *code;
    }

    pid_t id_;
    // watch_ is a pidfd, which poll reports as readable once the child has ended.
    Descriptor watch_, input_, output_, errors_;
    Guarded<std::optional<int>> code_;
};

class LinuxChildren final : public Children {
public:
    ~LinuxChildren() override
    {
        {
            // Set under the lock, or be_parent could miss it between looking at ending_ and
            // falling asleep, and the join would not return.
            std::scoped_lock lock(mutex_);
            ending_ = true;
        }
        asked_.notify_one();
        if (parent_.joinable())
            parent_.join();
    }

    Result<std::unique_ptr<Child>> start(const ChildCommand& command) override
    {
        auto line = command.arguments;
        line.insert(line.begin(), command.program.string());
        std::vector<char*> pointers;
        // The pointers lead into the strings of line, which must not change from here until the
        // child has taken over.
        for (auto& text : line)
            pointers.push_back(text.data());
        pointers.push_back(nullptr);

        Descriptor nothing(open("/dev/null", O_RDWR | O_CLOEXEC));
        auto input = command.takes_input ? TRY(make_input_pipe()) : Pipe{};
        auto output = command.gives_output ? TRY(make_pipe()) : Pipe{};
        auto errors = TRY(make_pipe()), report = TRY(make_pipe());
        auto id = on_parent_thread({pointers.data(),
                                    command.folder.c_str(),
                                    {command.takes_input ? input.reading : nothing,
                                     command.gives_output ? output.writing : nothing, errors.writing},
                                    report.writing,
                                    getpid()});
        if (id < 0)
            return word("failed");
        // Made before the report is read, so that on failure its destructor reaps the process that
        // did not become the program.
        auto child = std::make_unique<LinuxChild>(id, std::move(input.writing), std::move(output.reading),
                                                  std::move(errors.reading));
        // While Pexlo holds a writing end itself, the read below would never see the end of the
        // pipe. The assignment swaps, and the temporary closes it.
        report.writing = Descriptor();
        char failed;
        ssize_t size;
        while ((size = read(report.reading, &failed, 1)) < 0 && errno == EINTR) {
        }
        if (size > 0)
            return word("failed");
        return child;
    }

    std::optional<Path> find(std::string_view name) const override
    {
        const char* folders = std::getenv("PATH");
        for (auto folder : split(folders ? folders : "", ':')) {
            auto program = Path(folder) / name;
            std::error_code error;
            // Relative and empty entries of PATH are passed over. Folders can pass the X_OK test
            // too, hence the second one.
            if (folder.starts_with('/') && access(program.c_str(), X_OK) == 0 &&
                std::filesystem::is_regular_file(program, error))
                return program;
        }
        return std::nullopt;
    }

    const VideoTools& video_tools() const override { return *video_tools_; }

private:
    // The system ends a child when the thread that started it ends, not the process. So one thread starts
    // them all, and stays. -1 when there is no child.
    pid_t on_parent_thread(const Birth& birth)
    {
        std::packaged_task<pid_t()> task([&] { return give_birth(birth); });
        auto id = task.get_future();
        try {
            std::scoped_lock lock(mutex_);
            // Where no thread can be had, parent_ stays unjoinable and nothing is queued, so the
            // next start tries afresh.
            if (!parent_.joinable())
                parent_ = std::thread([this] { be_parent(); });
            births_.push_back(std::move(task));
        } catch (const std::system_error&) { // no thread was to be had
            return -1;
        }
        asked_.notify_one();
        return id.get();
    }

    void be_parent()
    {
        name_thread("pexlo-children");
        // A signal handler must not run in a child that still shares Pexlo's memory.
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, nullptr);
        for (;;) {
            std::unique_lock lock(mutex_);
            asked_.wait(lock, [&] { return ending_ || !births_.empty(); });
            if (ending_)
                return;
            auto task = std::move(births_.front());
            births_.pop_front();
            lock.unlock();
            task();
        }
    }

    std::shared_ptr<VideoTools> video_tools_ = linux_video_tools();
    std::mutex mutex_;
    std::condition_variable asked_;
    std::deque<std::packaged_task<pid_t()>> births_;
    bool ending_ = false;
    std::thread parent_;
};

}

std::shared_ptr<Children> linux_children()
{
    return std::make_shared<LinuxChildren>();
}

}
