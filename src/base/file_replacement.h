// replace_file for a content that comes piece by piece, or must be ready before it may take its place.
#pragma once

#include "base/files.h"

namespace pexlo {

// Writes NAME.tmp. Unless it was finished, that goes with this object and the old file stands.
class FileReplacement {
public:
    explicit FileReplacement(Path path);
    ~FileReplacement();
    FileReplacement(const FileReplacement&) = delete;

    Result<> append(std::string_view bytes);
    Result<> finish(); // flushed and renamed

private:
    Path path_, beside_;
    int descriptor_ = -1;
    int failure_ = 0; // the system's reason, from the first failure on
};

}
