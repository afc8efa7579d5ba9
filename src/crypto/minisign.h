// Signatures as the minisign tool makes them: what `minisign -V` accepts holds here, and nothing else.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/files.h"
#include "base/secret.h"

namespace pexlo::crypto {

class MinisignKey {
public:
    // The text of a public key file, or its second line alone.
    static std::optional<MinisignKey> read(std::string_view text);

    // `signature` is the text of a signature file.
    [[nodiscard]] bool signed_bytes(std::string_view signature, std::string_view content) const;
    // Reads the file piece by piece; false also when it does not read.
    [[nodiscard]] bool signed_file(std::string_view signature, const Path& file) const;
    // In unix seconds, 0 where the trusted comment names none. No time unless the comment is this key's.
    std::optional<std::int64_t> signing_time(std::string_view signature) const;

private:
    struct Signature {
        bool of_digest; // the tool's older versions signed the content itself
        Bytes bytes;
        std::string comment;
    };
    // None unless it is this key's, and so is its trusted comment.
    std::optional<Signature> own_signature(std::string_view text) const;

    Bytes id_, key_;
};

}
