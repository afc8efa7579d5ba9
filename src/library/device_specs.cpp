#include "library/library.h"
#include "platform/system_facts.h"

namespace pexlo {

DeviceSpecs device_specs(const Platform& system)
{
    // What a system does not tell is none, never an empty name or a zero.
    auto known = [](auto fact) {
        return fact == decltype(fact){} ? std::nullopt : std::optional(std::move(fact));
    };
    auto& facts = *system.facts;
    DeviceSpecs specs{.os = known(facts.system_name()),
                      .cpu = known(facts.processor()),
                      .cores = known(facts.processor_threads()),
                      .ram = known(facts.memory())};
    for (auto& card : facts.graphics())
        specs.gpus.push_back({std::move(card.name), card.memory});
    for (auto& disk : facts.disks())
        specs.disks.push_back({std::move(disk.name), disk.size, disk.free});
    return specs;
}

}
