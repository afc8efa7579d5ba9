#pragma once

#include "base/record.h"

namespace pexlo {

struct Offer {
    std::string app, slug, title;
    std::optional<std::string> coverUrl;
    std::string version;
    std::uint64_t size = 0;
    std::string pricing;
    bool owned = false;
    RECORD(Offer, app, slug, title, coverUrl, version, size, pricing, owned)
};

struct ShopInstalled {
    std::string build, version, manifest_sha256, path, exe;
    std::vector<std::string> args;
    std::string workdir, title, slug;
    std::optional<std::string> cover_url;
    std::uint64_t size = 0;
    RECORD(ShopInstalled, build, version, manifest_sha256, path, exe, args, workdir, title, slug,
           DEFAULTED(cover_url), DEFAULTED(size))
};

struct BuildLaunch {
    std::string exe;
    std::vector<std::string> args;
    std::string workdir;
    RECORD_CITED(BuildLaunch, "Launch", exe, DEFAULTED(args), DEFAULTED(workdir))
};

struct BuildChunk {
    std::string id;
    std::uint32_t size = 0, stored = 0;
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

struct ReleaseCertificate {
    std::uint32_t format = 0;
    std::string key, expires;
    RECORD_CITED(ReleaseCertificate, "Cert", format, key, expires)
};

struct LiveBuild {
    std::string id, version, manifestSha256, studioKey;
    std::uint64_t size = 0;
    RECORD(LiveBuild, id, version, manifestSha256, studioKey, size)
};

struct ReleaseDocument {
    std::uint32_t format = 0;
    std::string app;
    std::uint64_t seq = 0;
    std::string expires;
    std::optional<LiveBuild> build;
    std::vector<std::string> revoked;
    RECORD_CITED(ReleaseDocument, "Doc", format, app, seq, expires, build, revoked)
};

struct SignedRelease {
    std::string doc, signature, cert, certSignature;
    std::optional<std::string> manifest, manifestSignature;
    RECORD_CITED(SignedRelease, "Wire", doc, signature, cert, certSignature, manifest, manifestSignature)
};
}
