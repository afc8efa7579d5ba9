// Installing for this user, and removing what that wrote. Failures are sentences.
#pragma once

#include <functional>

#include "base/files.h"
#include "platform/platform.h"
#include "records/setup.h"

namespace pexlo {

using ProgressSink = std::function<void(const SetupProgress&)>;

bool is_installed_copy(const Path& program);

// Each gives the installed program. An update leaves shortcuts and settings as they are.
Result<Path> run_install(const Platform& system, const SetupOptions& options, std::string_view icon_png,
                         const ProgressSink& report);
Result<Path> run_update(const Platform& system, std::string_view icon_png, const ProgressSink& report);

// The vault, clips, message keys, games and saves stay either way.
enum class History { Keep, Wipe };
Result<> run_uninstall(const Platform& system, const Path& folder, History history,
                       const ProgressSink& report);

// Removing is done by a copy in a private temporary folder, which takes that folder with it when it ends.
Result<> start_uninstall_copy(const Platform& system, bool quiet);
void delete_uninstall_copy(const Path& program); // a program that lies elsewhere stays

}
