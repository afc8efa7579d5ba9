// The downloaded video programs in their folder.
#pragma once

#include "base/files.h"
#include "platform/video_tools.h"

namespace pexlo {

// `program` is the file without which it is of no use. Another version's component counts as missing.
bool component_is_installed(const VideoComponent& component, std::string_view program, const Path& folder);

// Nothing but the archive with the component's digest is opened. After a failure, what was there stands.
Result<> unpack_component(const VideoComponent& component, std::string_view program, std::string_view archive,
                          const Path& folder);

}
