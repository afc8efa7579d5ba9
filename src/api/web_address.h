#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace pexlo {

// A link that somebody else wrote, as a browser would read it (the URL standard), for handing it to one. None
// unless it is http or https, and none with a user name: that is how a link pretends to lead elsewhere.
std::optional<std::string> normalise_web_address(std::string_view text);

}
