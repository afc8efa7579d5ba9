// Typing a login into another program. Keys go to whatever has the keyboard, so before each of them we look
// again, and rather stop with a sentence than type a password into the wrong place.
#pragma once

#include "base/clock.h"
#include "base/result.h"
#include "base/secret.h"
#include "platform/platform.h"

namespace pexlo {

struct Login {
    std::string username;
    Secret password;
};

// Both take seconds. A page's form is never sent.
Result<> fill_browser_login(const Platform& system, Clock& clock, std::uint64_t window, std::string_view host,
                            const Login& login);
Result<> fill_steam_login(const Platform& system, Clock& clock, std::uint64_t window, const Login& login,
                          bool submit);

}
