#pragma once

#include "base/guarded.h"
#include "platform/clipboard.h"

namespace pexlo {

class FakeClipboard final : public Clipboard {
public:
    Result<> copy_file(const Path& file) override
    {
        content.set("file://" + file.string());
        return {};
    }
    Result<> copy_secret(const Secret& text) override
    {
        content.set(std::string(text.reveal()));
        return {};
    }
    void take_back(const Secret& text) override
    {
        /* The lock lasts through the comparison and the clearing, so anything else copied in the
           meantime is left alone. */
        if (auto held = content.lock(); *held == text.reveal())
            held->clear();
    }

    Guarded<std::string> content;
};

}
