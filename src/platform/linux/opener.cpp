#include "platform/opener.h"

#include <gio/gio.h>

#include "base/text.h"
#include "platform/linux/launch.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

template <class T>
using GObjectPointer = std::unique_ptr<T, decltype([](T* object) { g_object_unref(object); })>;

// The desktop's file manager, when it speaks the common tongue of file managers.
bool select_in_file_manager(const Path& file)
{
    GObjectPointer<GDBusConnection> session(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!session)
        return false;
    std::unique_ptr<char, decltype([](char* text) { g_free(text); })> address(
        g_filename_to_uri(file.c_str(), nullptr, nullptr));
    const char* files[] = {address.get(), nullptr};
    constexpr int patience = 3000; // milliseconds
    auto* answer = g_dbus_connection_call_sync(
        session.get(), "org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
        "org.freedesktop.FileManager1", "ShowItems", g_variant_new("(^ass)", files, ""), nullptr,
        G_DBUS_CALL_FLAGS_NONE, patience, nullptr, nullptr);
    if (answer)
        g_variant_unref(answer);
    return answer;
}

// xdg-open says nothing useful of an address that no program has claimed: it tries the browser with it. That
// is right for the web only.
bool is_claimed(std::string_view url)
{
    auto scheme = ascii_lower(url.substr(0, url.find(':')));
    return scheme == "https" || scheme == "http" || scheme == "mailto" ||
           GObjectPointer<GAppInfo>(g_app_info_get_default_for_uri_scheme(scheme.c_str()));
}

Result<> nothing_opens_it()
{
    return said("Pexlo found no program here that opens this.");
}

class LinuxOpener final : public Opener {
public:
    explicit LinuxOpener(Path home) : home_(std::move(home)) {}

    Result<> open_address(std::string_view url) override
    {
        return is_claimed(url) ? open(std::string(url)) : nothing_opens_it();
    }
    Result<> open_folder(const Path& folder) override { return open(folder.string()); }
    Result<> show_in_folder(const Path& file) override
    {
        if (select_in_file_manager(file))
            return {};
        return open_folder(file.parent_path());
    }
    Result<> open_file(const Path& file) override { return open(file.string()); }
    Result<> move_to_trash(const Path& file) override
    {
        GObjectPointer<GFile> named(g_file_new_for_path(file.c_str()));
        GError* error = nullptr;
        if (g_file_trash(named.get(), nullptr, &error))
            return {};
        auto failure = word(error->message);
        g_error_free(error);
        return failure;
    }

private:
    Result<> open(const std::string& what)
    {
        if (!launch("xdg-open", {what}, home_, {}))
            return nothing_opens_it();
        return {};
    }

    Path home_;
};

}

std::shared_ptr<Opener> linux_opener(const Path& home)
{
    return std::make_shared<LinuxOpener>(home);
}

}
