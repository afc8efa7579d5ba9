// A message bus for one test, as in a desktop session.
#pragma once

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>

#include "platform/linux/session_bus.h"

namespace pexlo {

// Sets a variable of the environment, or takes it away, until the test ends.
class Variable {
public:
    explicit Variable(const char* name, const char* value = nullptr) : name_(name)
    {
        if (const char* before = std::getenv(name))
            before_ = before;
        set(value);
    }
    ~Variable() { set(before_ ? before_->c_str() : nullptr); }
    void set(const char* value) { value ? setenv(name_, value, 1) : unsetenv(name_); }

private:
    const char* name_;
    std::optional<std::string> before_;
};

// What a command of the shell prints.
inline std::string output(const char* command)
{
    std::string text;
    auto* pipe = popen(command, "r");
    for (int c; (c = std::getc(pipe)) != EOF;)
        text += static_cast<char>(c);
    pclose(pipe);
    return text;
}

class SessionBus {
public:
    SessionBus()
    {
        auto address = output("exec dbus-daemon --session --fork --print-address=1 --print-pid=1");
        auto end = address.find('\n');
        process_ = std::atoi(address.c_str() + end + 1);
        address_.set(address.substr(0, end).c_str());
    }
    ~SessionBus() { kill(process_, SIGTERM); }

    // A program that goes by this name as soon as no other one does.
    Bus program_called(const char* name)
    {
        auto program = connect_to_session_bus();
        g_autoptr(GVariant) answer = g_dbus_connection_call_sync(
            program.get(), "org.freedesktop.DBus", "/", "org.freedesktop.DBus", "RequestName",
            g_variant_new("(su)", name, 0), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr);
        return program;
    }
    // Empty while no program has this name.
    std::string owner_of(const char* name)
    {
        auto bus = connect_to_session_bus();
        g_autoptr(GVariant) answer = g_dbus_connection_call_sync(
            bus.get(), "org.freedesktop.DBus", "/", "org.freedesktop.DBus", "GetNameOwner",
            g_variant_new("(s)", name), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr);
        const char* owner = "";
        if (answer)
            g_variant_get(answer, "(&s)", &owner);
        return owner;
    }

private:
    Variable address_{"DBUS_SESSION_BUS_ADDRESS"};
    pid_t process_ = 0;
};

}
