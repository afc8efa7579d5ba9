// Small pictures of clips and screenshots, as JPEG.
#pragma once

#include <semaphore>

#include "clips/encoder/encoder.h"

namespace pexlo {

// Of a picture, or of a video's second second; at most that wide.
std::optional<Bytes> make_thumbnail(Encoder& encoder, const Path& file, int width);

// Each is made once for a file as it is.
class Thumbnails {
public:
    Thumbnails(Encoder& encoder, Path folder) : encoder_(encoder), folder_(std::move(folder)) {}

    Result<Bytes> of(const Path& clip, int width);

private:
    Encoder& encoder_;
    const Path folder_;
    std::counting_semaphore<> makers_{4}; // a page asks for hundreds at once
};

}
