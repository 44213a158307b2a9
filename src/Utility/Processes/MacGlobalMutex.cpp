#include "Utility/Processes/MacGlobalMutex.h"

#include "Platform/Users.h"
#include "Portico/Clock.h"
#include "Utility/Installation/TesselFrameworkUtil.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <utility>

namespace Corvex {

using namespace std::chrono_literals;

MacGlobalMutex::~MacGlobalMutex() {
    release();
}

void MacGlobalMutex::release() {
    if (m_file >= 0) close(std::exchange(m_file, -1));
}

bool MacGlobalMutex::InitWithName(const std::string& name) {
    release();
    if (const std::filesystem::path folder = Platform::meetingFolder(); !folder.empty())
        m_file = open((folder / name).c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, S_IRUSR | S_IWUSR);
    if (m_file < 0 || flock(m_file, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return true;
    release();
    return false;
}

std::unique_ptr<MacGlobalMutex> takeSingleInstanceGuard() {
    const std::string name =
        "Global\\BDA8E61F-CF29-4b7a-95B5-2CC7D1EFA5E6" + TesselFrameworkUtil::instance().programName();
    auto guard = std::make_unique<MacGlobalMutex>();
    const Platform::TimePoint deadline = Platform::now() + 1s;
    while (!guard->InitWithName(name)) {
        if (Platform::now() >= deadline) return nullptr;
        Platform::sleepFor(50ms);
    }
    return guard;
}

} // namespace Corvex
