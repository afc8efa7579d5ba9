#include "base/log.h"

#include <string>

#include <unistd.h>

#include "base/time.h"

namespace pexlo {

void write_log_line(std::string_view level, std::string_view message)
{
    auto line = fmt::format("{} {}: {}\n", unix_to_rfc3339_utc(now_unix_secs()), level, message);
    // One write a line, so that lines of several threads do not mix.
    [[maybe_unused]] auto written = write(STDERR_FILENO, line.data(), line.size());
}

}
