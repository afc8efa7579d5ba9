// Windows as the X server and the window manager tell of them. Where there is no X server, there are none.
#include "platform/desktop.h"

#include <algorithm>
#include <memory>

#include "base/guarded.h"
#include "platform/linux/services.h"
#include "platform/linux/x_server.h"

namespace pexlo {

namespace {

class LinuxDesktop final : public Desktop {
public:
    std::optional<ProcessId> foreground_process() override
    {
        return ask([](const XServer& server) -> std::optional<ProcessId> {
            auto window = server.active_window();
            return window ? server.process_of(*window) : std::nullopt;
        });
    }

    std::uint32_t idle_seconds() override
    {
        return ask([](const XServer& server) { return server.idle_millis() / 1000; });
    }

    std::size_t windows_of(std::span<const ProcessId> processes, bool close) override
    {
        return ask([&](const XServer& server) {
            std::size_t count = 0;
            for (auto window : server.windows()) {
                auto process = server.process_of(window);
                if (!process || std::ranges::find(processes, *process) == processes.end())
                    continue;
                ++count;
                if (close)
                    server.close(window);
            }
            return count;
        });
    }

    bool full_screen() override
    {
        return ask([](const XServer& server) {
            auto window = server.active_window();
            if (!window)
                return false;
            auto states = server.property(*window, "_NET_WM_STATE");
            return std::ranges::find(states, server.atom("_NET_WM_STATE_FULLSCREEN")) != states.end();
        });
    }

private:
    // What the question gives; nothing, 0 or false without a server. One that went away is looked for again.
    template <class Question>
    std::invoke_result_t<Question, const XServer&> ask(Question&& question)
    {
        auto server = server_.lock();
        if (!*server || !(*server)->works())
            *server = std::make_unique<XServer>();
        return (*server)->works() ? question(**server) : std::invoke_result_t<Question, const XServer&>{};
    }

    Guarded<std::unique_ptr<XServer>> server_;
};

}

std::shared_ptr<Desktop> linux_desktop()
{
    return std::make_shared<LinuxDesktop>();
}

}
