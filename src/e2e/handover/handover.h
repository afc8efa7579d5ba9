// The account's keys go from a device that holds them to one that wants them, through a link that the
// service keeps. One such flow is open at a time, and the main window shows it.
#pragma once

#include "e2e/state.h"
#include "records/link.h"

namespace pexlo {

class Handover {
public:
    explicit Handover(Core& core) : core_(core) {}

    LinkFlow flow() { return current_.lock()->flow; }

    enum class Way {
        ShowCodeToHolder,   // this PC wants the keys
        AskHolder,          // the same with nothing to scan
        ShowCodeToNewcomer, // this PC has them
    };
    // Ends the open flow and begins a new one.
    Result<LinkFlow> start(Way way);
    // The user's word on the device that wants the keys.
    LinkFlow allow();
    void cancel();
    void forget(); // at a sign-out

    void poll_announced(); // beside the caller
    void join_announced();
    void take_keys_after_pairing(const Stay& stay, PhoneLink offered);

private:
    struct Link;
    using LinkPtr = std::shared_ptr<Link>;
    struct Current {
        LinkFlow flow;
        LinkPtr link;   // already while the service is being asked for it
        Bytes newcomer; // the public key of the device that the user is asked about
        std::optional<Milliseconds> refused_at;
        bool announced_meanwhile = false;
    };

    Result<LinkFlow> open(Link& link, Way way);
    Result<> join(Link& link, const LinkAnnounced& announced, Bytes newcomer);
    bool may_ask_user(const Current& current) const;
    void end(const Link* only = nullptr);

    void watch(Link& link);
    template <class Hear>
    Result<> read_until(Link& link, Hear hear);
    Result<bool> hear_holder(Link& link, const LinkRead& read);
    Result<bool> hear_newcomer(Link& link, const LinkRead& read);
    Result<> take_keys(const Link& link, const LinkRead& read);
    Result<> hand_over(const Link& link, Bytes newcomer);

    template <class Change>
    bool change_flow(const Link& link, Change change);
    void tell_main(const Event<LinkFlow>& event, const LinkFlow& flow);

    Core& core_;
    Guarded<Current> current_;
    std::mutex telling_; // from a change until the page is told: an earlier one must not come after the next
    std::mutex polling_;
    std::atomic<bool> poll_waits_ = false;
};

}
