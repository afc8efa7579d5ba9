/*
 * Keeps what is known of other people in two maps under separate locks, one for names and faces
 * and one for who is still only a request. Lookups hand out copies, so no lock is held while a
 * caller uses the result or while the service is asked. Signing out empties both, as they belong
 * to one account.
 */
#include "connection/people.h"

#include "api/requests.h"

namespace pexlo {

namespace {

constexpr std::size_t most_people = 1000;

}

People::People(Core& core) : core_(core)
{
    core.signed_out.listen([this] {
        people_.set({});
        requests_.set({});
    });
}

std::optional<ChatPerson> People::known(std::string_view username)
{
    auto people = people_.lock();
    auto found = people->find(username);
    return found == people->end() ? std::nullopt : std::optional(found->second);
}

void People::remember(const ChatPerson& person)
{
    auto people = people_.lock();
    // Somebody already kept never causes the clearing, as replacing them adds nothing.
    if (people->size() > most_people && !people->contains(person.username))
        people->clear();
    people->insert_or_assign(person.username, person);
}

ChatPerson People::resolve(const std::string& username)
{
    if (auto person = known(username))
        return *std::move(person);
    auto conversation = api_conversation_get(*core_.api, username, std::nullopt, Unauthorized::IsRejected);
    if (!conversation)
        return {.username = username, .displayName = username};
    remember(conversation->with);
    return std::move(conversation->with);
}

void People::take_inbox(const std::vector<ChatSummary>& chats)
{
    std::map<std::string, bool, std::less<>> requests;
    for (const auto& chat : chats) {
        requests[chat.with.username] = chat.request;
        remember(chat.with);
    }
    // Replaces the whole map: whoever is missing from this inbox is no longer known as a request
    // or otherwise, though their name stays in people_.
    requests_.set(std::move(requests));
}

std::optional<bool> People::is_request(std::string_view username)
{
    auto requests = requests_.lock();
    auto found = requests->find(username);
    return found == requests->end() ? std::nullopt : std::optional(found->second);
}

void People::forget_request(const std::string& username)
{
    requests_.lock()->erase(username);
}

}
