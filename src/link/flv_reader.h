#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pexlo {

// Cuts the encoder's output into pictures. It comes as FLV because that tells each one's length: in bare
// H.264 a picture is known to be whole only when the next begins.
class FlvReader {
public:
    // The pictures that these bytes complete, with start codes; a key picture brings its parameters along.
    std::vector<std::string> add(std::string_view bytes);

private:
    void read_parameters(std::string_view record);

    std::string pending_, parameters_;
    bool begun_ = false;
};

}
