#include "app/commands.h"

#include <algorithm>
#include <array>

#include "api/client.h"
#include "base/change.h"
#include "base/text.h"
#include "clips/clips.h"
#include "connection/account.h"
#include "connection/connection.h"
#include "connection/pairing.h"
#include "core/app_state.h"
#include "core/keyring.h"
#include "library/library.h"
#include "platform/accessibility.h"
#include "platform/opener.h"
#include "platform/secret_store.h"
#include "platform/sound.h"
#include "store/store.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

AppStateRecord app_state(Core& core)
{
    const AppState& app = *core.app;
    return {.version = core.version,
            .paired = core.api->has_token(),
            .history = core.store->id(),
            .profile = app.profile.copy(),
            .settings = app.settings.copy(),
            .playing = app.playing.copy(),
            .sync = app.sync.copy(),
            .update = app.update.copy(),
            .epic = core.library->epic.last(),
            .canImportEpic = core.library->epic.is_possible()};
}

Settings settings_set(Core& core, Change<Settings> change)
{
    auto settings = core.app->change_settings(change);
    core.emit(events::app_changed);
    return settings;
}

// For the pages of the features that depend on it.
Result<bool> desktop_lacks(Core& core, std::string what)
{
    if (what == "sound")
        return !core.system.sound->capture_output();
    if (what == "microphone")
        return core.system.sound->hears_speakers();
    if (what == "keyring")
        return core.system.secrets->makes_do_with_a_file();
    if (what == "startedKeyring")
        return core.connection->account->awaits_keyring();
    if (what == "unlockedKeyring")
        return keyring_stays_locked(core);
    if (what == "accessibility")
        return !core.system.accessibility->available();
    if (what == "encoder")
        return !core.clips->encoder.is_installed();
    return rejected(400);
}

std::optional<RatePrompt> rate_prompt(Core& core)
{
    return core.app->rate_prompt.copy();
}

void rate_prompt_dismiss(Core& core, bool forever)
{
    auto prompt = core.app->rate_prompt.exchange(std::nullopt);
    if (prompt && forever)
        (void)core.store->set_prompt_state(prompt->key, "never");
}

std::optional<std::array<std::string, 2>> take_open_request(Core& core)
{
    return core.app->pending_open.exchange(std::nullopt);
}

// A page of the service's web site, in the user's browser.
Result<> open_on_pexlo(Core& core, std::string path)
{
    constexpr std::size_t longest = 200;
    bool is_plain = std::ranges::all_of(path, [](char c) { return c > ' ' && c <= '~' && c != '\\'; });
    if (!path.starts_with('/') || path.starts_with("//") || path.contains("..") || path.size() > longest ||
        !is_plain)
        return rejected(400);
    return core.system.opener->open_address(core.api->origin() + path);
}

Result<> open_pairing_page(Core& core)
{
    auto code = core.connection->pairing->code();
    if (!code)
        return word("No code is showing.");
    if (code->empty() || !std::ranges::all_of(*code, is_ascii_alphanumeric))
        return rejected(400);
    return core.system.opener->open_address(core.api->origin() + "/link?code=" + *code);
}

}

void add_app_commands(Commands& commands)
{
    commands.add("app_state", app_state);
    commands.add("settings_set", settings_set);
    commands.add("desktop_lacks", desktop_lacks);
    commands.add("rate_prompt", rate_prompt);
    commands.add("rate_prompt_dismiss", rate_prompt_dismiss);
    commands.add("take_open_request", take_open_request);
    commands.add("open_on_pexlo", open_on_pexlo);
    commands.add("open_pairing_page", open_pairing_page);
}

}
