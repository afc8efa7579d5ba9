// What makes a release trustworthy: the shop vouches for a key, that key for the release, the release for the
// manifest, and the manifest for every byte. See docs/shop.md.
#pragma once

#include "base/result.h"
#include "records/shop.h"

namespace pexlo {

// The release's document, when it is signed, valid at `now`, this app's, and not below the floor.
Result<ReleaseDocument> check_release(const SignedRelease& release, std::string_view shop_key,
                                      std::string_view app, std::uint64_t floor, std::int64_t now);

struct CheckedBuild {
    LiveBuild live;
    BuildManifest manifest;
    std::string manifest_text;
};

// The build that a checked document names.
Result<CheckedBuild> check_build(const SignedRelease& release, const ReleaseDocument& document);

// Its paths stay in the game's folder and out of each other's way, and its sizes add up.
Result<> check_manifest(const BuildManifest& manifest);

}
