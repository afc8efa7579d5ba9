#include "connection/pairing.h"

#include "api/client.h"
#include "api/interruption.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "connection/account.h"
#include "connection/connection.h"
#include "connection/library_sync.h"
#include "core/app_state.h"
#include "e2e/e2e.h"
#include "platform/autostart.h"
#include "platform/system_facts.h"
#include "qr/qr_code.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr Milliseconds between_questions = Seconds(2), between_profiles = Seconds(10);

}

struct Pairing::Offer {
    OpenedPairing opened;
    Milliseconds expires{}; // of the clock's uptime
    std::optional<PhoneLink> link;
    Bell cancelled;
};

Result<PairingCode> Pairing::open()
{
    cancel();
    auto offer = std::make_shared<Offer>();
    offer->opened = TRY(core_.api->fetch<OpenedPairing>({
        .unauthorized = Unauthorized::SignsOut,
        .method = "POST",
        .path = "/pairing",
        .body = {{"appVersion", core_.version},
                 {"name", core_.system.facts->computer_name()},
                 {"platform", "WINDOWS"}},
        .with_token = false,
    }));
    auto expires_at = parse_rfc3339_secs(offer->opened.expiresAt);
    if (!expires_at)
        return rejected(502);
    auto now = core_.clock->unix_seconds();
    auto life = life_of_code(*expires_at, now);
    offer->opened.expiresAt = unix_to_rfc3339_utc(now + life.count());
    offer->expires = core_.clock->uptime() + life;
    auto qr = offer_to_phone(*offer);
    if (!qr)
        log_info("Pairing goes on without a code for the phone");

    // Of two that were opened at once the later one counts.
    if (auto earlier = offer_.exchange(offer))
        core_.clock->ring(earlier->cancelled);
    core_.run([this, offer] { await_approval(*offer); });
    return PairingCode{offer->opened.code, offer->opened.expiresAt, std::move(qr)};
}

void Pairing::cancel()
{
    if (auto offer = offer_.exchange(nullptr))
        core_.clock->ring(offer->cancelled);
}

std::optional<std::string> Pairing::code() const
{
    auto offer = offer_.copy();
    return offer ? std::optional(offer->opened.code) : std::nullopt;
}

// A phone that scans this code approves the PC and hands over the account's message keys in one go.
std::optional<QrCode> Pairing::offer_to_phone(Offer& offer)
{
    auto keys = make_link_keys();
    if (!keys)
        return std::nullopt;
    auto made = core_.api->fetch<LinkMade>({
        .unauthorized = Unauthorized::SignsOut,
        .method = "POST",
        .path = "/link",
        .body = {{"code", offer.opened.code},
                 {"pollSecret", std::string(offer.opened.pollSecret.reveal())},
                 {"pub", base64_encode(keys->public_key)},
                 {"role", "NEWCOMER"}},
        .time_out = Seconds(5), // The code can be typed in meanwhile.
        .with_token = false,
    });
    if (!made)
        return std::nullopt;
    auto text = link_code_text(core_.api->origin(), LinkRole::WantsKeys, made->id, *keys);
    if (!text)
        return std::nullopt;
    offer.link = PhoneLink{std::move(made->id), std::move(made->secret), *std::move(keys)};
    return make_qr_code(*text);
}

void Pairing::await_approval(Offer& offer)
{
    while (core_.clock->uptime() < offer.expires) {
        if (core_.clock->wait(between_questions, offer.cancelled) != Clock::Woke::Time)
            return;
        auto collected = core_.api->fetch<Collected>({
            .unauthorized = Unauthorized::SignsOut,
            .method = "POST",
            .path = "/pairing/collect",
            .body = {{"pollSecret", std::string(offer.opened.pollSecret.reveal())}},
            .with_token = false,
        });
        if (collected && collected->approved && collected->token) {
            cancel(); // No other code may bring another account.
            return sign_in(*std::move(collected->token), offer);
        }
        if (!collected && !is_interruption(collected.error())) { // The service no longer knows this offer.
            if (offer_.copy().get() == &offer)
                core_.emit(events::pairing_expired, std::nullopt);
            return;
        }
    }
}

// From here on nothing is cancelled: the page leaves the pairing view as soon as it hears of the account.
void Pairing::sign_in(Secret token, Offer& offer)
{
    auto& connection = *core_.connection;
    if (auto signed_in = connection.account->sign_in(std::move(token)); !signed_in) {
        const auto& failure = signed_in.error();
        if (failure.kind() == Error::Kind::Said)
            core_.emit(events::pairing_expired, failure.text());
        else if (failure.kind() != Error::Kind::Offline) // The service took the token back.
            core_.emit(events::pairing_expired, std::nullopt);
        return;
    }
    if (offer.link)
        take_keys_after_pairing(core_, *std::move(offer.link));
    auto profile = connection.account->read_profile();
    // Later, what was chosen in the desktop's own settings holds.
    if (!core_.store->kv_get("settings")) {
        auto settings = core_.app->settings.copy();
        (void)core_.system.autostart->set(settings.launchAtStartup);
        (void)core_.store->keep("settings", settings);
    }
    connection.library->sync();
    core_.emit(events::app_changed);

    // The service went away between the two answers: the account's name comes once it is back.
    while (!profile && profile.error().kind() == Error::Kind::Offline &&
           core_.clock->wait(between_profiles)) {
        profile = connection.account->read_profile();
        if (profile)
            core_.emit(events::app_changed);
    }
}

}
