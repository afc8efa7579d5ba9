// Certificates of web servers.
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace pexlo::crypto {

// Whether a server's certificate is right in every way for this host, and signed by this authority (PEM) or
// by one that it vouches for. The chain is the server's own first, each in DER.
bool vouches_for(std::string_view authority, std::span<const std::string> chain, const std::string& host);

}
