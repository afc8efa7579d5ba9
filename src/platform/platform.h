// Everything that the program needs of the operating system, in the program's own words. linux/ is the real
// thing, fake/ is for tests; another system is one more folder.
#pragma once

#include <memory>
#include <vector>

#include "platform/browser.h"

namespace pexlo {

class Autostart;
class Desktop;
class Dialogs;
class Drives;
class Folders;
class Network;
class Opener;
class Processes;
class ProgramFile;
class Registry;
class SecretStore;
class SingleInstance;
class SystemFacts;

struct Platform {
    std::shared_ptr<Folders> folders;
    std::shared_ptr<Drives> drives;
    std::shared_ptr<Registry> registry;
    std::shared_ptr<Processes> processes;
    std::shared_ptr<Desktop> desktop;
    std::shared_ptr<Opener> opener;
    std::shared_ptr<Dialogs> dialogs;
    std::shared_ptr<SecretStore> secrets;
    std::shared_ptr<Autostart> autostart;
    std::shared_ptr<SystemFacts> facts;
    std::shared_ptr<ProgramFile> program_file;
    std::shared_ptr<SingleInstance> single_instance;
    std::shared_ptr<Network> network;
    std::vector<Browser> browsers; // that the program knows how to capture
};

// The system that the program runs on.
Platform this_system();

}
