#include "library/play/shop_build.h"

#include <algorithm>

#include "base/files.h"
#include "base/text.h"
#include "platform/drives.h"
#include "platform/pc_path.h"
#include "platform/processes.h"
#include "platform/program_file.h"

namespace pexlo {

namespace {

// True when nothing on the way from the folder to the file leads out of the folder. The folder itself may be
// a link: people keep their games on other disks.
bool stays_inside(const Platform& system, const PcPath& folder, std::string_view path)
{
    auto place = folder, way = join("", path);
    return std::ranges::all_of(split(way, '\\'), [&](std::string_view part) {
        if (part.empty())
            return true;
        place = join(place, part);
        auto native = system.drives->to_native(place);
        std::error_code error;
        return native && part != ".." && !std::filesystem::is_symlink(*native, error);
    });
}

}

Result<> start_installed_build(const Platform& system, const InstalledBuild& build)
{
    if (!stays_inside(system, build.path, build.exe) || !stays_inside(system, build.path, build.workdir))
        return said("Something in the game's folder points somewhere else, so Pexlo did not start it.");
    auto program = join(build.path, build.exe);
    if (system.program_file->wants_administrator(program))
        return said("This game asks for administrator rights, which Pexlo does not give a game.");

    auto folder = build.workdir.empty() ? PcPath(parent_folder(program)) : join(build.path, build.workdir);
    auto started = system.processes->start(program, build.args, folder);
    if (started || started.error().kind() == Error::Kind::Said)
        return started;
    if (started.error().message() == "missing")
        return said("A file of the game is missing. Repair it from the Store page.");
    return said("The system could not start that game.");
}

}
