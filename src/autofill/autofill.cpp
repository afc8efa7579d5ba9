#include "autofill/autofill.h"

#include <algorithm>

#include <fmt/format.h>

#include "autofill/fill.h"
#include "autofill/sites.h"
#include "base/text.h"
#include "base/thread_name.h"
#include "core/app_state.h"
#include "core/commands.h"
#include "modules/modules.h"
#include "platform/desktop.h"
#include "vault/vault.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr auto window_label = "vault-fill";
constexpr Milliseconds between_polls(1500);
// Where another window has to come to the front first, which the desktop tells, or nearly always does.
constexpr Milliseconds between_glances = Seconds(15);
constexpr int misses_that_end_an_offer = 2;
constexpr std::size_t longest_typed = 256; // characters

std::string name_of(const std::optional<std::string>& host)
{
    return host.value_or("Steam");
}

}

Autofill::Autofill(Core& core) : core_(core)
{
    core.app->settings_changed.listen([this](const Settings& before, const Settings& now) {
        if (!now.vaultFill)
            withdraw();
        else if (!before.vaultFill)
            core_.clock->ring(news_);
    });
    core.modules->changed.listen([this](std::string_view) { core_.clock->ring(news_); });
    core.signed_out.listen([this] {
        known_hosts_.set({});
        withdraw();
    });
}

void Autofill::keep_watch()
{
    name_thread("pexlo-autofill");
    auto front = core_.system.desktop->watch_front([this] { core_.clock->ring(news_); });
    auto pause = [this] {
        // Not ended by news: an offer outlasts a window that is in front for a moment.
        if (offer_.copy() || (is_on() && form_may_appear(core_.system)))
            return core_.clock->wait(between_polls) ? Clock::Woke::Time : Clock::Woke::Stopping;
        return core_.clock->wait(is_on() ? between_glances : Hours(24), news_);
    };
    while (pause() != Clock::Woke::Stopping)
        poll();
}

void Autofill::poll()
{
    auto form = is_on() ? find_form() : std::nullopt;
    // While a login is typed the offer stays, to tell how that ended.
    std::unique_lock filling(filling_, std::try_to_lock);
    if (!filling) {
        misses_ = 0;
        return;
    }
    auto offer = offer_.copy();
    // With the offer's own window in front, the form is only behind it. Whoever types the master password
    // there would type the rest into that form if the window went, as for Steam's.
    if (offer && core_.system.desktop->foreground_process() == core_.system.processes->own()) {
        misses_ = 0;
        return;
    }
    // Looking may take seconds, in which it may have been switched off.
    if (!form || !is_on()) {
        misses_ = offer ? misses_ + 1 : 0;
        if (misses_ >= misses_that_end_an_offer)
            withdraw();
        return;
    }
    misses_ = 0;
    // A site may open its sign-in in a window of its own: the page behind it is another. Who was served
    // there, or wants no offer, is asked in neither.
    if (!offer || offer->host != form->host || (offer->window != form->window && !offer->dismissed)) {
        withdraw();
        offer = Offer{form->host, form->window};
        offer_.set(offer);
    }
    if (!offer->shown && !offer->dismissed)
        show(*form);
}

std::optional<FillCard> Autofill::card()
{
    auto offer = offer_.copy();
    return offer ? card_for(offer->host) : std::nullopt;
}

Result<> Autofill::fill(std::string_view entry_id, bool submit)
{
    std::scoped_lock filling(filling_);
    auto offer = offer_.copy();
    if (!offer)
        return said("The sign-in window is gone.");
    auto card = card_for(offer->host);
    if (!card || std::ranges::find(card->choices, entry_id, &FillChoice::id) == card->choices.end())
        return said(fmt::format("That login is not for {}.", name_of(offer->host)));

    // The press on the offer brought Pexlo to the front. Whoever has left it since writes elsewhere.
    const auto& system = core_.system;
    if (auto front = system.desktop->front_window();
        front && front->id != offer->window && front->process != system.processes->own())
        return said("Another window came to the front, so nothing was typed.");

    auto entry = TRY(core_.vault->entry(entry_id));
    Login login{std::move(entry.username), std::move(entry.password)};
    if (login.password.empty() || count_chars(login.password.reveal()) > longest_typed ||
        count_chars(login.username) > longest_typed)
        return said("This login has no password to fill in, or one that is too long for a sign-in.");

    TRY(offer->host ? fill_browser_login(core_.system, *core_.clock, offer->window, *offer->host, login)
                    : fill_steam_login(core_.system, *core_.clock, offer->window, login, submit));
    dismiss();
    return {};
}

