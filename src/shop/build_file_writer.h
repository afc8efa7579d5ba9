// Writes a new file of a staged build. Unlike the program's own files it is for others to read as well, has
// no second name that another file of the build might bear, and may be so large that one flush at its end
// could not be waited for.
#pragma once

#include <cstdint>

#include "base/files.h"

namespace pexlo {

class BuildFileWriter {
public:
    explicit BuildFileWriter(const Path& path);
    ~BuildFileWriter();
    BuildFileWriter(const BuildFileWriter&) = delete;

    Result<> append(std::string_view bytes);
    Result<> finish(); // it is on the disk

private:
    int descriptor_;
    std::error_code failure_;
    std::uint64_t unflushed_ = 0;
};

Result<> make_folders(const Path& folder);
std::unexpected<Error> not_written(std::error_code reason);

}
