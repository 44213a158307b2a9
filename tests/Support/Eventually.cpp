#include "tests/Support/Eventually.h"

#include <thread>

namespace {

using namespace std::chrono_literals;

bool holdsWithin(std::chrono::seconds limit, const std::function<bool()>& condition) {
    const auto deadline = std::chrono::steady_clock::now() + limit;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        std::this_thread::sleep_for(5ms);
    }
    return true;
}

} // namespace

bool eventually(const std::function<bool()>& condition) {
    return holdsWithin(kWaitLimit, condition);
}

bool patiently(const std::function<bool()>& condition) {
    return holdsWithin(3min, condition);
}
