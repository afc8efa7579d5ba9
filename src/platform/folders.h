#pragma once

#include <string_view>

#include "base/files.h"

namespace pexlo {

// Where things of this user lie.
class Folders {
public:
    virtual ~Folders() = default;
    virtual Path data() const = 0; // the program's own, "net.pexlo.desktop" in the user's data folder
    virtual Path home() const = 0;
    virtual Path downloads() const = 0;
    virtual Path videos() const = 0;
    virtual Path screenshots() const = 0; // the desktop's own
    virtual Path runtime() const = 0;     // for sockets: only this user's, emptied when the session ends

    // Notes with a saved file that it came from elsewhere, where the file system can.
    virtual void mark_as_downloaded(const Path&, std::string_view /*origin*/) const {}
};

}
