/*
 * Checks that a secret leaves no copy of its bytes in the heap after a trip through JSON and back.
 * The test fills the secret with one repeated byte, converts the record in an inner scope, and
 * then searches the process's own heap for that byte.
 */
#include "base/secret.h"

#include <fstream>
#include <unistd.h>

#include <gmock/gmock.h>

#include "base/record.h"

namespace pexlo {

namespace {

struct Login {
    Secret password;
    std::string notes;
    RECORD(Login, password, notes)
};

// Whether the heap holds a run of this byte anywhere, freed or not.
bool heap_holds_run_of(char byte)
{
    std::ifstream mappings("/proc/self/maps");
    std::string line;
    while (std::getline(mappings, line) && !line.ends_with("[heap]")) {
    }
    // The line begins with "start-end" in hexadecimal, and stoull stops at the '-', so this is
    // where the heap starts.
    const auto* place = reinterpret_cast<const volatile char*>(std::stoull(line, nullptr, 16));
    int run = 0;
    for (const void* end = sbrk(0); place != end && run < 24; ++place)
        run = *place == byte ? run + 1 : 0;
    return run == 24;
}

TEST(Secret, LeavesNothingInFreedMemoryWhenARecordIsReadAndWritten)
{
#ifdef SANITIZED
    GTEST_SKIP() << "the sanitizers have a heap of their own";
#endif
    {
        Login login{Secret(std::string(300, '~')), std::string(2000, 'n')};
        // Proves that the search finds a living secret; without it the last check could pass for
        // nothing.
        ASSERT_TRUE(heap_holds_run_of('~'));
        auto text = to_json(login);
        EXPECT_TRUE(from_json<Login>(text) == login);
        EXPECT_TRUE(from_json<Login>(read_json(text)) == login);
        EXPECT_FALSE(from_json<Login>(text.substr(0, 200)));
    }
    EXPECT_FALSE(heap_holds_run_of('~'));
}

}

}