void Autofill::dismiss()
{
    if (auto offer = offer_.lock(); *offer)
        (*offer)->dismissed = true;
    core_.windows->close(window_label);
}

void Autofill::withdraw()
{
    if (offer_.exchange(std::nullopt))
        core_.windows->close(window_label);
}

bool Autofill::is_on() const
{
    return core_.app->settings.copy().vaultFill && core_.modules->is_installed("vault");
}

std::optional<FormWindow> Autofill::find_form()
{
    // Without a vault there is nothing to offer, and no reason to read anybody's windows.
    if (!core_.vault->exists())
        return std::nullopt;
    if (auto steam = find_steam_sign_in(core_.system))
        return steam;
    auto page = find_page_in_front(core_.system);
    if (!page || !is_known_sign_in(*page))
        return std::nullopt;
    // Only this is use: with any browser in front the vault would never lock.
    core_.vault->note_use();
    return page;
}

bool Autofill::is_known_sign_in(const FormWindow& page)
{
    const auto& host = *page.host;
    bool looks_so = is_sign_in_page(host, page.path);
    auto logins = read_logins();
    if (!logins)
        return looks_so && std::ranges::any_of(known_hosts_.copy(),
                                               [&](const auto& known) { return sites_match(known, host); });
    return std::ranges::any_of(*logins, [&](const auto& row) { return entry_fits_site(row, host); }) &&
           (looks_so || std::ranges::any_of(*logins, [&](const auto& row) {
                return entry_names_page(row, host, page.path);
            }));
}

void Autofill::show(const FormWindow& form)
{
    auto card = card_for(form.host);
    if (!card || (!card->locked && card->choices.empty()))
        return;
    {
        auto offer = offer_.lock();
        if (!*offer)
            return;
        (*offer)->shown = true;
        (*offer)->window = form.window;
    }
    core_.windows->show_vault_fill(form.area);
}

std::optional<FillCard> Autofill::card_for(const std::optional<std::string>& host)
{
    if (!core_.vault->exists())
        return std::nullopt;
    auto logins = read_logins();
    FillCard card{.launcher = name_of(host), .web = host.has_value(), .locked = !logins};
    if (logins)
        for (const auto& row : *logins)
            if (host ? entry_fits_site(row, *host) : entry_fits_steam(row))
                card.choices.push_back({row.id, row.title, row.username});
    return card;
}

// None while the vault is locked. The sites that have one are known from then on, also when it locks.
std::optional<std::vector<EntryRow>> Autofill::read_logins()
{
    auto logins = core_.vault->glance();
    if (!logins)
        return std::nullopt;
    std::vector<std::string> hosts;
    for (const auto& row : *logins)
        if (auto host = url_site_host(row.url))
            hosts.push_back(*std::move(host));
    known_hosts_.set(std::move(hosts));
    return *std::move(logins);
}

void make_autofill(Core& core)
{
    core.autofill = std::make_shared<Autofill>(core);
}

void begin_autofill(Core& core)
{
    core.run([&core] { core.autofill->keep_watch(); });
}

void add_autofill_commands(Commands& commands)
{
    commands.add("vault_fill_get", [](Core& core) { return core.app->settings.copy().vaultFill; });
    commands.add("vault_fill_set", [](Core& core, bool on) {
        core.app->change_settings([&](Settings& settings) { settings.vaultFill = on; });
    });
    commands.add("vault_fill_close", [](Core& core) { core.autofill->dismiss(); });
    commands.add("vault_fill_card", [](Core& core) -> Result<std::optional<FillCard>> {
        TRY(core.modules->require("vault"));
        return core.autofill->card();
    });
    commands.add("vault_fill_run", [](Core& core, std::string id, bool submit) -> Result<> {
        TRY(core.modules->require("vault"));
        return core.autofill->fill(id, submit);
    });
}

}
