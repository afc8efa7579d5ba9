// A build travels in pieces: each compressed, sealed, and named after its content.
#pragma once

#include "base/result.h"
#include "records/shop.h"

namespace pexlo {

class PieceOpener {
public:
    static Result<PieceOpener> with(const PieceKey& key);

    std::string id_of(std::string_view content) const;
    // None unless it holds what the chunk names. Never unpacks more than the chunk's size.
    std::optional<Bytes> open(const BuildChunk& chunk, std::string_view piece) const;

private:
    Secret naming_, sealing_;
};

}
