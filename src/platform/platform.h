// Everything that the program needs of the operating system, in the program's own words. linux/ is the real
// thing, fake/ is for tests; another system is one more folder.
#pragma once

#include <memory>
#include <vector>

#include "platform/browser.h"

namespace pexlo {

class Accessibility;
class Autostart;
class Children;
class Clipboard;
class Desktop;
class Dialogs;
class Drives;
class Folders;
class Gamepads;
class GlobalKeys;
class Input;
class Installation;
class LocalSockets;
class Network;
class Opener;
class Processes;
class ProgramFile;
class Registry;
class Screens;
class SecretStore;
class SingleInstance;
class Sound;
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
    std::shared_ptr<Children> children;
    std::shared_ptr<Sound> sound;
    std::shared_ptr<Screens> screens;
    std::shared_ptr<GlobalKeys> keys;
    std::shared_ptr<Input> input;
    std::shared_ptr<Gamepads> gamepads;
    std::shared_ptr<Accessibility> accessibility;
    std::shared_ptr<Clipboard> clipboard;
    std::shared_ptr<LocalSockets> sockets;
    std::shared_ptr<Installation> installation;
    std::vector<Browser> browsers; // that the program knows how to capture
};

// The system that the program runs on.
Platform this_system();

}
