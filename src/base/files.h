// The program's own files. Paths are the system's native ones.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

namespace pexlo {

using Path = std::filesystem::path;

// None when there is no such file, when it does not read, or when it is larger than the limit.
std::optional<std::string> read_file(const Path& path, std::size_t limit = 1u << 30);

// Written beside, flushed and renamed: after a crash the old file or the new one is there, whole. Only the
// user may read it. Missing folders are made.
Result<> replace_file(const Path& path, std::string_view content);

// Writes a file under a name that nothing has yet: false when it is taken. A failure leaves nothing behind.
Result<bool> create_file(const Path& path, std::string_view content);

// Keeps a file that does not read as NAME.bad, so that the next save does not lose it.
void keep_as_bad(const Path& path);

// Deletes itself and all it holds when it goes.
class TemporaryFolder {
public:
    TemporaryFolder();
    ~TemporaryFolder();
    TemporaryFolder(const TemporaryFolder&) = delete;

    const Path& path() const { return path_; }
    Path operator/(std::string_view name) const { return path_ / name; }

private:
    Path path_;
};

}
