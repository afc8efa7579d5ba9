// The public keys that downloaded code is checked with. Each is a setting of the build, empty by default; the
// environment variable of the same name holds over it. Without one, ask before downloading: the error is the
// sentence for the user.
#pragma once

#include "base/result.h"
#include "crypto/minisign.h"

namespace pexlo::crypto {

// PEXLO_UPDATE_KEY, the text of a minisign public key file: signs updates and add-ons.
Result<MinisignKey> update_key();

// PEXLO_SHOP_KEY, an Ed25519 key in base64: signs the studios' certificates. Gives its 32 bytes.
Result<Bytes> shop_key();

}
