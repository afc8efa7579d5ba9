#pragma once

#include <map>

#include "core/core.h"
#include "records/chat.h"

namespace pexlo {

// The people that this account has met since the program started: a note or a window that has only a user
// name can show a name and a face without asking the service.
class People {
public:
    explicit People(Core& core);

    // As far as this account has met them.
    std::optional<ChatPerson> known(std::string_view username);
    void remember(const ChatPerson& person);
    // Asks the service about somebody unknown. Never fails: the user name stands in for a name.
    ChatPerson resolve(const std::string& username);

    // The inbox's people, and who of them has only asked to write.
    void take_inbox(const std::vector<ChatSummary>& chats);
    std::optional<bool> is_request(std::string_view username); // none: not in the last inbox
    void forget_request(const std::string& username);

private:
    Core& core_;
    Guarded<std::map<std::string, ChatPerson, std::less<>>> people_;
    Guarded<std::map<std::string, bool, std::less<>>> requests_;
};

}
