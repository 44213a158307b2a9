#pragma once

#include <memory>
#include <string>

namespace Corvex {

/// A name that only one of the user's processes can hold. It is given up with this object, or when the
/// process ends in any way; programs that the process starts do not inherit it.
class MacGlobalMutex {
public:
    MacGlobalMutex() = default;
    ~MacGlobalMutex();
    MacGlobalMutex(const MacGlobalMutex&) = delete;
    MacGlobalMutex& operator=(const MacGlobalMutex&) = delete;

    /// Gives up the name held so far and locks the file of this name in Platform::meetingFolder(). Returns
    /// false only when somebody else holds it: a system that cannot lock keeps nobody from running.
    bool InitWithName(const std::string& name);

private:
    void release();

    int m_file = -1;
};

/// Makes this process the user's one copy of the product. Returns null when another copy still runs after a
/// second; one that has just been killed needs a moment to let go.
std::unique_ptr<MacGlobalMutex> takeSingleInstanceGuard();

} // namespace Corvex
