// Encryption in a program without windows, signed in as "sam", with a service that keeps what is published.
// Time stands still until the test moves it.
#pragma once

#include <gmock/gmock.h>

#include "base/argument.h"
#include "base/text.h"
#include "e2e/fake/fake_keys.h"
#include "e2e/keys/own_keys.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"

namespace pexlo {

class E2eTest : public testing::Test {
protected:
    static constexpr auto own_id = "00112233-4455-6677-8899-aabbccddeeff";

    E2eTest() { start(); }

    // Also anew: the store and the keyring stay, as the service does.
    void start()
    {
        core.reset();
        clock = std::make_shared<ManualClock>();
        auto system = pc.platform();
        system.secrets = keyring;
        core = std::make_unique<Core>(shell, system, clock, "1.2.3", pc.folders->data());
        service = make_fake_api(*core);
        EXPECT_TRUE(make_store(*core));
        make_e2e(*core);
        service->answer("GET /app/e2e/me", [this](const HttpRequest&) {
            return HttpAnswer{.status = 200, .body = to_json(account.copy())};
        });
        service->answer("PUT /app/e2e/me",
                        [this](const HttpRequest& request) { return take_publication(request); });
    }

    HttpAnswer take_publication(const HttpRequest& request)
    {
        auto body = read_json(request.body);
        E2eIdentity identity{
            own_id, "sam", body["enc"], body["sign"], body["generation"], body["certificate"]};
        account.set({own_id, identity, body["backup"].get<std::string>()});
        return {.status = 200, .body = to_json(identity)};
    }

    // Another device of the account makes keys and publishes them.
    OwnIdentity publish_elsewhere(std::uint32_t generation)
    {
        OwnIdentity other{"sam", generate_e2e_identity(generation).value(), *uuid_bytes(own_id)};
        account.set({own_id, published_identity(other),
                     base64_encode(*seal_identity_backup(other.keys, other.user_id))});
        return other;
    }

    std::string keyring_entry()
    {
        return std::string(pc.secrets->read("e2e-identity").value().value_or(Secret()).reveal());
    }

    // Since the last call.
    std::size_t asked(std::string_view request)
    {
        return std::ranges::count(service->take_all(), request, &FakeHttp::Asked::request);
    }

    FakeShell shell;
    FakeSystem pc;
    std::shared_ptr<SecretStore> keyring = pc.secrets;
    Guarded<E2eMine> account{E2eMine{own_id}};
    std::shared_ptr<ManualClock> clock;
    std::shared_ptr<FakeHttp> service;
    std::unique_ptr<Core> core;
};

}
