// One game's connection, from its first request until it leaves.
#pragma once

#include "platform/hold.h"
#include "sdk/consent.h"
#include "sdk/presence_line.h"
#include "sdk/requests.h"

namespace pexlo {

namespace sdk {
class Request;
}

class GameSession {
public:
    GameSession(Core& core, ConsentQuestions& questions, PresenceLine& line,
                std::unique_ptr<LocalConnection> connection);

    void serve(); // returns when the session is over
    void end();   // from any thread

private:
    // Each gives its reply's payload.
    Result<std::string> connect(const std::string& payload);
    Result<std::string> carry_out(const sdk::Request& request);
    Result<std::string> set_presence(const std::string& payload);
    Result<std::string> unlock_achievement(const std::string& payload);
    Result<std::string> get_ticket();
    Result<std::string> mark_moment(const std::string& payload);

    Result<SdkConsent> obtain_consent();
    Result<> require(const std::string& scope) const;

    Core& core_;
    ConsentQuestions& questions_;
    PresenceLine& line_;
    const std::unique_ptr<LocalConnection> connection_;
    std::stop_source ended_;

    SdkCaller game_;
    std::string title_;
    bool granted_ = false;
    std::vector<std::string> scopes_;
    Hold longer_recording_;
};

}
