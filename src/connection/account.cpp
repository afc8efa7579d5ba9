#include "connection/account.h"

#include "api/client.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "connection/connection.h"
#include "connection/kept_time.h"
#include "connection/library_sync.h"
#include "core/app_state.h"
#include "core/keyring.h"
#include "records/link.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr std::string_view token_name = "device-token";
constexpr std::string_view owner_key = "account"; // whose the history is
constexpr std::string_view profile_key = "profile";
constexpr Milliseconds between_questions = Seconds(10);
constexpr Milliseconds patience = Seconds(2); // of the start, while the keyring is being read
constexpr Milliseconds latest_keyring = Minutes(2), between_looks = Seconds(2);

// Of one that is not yet the session's.
Result<Profile> profile_of(ApiClient& api, const Secret& token)
{
    return api.fetch<Profile>({.unauthorized = Unauthorized::SignsOut,
                               .path = "/profile",
                               .headers = {{"Authorization", "Bearer " + std::string(token.reveal())}},
                               .with_token = false});
}

}

Account::Account(Core& core) : core_(core)
{
    core.signed_out.listen([this] { forget(); });
}

void Account::load()
{
    if (auto time = kept_time(*core_.store, "last_ok_at"))
        core_.app->sync.lock()->lastOkAt = unix_to_rfc3339_utc(*time);
    loading_ = true;
    // Asked before the page fills it.
    core_.run([this, is_new_history = !core_.store->kv_get("history") && !core_.store->kv_get("settings")] {
        load_token(is_new_history);
        if (awaits_keyring_.exchange(false))
            core_.emit(events::app_changed);
        loading_ = false;
        core_.clock->ring(loaded_);
    });
}

void Account::await_briefly()
{
    if (core_.clock->wait(patience, loaded_) == Clock::Woke::Bell)
        core_.clock->ring(loaded_); // for the next one who waits
}

bool Account::await_signed_in()
{
    while (loading_ && !core_.api->has_token())
        if (core_.clock->wait(Hours(1), loaded_) == Clock::Woke::Stopping)
            return false;
    core_.clock->ring(loaded_); // for the next one who waits
    return core_.api->has_token();
}

// Some keyrings start with the desktop, as this program does, and are the later ones. Whoever signs out takes
// the profile along: where it is, there is a token too.
Result<Secret> Account::read_token()
{
    for (auto begun = core_.clock->uptime();;) {
        auto read = read_from_keyring(core_, token_name);
        if (!read || !read->empty() || sign_ins_ > 0 || !core_.store->kv_get(profile_key) ||
            core_.clock->uptime() - begun >= latest_keyring)
            return read;
        awaits_keyring_ = true;
        if (!core_.clock->wait(between_looks))
            return read;
    }
}

// After a sign-out, another desktop's keyring may still have what it kept.
bool Account::belongs_here(const KeptToken& kept)
{
    if (kept.history == core_.store->id())
        return true;
    auto owner = core_.store->kv_get(owner_key);
    if (!kept.history.empty() || !owner)
        return false;
    auto profile = await_profile_of(kept.token, 0); // earlier versions did not note whose it is
    return profile && owner_named(*profile) == *owner;
}

void Account::load_token(bool is_new_history)
{
    auto read = read_token();
    if (!read) {
        log_warning("Nobody is signed in, for the keyring could not be read: {}", read.error().message());
        return;
    }
    auto kept = from_json<KeptToken>(read->reveal());
    if (!kept || kept->origin != core_.api->origin() || trim(kept->token.reveal()).empty())
        return;
    // Who lost the history is signed in all the same.
    if (!is_new_history && !belongs_here(*kept))
        return;
    {
        std::scoped_lock lock(entering_);
        if (sign_ins_ > 0) // The person did not wait for the keyring.
            return;
        core_.app->profile.set(core_.store->record<std::optional<Profile>>(profile_key));
        if (kept->history != core_.store->id())
            keep(kept->token);
        core_.api->set_token(std::move(kept->token));
    }
    core_.signed_in.emit();
    core_.emit(events::app_changed);
    core_.connection->library->sync();
}

Result<> Account::sign_in(Secret token)
{
    auto number = ++sign_ins_;
    auto owner = core_.store->kv_get(owner_key);
    bool another = owner && *owner != owner_named(TRY(await_profile_of(token, number)));

    {
        std::scoped_lock lock(entering_);
        if (number != sign_ins_)
            return offline();
        if (another) {
            core_.sign_out(SignOut::ByPerson);
            if (core_.store->kv_get(owner_key))
                return said(
                    "What the last account left on this PC could not be deleted, so nobody else can sign in. "
                    "Check the disk and try again.");
        }
        keep(token);
        core_.api->set_token(std::move(token));
    }
    core_.clock->ring(loaded_); // the person did not wait for the keyring
    core_.signed_in.emit();
    return {};
}

// Until the service answers, or a later sign-in takes the place of this one.
Result<Profile> Account::await_profile_of(const Secret& token, int sign_in)
{
    for (;;) {
        auto profile = profile_of(*core_.api, token);
        if (profile || profile.error().kind() != Error::Kind::Offline ||
            !core_.clock->wait(between_questions) || sign_in != sign_ins_)
            return profile;
    }
}

std::string Account::owner_named(const Profile& profile) const
{
    return core_.api->origin() + " " + profile.username;
}

Result<> Account::read_profile()
{
    auto profile =
        TRY(core_.api->fetch<Profile>({.unauthorized = Unauthorized::SignsOut, .path = "/profile"}));
    (void)core_.store->kv_set(owner_key, owner_named(profile));
    (void)core_.store->keep(profile_key, profile);
    core_.app->profile.set(std::move(profile));
    return {};
}

void Account::keep(const Secret& token)
{
    token_.set(Secret(
        to_json(KeptToken{core_.api->origin(), token.copy(), core_.store->id().value_or(std::string())})));
    core_.run([this] { keep_token(); });
}

void Account::forget()
{
    token_.set({});
    core_.run([this] { keep_token(); });
    core_.app->profile.set(std::nullopt);
    core_.app->sync.with([](SyncStatus& sync) {
        sync.lastOkAt.reset();
        sync.offline = false;
    });
}

// While the keyring asks for its password the next sign-in does not wait: whoever comes back last sets right
// what is no longer true.
void Account::keep_token()
{
    Secret token;
    do {
        {
            // Whoever takes an account's place signs in at once: asked for both, the keyring's keeper might
            // take the sign-out for the later wish.
            std::scoped_lock lock(entering_);
            token = token_.lock()->copy();
        }
        if (auto kept = keep_in_keyring(core_, token_name, token); !kept)
            log_warning("{}: {}",
                        token.empty() ? "The sign-in stays in the keyring"
                                      : "This PC's sign-in lasts until Pexlo ends",
                        kept.error().message());
    } while (token != *token_.lock());
}

}
