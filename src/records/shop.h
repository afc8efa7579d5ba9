// The game shop: its offers, signed releases, and what is installed.
#pragma once

#include "base/event.h"

namespace pexlo {

struct Offer {
    std::string app, slug, title;
    std::optional<std::string> coverUrl;
    std::string version;
    std::uint64_t size = 0; // bytes to download
    std::string pricing;
    bool owned = false;
    RECORD(Offer, app, slug, title, coverUrl, version, size, pricing, owned)
};

struct OfferRow : Offer {
    std::optional<std::string> installed; // the version on this PC
    RECORD(OfferRow, app, slug, title, coverUrl, version, size, pricing, owned, installed)
};

// ---- A release: documents in base64, each with the signature over its bytes ----

struct SignedRelease {
    std::string doc, signature;      // a ReleaseDocument, by the studio
    std::string cert, certSignature; // a StudioCertificate, by the shop
    std::optional<std::string> manifest, manifestSignature;
    RECORD_CITED(SignedRelease, "Wire", doc, signature, cert, certSignature, manifest, manifestSignature)
};

struct StudioCertificate {
    std::uint32_t format = 0;
    std::string key, expires;
    RECORD_CITED(StudioCertificate, "Cert", format, key, expires)
};

struct LiveBuild {
    std::string id, version, manifestSha256, studioKey;
    std::uint64_t size = 0;
    RECORD(LiveBuild, id, version, manifestSha256, studioKey, size)
};

struct ReleaseDocument {
    std::uint32_t format = 0;
    std::string app;
    std::uint64_t seq = 0; // later documents carry higher numbers
    std::string expires;
    std::optional<LiveBuild> build;
    std::vector<std::string> revoked; // digests of withdrawn builds' manifests
    RECORD_CITED(ReleaseDocument, "Doc", format, app, seq, expires, build, revoked)
};

// ---- What one build consists of ----

struct BuildLaunch {
    std::string exe;
    std::vector<std::string> args;
    std::string workdir;
    RECORD_CITED(BuildLaunch, "Launch", exe, DEFAULTED(args), DEFAULTED(workdir))
};

struct BuildChunk {
    std::string id;
    std::uint32_t size = 0;   // of its share of the file
    std::uint32_t stored = 0; // compressed and sealed, as it is downloaded
    RECORD_CITED(BuildChunk, "Chunk", id, size, stored)
};

struct BuildFile {
    std::string path;
    std::uint64_t size = 0;
    std::string sha256;
    std::vector<BuildChunk> chunks;
    RECORD_CITED(BuildFile, "File", path, size, sha256, DEFAULTED(chunks))
};

struct BuildManifest {
    std::uint32_t format = 0;
    std::string app, platform, version;
    BuildLaunch launch;
    std::vector<BuildFile> files;
    RECORD_CITED(BuildManifest, "Manifest", format, app, platform, version, launch, files)
};

// Names and opens an app's pieces.
struct PieceKey {
    Secret key; // base64
    RECORD_CITED(PieceKey, "Key", key)
};

// ---- What the shop remembers ----

struct InstalledBuild {
    std::string build, version, manifest_sha256, path, exe;
    std::vector<std::string> args;
    std::string workdir, title, slug;
    std::optional<std::string> cover_url;
    std::uint64_t size = 0;
    std::uint64_t holder = 0; // the number, on its disk, of the folder that `path` lies in; 0: not known
    RECORD_CITED(InstalledBuild, "Installed", build, version, manifest_sha256, path, exe, args, workdir,
                 title, slug, DEFAULTED(cover_url), DEFAULTED(size), DEFAULTED(holder))
};

// Each map goes by the app's identifier.
struct ShopState {
    std::optional<std::string> folder;           // that the user chose for games
    std::map<std::string, std::uint64_t> floors; // an older release than this one is refused
    std::map<std::string, std::vector<std::string>> revoked;
    std::map<std::string, InstalledBuild> installed;
    std::vector<std::string> former_folders; // that the user chose before
    RECORD_CITED(ShopState, "State", DEFAULTED(folder), DEFAULTED(floors), DEFAULTED(revoked),
                 DEFAULTED(installed), DEFAULTED(former_folders))
};

struct ShopLink {
    std::string app;
    RECORD(ShopLink, app)
};

struct ShopProgress {
    std::string app;
    std::uint64_t done = 0; // bytes
    std::string stage;
    std::uint64_t total = 0;
    RECORD(ShopProgress, app, done, stage, total)
};

struct ShopFinished {
    std::string app;
    std::optional<std::string> error;
    RECORD(ShopFinished, app, error)
};

namespace events {
inline constexpr Event<ShopLink> shop_open{"shop:open"};
inline constexpr Event<ShopProgress> shop_progress{"shop:progress"};
inline constexpr Event<ShopFinished> shop_finished{"shop:finished"};
}

}
