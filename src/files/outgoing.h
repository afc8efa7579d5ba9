#pragma once

#include <string>

#include "base/files.h"

namespace pexlo {

// A file on its way to somebody.
struct OutgoingFile {
    std::string name, content;
};

enum class SentAs { Attachment, Clip };

// The whole file. One that is missing is rejected(404); one that nobody could send says why.
Result<OutgoingFile> read_outgoing(const Path& path, SentAs sent_as);

}
