#include "base/digest.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace pexlo {

// The example of FIPS 180-4.
TEST(Digest, IsSha256)
{
    EXPECT_EQ(hex_lower(sha256("abc")), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

}
