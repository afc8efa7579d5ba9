// What the person pastes. Pages copy their texts themselves; this is for what never reaches a page.
#pragma once

#include "base/files.h"
#include "base/secret.h"

namespace pexlo {

class Clipboard {
public:
    virtual ~Clipboard() = default;

    // As a file manager copies it: pasting into a chat attaches the file.
    virtual Result<> copy_file(const Path& file) = 0;

    // Marked so that clipboard histories leave it out.
    virtual Result<> copy_secret(const Secret& text) = 0;
    // Empties the clipboard if it holds this text. Comparing and emptying are one step: what the person
    // copies at that very moment stays.
    virtual void take_back(const Secret& text) = 0;
};

}
