// For tests: a system that has no thread left to give.
#pragma once

#include <gtest/gtest.h>
#include <pthread.h>

namespace pexlo {

// New threads would need more room than there is.
class NoFurtherThreads {
public:
    NoFurtherThreads()
    {
        pthread_getattr_default_np(&usual_);
        auto huge = usual_;
        pthread_attr_setstacksize(&huge, std::size_t{1} << 47);
        EXPECT_EQ(pthread_setattr_default_np(&huge), 0);
    }
    ~NoFurtherThreads() { pthread_setattr_default_np(&usual_); }
    NoFurtherThreads(const NoFurtherThreads&) = delete;

private:
    pthread_attr_t usual_;
};

}
