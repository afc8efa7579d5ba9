// Working keys for the tests of features: real ones, published by a service without a network.
//
//     FakeKeys keys(*service);                    // TEST_USES e2e_fake
//     auto me = keys.give_to(*core, "sam");       // after make_store and make_fake_api
//     auto kora = keys.add("kora");
//     auto body = direct_text(*kora, *me, {.t = "Ready?"});
#pragma once

#include "api/fake/fake_http.h"
#include "e2e/e2e.h"

namespace pexlo {

class FakeKeys {
public:
    // Answers "POST /app/e2e/keys" from now on.
    explicit FakeKeys(FakeHttp& service);

    // Somebody publishes keys; for a name that has some, those of the next generation.
    Identity add(const std::string& username);
    // The same for the account of `core`, which holds them afterwards. Calls make_e2e where nobody has, and
    // sends no request.
    Identity give_to(Core& core, const std::string& username);
    // The service has a channel's key waiting for `reader`, wrapped by `from`.
    ChannelEpoch add_channel(const std::string& channel, const OwnIdentity& from, const OwnIdentity& reader,
                             std::uint32_t epoch = 1);

private:
    FakeHttp& service_;
    std::shared_ptr<Guarded<std::map<std::string, Identity>>> people_;
};

// As the service publishes it, and as another PC holds it that has accepted it.
E2eIdentity published_identity(const OwnIdentity& identity);
PeerKeys accepted_keys(const OwnIdentity& identity);

// What another device writes: a message's body, a channel's item, the phone's signed request.
std::string direct_text(const OwnIdentity& from, const OwnIdentity& to, const MessagePayload& payload);
std::string channel_text(const OwnIdentity& from, const ChannelEpoch& place, const MessagePayload& payload,
                         std::string_view kind = "msg");
std::string remote_request_text(const OwnIdentity& account, std::string_view request);

}
