/*
 * Builds the Linux services and gathers them in one Platform. Many are made from earlier ones, so
 * the order of the lines is part of the logic: the folders come first because others take their
 * paths, the drives precede the processes, and the processes precede the sound. A line moved above
 * one it reads from would be handed a service that isn't set yet.
 */
#include "platform/folders.h"
#include "platform/linux/gamepads.h"
#include "platform/linux/installation.h"
#include "platform/linux/pc_folder.h"
#include "platform/linux/services.h"

namespace pexlo {

Platform this_system()
{
    Platform system;
    system.folders = linux_folders();
    system.secrets = linux_secret_store(system.folders->data());
    system.network = linux_network();
    system.sockets = linux_local_sockets(system.folders->runtime());

    // Drives, registry and processes all get this same value, so they agree on one PC folder.
    auto pc = pc_folder(system.folders->home());
    system.drives = linux_drives(pc);
    system.registry = linux_registry(pc);
    system.processes = linux_processes(pc, system.drives);
    system.children = linux_children();
    system.sound = linux_sound(system.processes);
    system.program_file = linux_program_file(system.drives);
    system.facts = linux_system_facts(system.drives);
    system.desktop = linux_desktop();
    system.keys = linux_global_keys();
    system.screens = linux_screens();
    system.opener = linux_opener(system.folders->home());
    system.input = linux_input();
    system.gamepads = linux_gamepads();
    system.clipboard = linux_clipboard();
    system.accessibility = linux_accessibility();
    system.autostart = linux_autostart(system.folders->home());
    system.installation = linux_installation(*system.folders, system.children);
    system.browsers = linux_browsers(system.folders->home());
    system.single_instance = linux_single_instance(system.folders->data());
    return system;
}

}
