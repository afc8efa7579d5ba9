/*
 * Checks is_container by path: drives, the empty path and shared names are containers, while "bin"
 * is one only below certain parents.
 */
#include "library/containers.h"

#include <gtest/gtest.h>

#include "platform/fake/fake_platform.h"

namespace pexlo {

TEST(Containers, AreKnownByTheirNames)
{
    FakeSystem pc;
    for (auto path :
         {"C:\\", "C:\\Users\\me\\Downloads\\", "D:/Games", "C:\\Program Files (x86)", "", "Z:\\usr\\bin"})
        EXPECT_TRUE(is_container(pc.platform(), path)) << path;
    for (auto path : {"D:\\Games\\Foo", "D:\\Foo\\bin"})
        EXPECT_FALSE(is_container(pc.platform(), path)) << path;
}

}
