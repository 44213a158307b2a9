#include "Utility/Processes/MacGlobalMutex.h"

#include "Portico/Clock.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Installation/TesselFrameworkUtil.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <utility>

namespace Corvex {
namespace {

using namespace std::chrono_literals;

int openIn(const std::filesystem::path& folder, const std::string& name) {
    if (!folder.is_absolute()) return -1;
    return open((folder / name).c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, S_IRUSR | S_IWUSR);
}

} // namespace

MacGlobalMutex::~MacGlobalMutex() {
    release();
}

void MacGlobalMutex::release() {
    if (m_file >= 0) close(std::exchange(m_file, -1));
}

bool MacGlobalMutex::InitWithName(const std::string& name) {
    release();
    if (const char* const folder = std::getenv("XDG_RUNTIME_DIR")) m_file = openIn(folder, name);
    // Anybody could take a name in a shared folder first, and so switch the guard off.
    std::string ownFolder;
    if (m_file < 0 && PathUtils::getUserAppDataDirectory(ownFolder) == 0) m_file = openIn(ownFolder, name);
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
