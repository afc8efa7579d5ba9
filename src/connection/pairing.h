#pragma once

#include "core/core.h"
#include "qr/link_code.h"
#include "records/link.h"

namespace pexlo {

// How this PC gets an account: it shows a code, somebody who is signed in on a phone or the web site approves
// it, and the PC collects its token.
class Pairing {
public:
    explicit Pairing(Core& core) : core_(core) {}

    // Ends the open pairing and begins a new one.
    Result<PairingCode> open();
    void cancel();
    std::optional<std::string> code() const; // the one being shown

private:
    struct Offer;

    std::optional<QrCode> offer_to_phone(Offer& offer);
    void await_approval(Offer& offer);
    void sign_in(Secret token, Offer& offer);

    Core& core_;
    Guarded<std::shared_ptr<Offer>> offer_; // the open one
};

}
