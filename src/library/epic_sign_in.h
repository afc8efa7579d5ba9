// Signing in at the Epic Games store in a window of its own, whose page ends with a code for this PC.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/secret.h"
#include "core/core.h"

namespace pexlo {

// What the store knows its launcher by. Pexlo ships none: PEXLO_EPIC_CLIENT_ID and PEXLO_EPIC_CLIENT_SECRET.
struct EpicClient {
    std::string id;
    Secret secret;
};
std::optional<EpicClient> epic_client();

// Opens the window or raises it. `on_code` is called once, on the window thread.
Result<> open_epic_window(Core& core, const EpicClient& client,
                          std::function<void(std::string code)> on_code);

// The code that an address carries, when it is one of those that the sign-in ends with.
std::optional<std::string> epic_code_in_address(std::string_view url);
// 32 lower-case hexadecimal digits, by themselves or as "authorizationCode" inside a longer text.
std::optional<std::string> epic_code_from_text(std::string_view text);

}
