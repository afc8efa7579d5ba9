#pragma once

#include "base/record.h"

namespace pexlo {

struct LinkDevice {
    std::string name, platform;
    RECORD(LinkDevice, name, platform)
};

struct LinkFlow {
    std::string kind, stage;
    std::optional<QrCode> qr;
    std::optional<std::string> expiresAt;
    std::optional<LinkDevice> device;
    std::optional<std::string> problem, code;
    RECORD(LinkFlow, kind, stage, qr, expiresAt, device, problem, code)
};

struct LinkPrefs {
    bool enabled = false;
    Source source;
    LinkQuality quality;
    bool pointer = false, sound = false;
    RECORD(LinkPrefs, DEFAULTED(enabled), DEFAULTED(source), DEFAULTED(quality), DEFAULTED(pointer),
           DEFAULTED(sound))
};

struct LinkViewer {
    std::string id, name, platform;
    RECORD(LinkViewer, id, name, platform)
};

struct LinkHostStatus {
    bool enabled = false, auto = false;
    LinkQuality quality;
    bool pointer = false, sound = false;
    std::optional<bool> pointerNow;
    bool controllerSupport = false, running = false;
    std::uint16_t port = 0;
    std::vector<std::string> addresses;
    bool encoderInstalled = false, installing = false;
    std::optional<std::string> encoder;
    Source source;
    std::optional<LinkViewer> viewer;
    bool streaming = false;
    std::optional<bool> virtualController;
    std::optional<std::string> error;
    RECORD(LinkHostStatus, enabled, auto, quality, pointer, sound, pointerNow, controllerSupport, running,
           port, addresses, encoderInstalled, installing, encoder, source, viewer, streaming,
           virtualController, error)
};

struct ShowPayload {
    std::uint8_t v = 0;
    std::string name, what;
    std::uint64_t at = 0;
    std::string thumb;
    RECORD(ShowPayload, v, name, what, at, thumb)
};

struct LinkAsking {
    std::string id, name, platform;
    std::optional<std::string> key;
    RECORD(LinkAsking, id, name, platform, DEFAULTED(key))
};

struct Collected {
    bool approved = false;
    std::optional<std::string> token;
    RECORD(Collected, approved, token)
};

struct OpenedPairing {
    std::string code, pollSecret, expiresAt;
    RECORD(OpenedPairing, code, pollSecret, expiresAt)
};

struct LinkMade {
    std::string id, secret, expiresAt;
    RECORD(LinkMade, id, secret, expiresAt)
};

struct LinkNewcomer {
    std::string name, platform;
    std::optional<std::string> pub, proof;
    RECORD(LinkNewcomer, DEFAULTED(name), DEFAULTED(platform), DEFAULTED(pub), DEFAULTED(proof))
};

struct LinkRead {
    std::string state;
    std::optional<LinkNewcomer> newcomer;
    std::optional<std::string> handoff, holderPub;
    RECORD(LinkRead, DEFAULTED(state), DEFAULTED(newcomer), DEFAULTED(handoff), DEFAULTED(holderPub))
};

struct LinkAnnounced {
    std::string id, name, platform, expiresAt, pub;
    RECORD(LinkAnnounced, id, DEFAULTED(name), DEFAULTED(platform), DEFAULTED(expiresAt), DEFAULTED(pub))
};

struct LinkApproved {
    std::string name;
    RECORD(LinkApproved, DEFAULTED(name))
};

struct PairingCode {
    std::string code, expiresAt;
    std::optional<QrCode> qr;
    RECORD(PairingCode, code, expiresAt, qr)
};

struct PhoneKey {
    std::string key;
    RECORD_CITED(PhoneKey, "Key", key)
};

struct PhoneRequest {
    std::string signed, device;
    RECORD_CITED(PhoneRequest, "Carried", signed, device)
};

struct PhoneAsk {
    std::string action, slug, device;
    std::int64_t at = 0;
    std::string nonce;
    RECORD_CITED(PhoneAsk, "Ask", action, slug, device, at, nonce)
};

struct GpuSpec {
    std::string name;
    std::uint64_t vram = 0;
    RECORD(GpuSpec, name, vram)
};

struct DiskSpec {
    std::string name;
    std::uint64_t total = 0, free = 0;
    RECORD(DiskSpec, name, total, free)
};

struct DeviceSpecs {
    std::optional<std::string> os, cpu;
    std::optional<std::uint32_t> cores;
    std::optional<std::uint64_t> ram;
    std::vector<GpuSpec> gpus;
    std::vector<DiskSpec> disks;
    RECORD(DeviceSpecs, os, cpu, cores, ram, gpus, disks)
};
}
