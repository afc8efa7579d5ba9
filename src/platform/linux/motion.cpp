#include "platform/motion.h"

#include <memory>

#include <gio/gio.h>

namespace pexlo {

// "Animations" in the settings of GNOME; other desktops keep theirs there too.
bool desktop_reduces_motion()
{
    constexpr auto desktop = "org.gnome.desktop.interface", animations = "enable-animations";
    auto* installed = g_settings_schema_source_get_default();
    std::unique_ptr<GSettingsSchema, decltype([](auto* schema) { g_settings_schema_unref(schema); })> schema(
        installed ? g_settings_schema_source_lookup(installed, desktop, true) : nullptr);
    // Asked for what it does not know, the library ends the program.
    if (!schema || !g_settings_schema_has_key(schema.get(), animations))
        return false;
    std::unique_ptr<GSettings, decltype([](auto* settings) { g_object_unref(settings); })> settings(
        g_settings_new(desktop));
    return !g_settings_get_boolean(settings.get(), animations);
}

}
