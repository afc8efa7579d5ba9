// The Linux side of each service.
#pragma once

#include <memory>

#include "base/files.h"
#include "platform/platform.h"

namespace pexlo {

// Declares the functions that make the Linux implementations and hand them out as the platform's
// interfaces, so that a caller need not know the classes behind them. The parameters set the order
// of the calls: drives come first, since processes, the program file and the system facts take
// them, and processes come before sound. VideoTools is declared by name alone, which is enough to
// return a shared pointer to it.
class VideoTools;

std::shared_ptr<Folders> linux_folders();
std::shared_ptr<Drives> linux_drives(const Path& pc);
std::shared_ptr<Registry> linux_registry(const Path& pc);
std::shared_ptr<Processes> linux_processes(const Path& pc, std::shared_ptr<Drives> drives);
std::shared_ptr<Children> linux_children();
std::shared_ptr<VideoTools> linux_video_tools();
std::shared_ptr<Sound> linux_sound(std::shared_ptr<Processes> processes);
std::shared_ptr<ProgramFile> linux_program_file(std::shared_ptr<Drives> drives);
std::shared_ptr<SystemFacts> linux_system_facts(std::shared_ptr<Drives> drives);
std::shared_ptr<Desktop> linux_desktop();
std::shared_ptr<GlobalKeys> linux_global_keys();
std::shared_ptr<Input> linux_input();
std::shared_ptr<Clipboard> linux_clipboard();
std::shared_ptr<Accessibility> linux_accessibility();
std::shared_ptr<Screens> linux_screens();
std::shared_ptr<SingleInstance> linux_single_instance(const Path& data);
std::shared_ptr<LocalSockets> linux_local_sockets(const Path& runtime);
std::shared_ptr<Opener> linux_opener(const Path& home);
std::shared_ptr<Autostart> linux_autostart(const Path& home);
std::vector<Browser> linux_browsers(const Path& home);
std::shared_ptr<Network> linux_network(const Path& root = "/");
std::shared_ptr<SecretStore> linux_secret_store(const Path& folder); // of the program's own files

}
