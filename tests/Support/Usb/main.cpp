#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <unistd.h>

/// The mocked system must be there before the program starts.
int main(int count, char** arguments) {
    constexpr const char* kMock = "libumockdev-preload.so.0";
    const char* const preloaded = std::getenv("LD_PRELOAD");
    if (!preloaded || !std::strstr(preloaded, kMock)) {
        ::setenv("LD_PRELOAD", kMock, 1);
        ::setenv("ASAN_OPTIONS", "verify_asan_link_order=0", 1);
        ::execv("/proc/self/exe", arguments);
        return 1;
    }
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
