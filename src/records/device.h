// What kind of PC this is.
#pragma once

#include "base/record.h"

namespace pexlo {

struct GpuSpec {
    std::string name;
    std::uint64_t vram = 0; // bytes
    RECORD(GpuSpec, name, vram)
};

struct DiskSpec {
    std::string name; // "C:"
    std::uint64_t total = 0, free = 0;
    RECORD(DiskSpec, name, total, free)
};

// os, cpu, cores and ram can each be absent, which differs from an empty text or a 0; gpus and
// disks have just the empty list for that.
struct DeviceSpecs {
    std::optional<std::string> os, cpu;
    std::optional<std::uint32_t> cores;
    std::optional<std::uint64_t> ram;
    std::vector<GpuSpec> gpus;
    std::vector<DiskSpec> disks;
    RECORD(DeviceSpecs, os, cpu, cores, ram, gpus, disks)
};

}
