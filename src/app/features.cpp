#include "app/features.h"

#include "api/client.h"
#include "app/commands.h"
#include "app/settings.h"
#include "autofill/autofill.h"
#include "calls/calls.h"
#include "clips/clips.h"
#include "connection/connection.h"
#include "core/app_state.h"
#include "e2e/e2e.h"
#include "files/picked_files.h"
#include "library/library.h"
#include "link/link.h"
#include "modules/modules.h"
#include "overlay/overlay.h"
#include "sdk/sdk.h"
#include "setup/updates.h"
#include "share/share.h"
#include "shop/shop.h"
#include "social/social.h"
#include "store/store.h"
#include "vault/vault.h"
#include "windows/commands.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

struct Feature {
    void (*make)(Core&) = nullptr;
    void (*begin)(Core&) = nullptr;
    void (*add_commands)(Commands&) = nullptr;
    Scheme scheme;
};

// From the ground up: each may use, and listen to, those before it.
constexpr Feature features[] = {
    {.make = make_windows, .add_commands = add_window_commands},
    {.make = make_api},
    {.make = load_settings, .add_commands = add_app_commands},
    {.make = make_library, .begin = begin_library, .add_commands = add_library_commands},
    {.make = make_modules,
     .add_commands = add_module_commands,
     .scheme = {"pexlo-module", serve_module_scheme}},
    {.make = make_picked_files},
    {.make = make_e2e, .add_commands = add_e2e_commands},
    {.make = make_connection, .begin = begin_connection, .add_commands = add_connection_commands},
    {.make = make_social,
     .add_commands = add_social_commands,
     .scheme = {"pexlo-cfile", serve_community_file}},
    {.make = make_calls, .begin = begin_calls, .add_commands = add_call_commands},
    {.make = make_overlay, .begin = begin_overlay, .add_commands = add_overlay_commands},
    {.make = make_vault, .begin = begin_vault, .add_commands = add_vault_commands},
    {.make = make_autofill, .begin = begin_autofill, .add_commands = add_autofill_commands},
    {.make = make_clips,
     .begin = begin_clips,
     .add_commands = add_clip_commands,
     .scheme = {"pexlo-clip", serve_clip}},
    {.make = make_share,
     .begin = begin_share,
     .add_commands = add_share_commands,
     .scheme = {"ipc", serve_share_slot}},
    {.make = make_link, .begin = begin_link, .add_commands = add_link_commands},
    {.make = make_shop, .add_commands = add_shop_commands},
    {.make = make_sdk, .begin = begin_sdk, .add_commands = add_sdk_commands},
    {.make = make_updates, .begin = begin_updates, .add_commands = add_update_commands},
};

}

void add_commands(Commands& commands)
{
    for (const auto& feature : features)
        if (feature.add_commands)
            feature.add_commands(commands);
}

std::vector<Scheme> feature_schemes()
{
    std::vector<Scheme> schemes;
    for (const auto& feature : features)
        if (feature.scheme.serve)
            schemes.push_back(feature.scheme);
    return schemes;
}

Result<> make_features(Core& core)
{
    core.app = std::make_shared<AppState>();
    TRY(make_store(core));
    for (const auto& feature : features)
        if (feature.make)
            feature.make(core);
    return {};
}

void begin_features(Core& core)
{
    for (const auto& feature : features)
        if (feature.begin)
            feature.begin(core);
}

}
