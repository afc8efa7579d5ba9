// Answers whose lists hold what other people wrote. One of them must not be able to spoil the whole answer:
// an item that does not read is left out, also one that is nested too deeply or holds half a character.
#pragma once

#include "api/client.h"

namespace pexlo {

// The text of a JSON object without those items of its members' lists that `reads` refuses. Each is tried in
// the object itself, as the only item of any list. None when the object does not read even without items.
std::optional<std::string> without_unreadable_items(std::string_view text, bool (*reads)(std::string_view));

// As ApiClient::fetch.
template <Record T>
Result<T> fetch_readable(ApiClient& api, Request request)
{
    auto answer = TRY(api.ask(std::move(request)));
    auto value = from_json<T>(answer.body);
    if (!value) {
        auto reads = [](std::string_view text) { return from_json<T>(text).has_value(); };
        value = from_json<T>(without_unreadable_items(answer.body, reads).value_or(""));
    }
    if (!value)
        return rejected(502);
    return *std::move(value);
}

}
