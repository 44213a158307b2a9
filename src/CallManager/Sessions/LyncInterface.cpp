#include "CallManager/Sessions/LyncInterface.h"

#include "Base/Trace.h"
#include "Utility/Installation/SharedLibrary.h"

#include <dlfcn.h>

#include <filesystem>

namespace {

using InitFunction = int32_t(ISessionManager*, ISessionManagerInt*);
using ExitFunction = int32_t();

SharedLibrary* findLibrary(const std::string& folder) {
    std::error_code unreadable;
    for (const auto& entry : std::filesystem::directory_iterator(folder, unreadable)) {
        if (!entry.is_regular_file() || entry.path().extension() != ".dll") continue;
        SharedLibrary* const library = LoadSharedLibrary(entry.path(), RTLD_NOW);
        if (!library) continue;
        if (GetFunction(library, "InitLyncInterface") && GetFunction(library, "ExitLyncInterface"))
            return library;
        FreeSharedLibrary(library);
    }
    return nullptr;
}

} // namespace

void LyncInterface::load(const std::string& folder, ISessionManager* sessionManager,
                         ISessionManagerInt* sessionManagerInt) {
    FUNCLOG;
    if (m_library) return;
    std::error_code missing;
    if (!std::filesystem::is_directory(folder, missing)) {
        LOG_INFO("Destination folder for Lync Interface not found!");
        return;
    }
    LOG_INFO("Lync interface destination folder is " + folder);
    m_library = findLibrary(folder);
    if (!m_library) return;

    const auto init = reinterpret_cast<InitFunction*>(GetFunction(m_library, "InitLyncInterface"));
    if (init(sessionManager, sessionManagerInt) == 0)
        LOG_INFO("Lync interface successfuly initialized!");
    else
        LOG_INFO("Lync interface initialization failed!");
}

void LyncInterface::exit(bool keepLibrary) {
    FUNCLOG;
    if (!m_library) return;
    const auto exit = reinterpret_cast<ExitFunction*>(GetFunction(m_library, "ExitLyncInterface"));
    const int32_t result = exit();
    if (result != 0) LOG_INFO("Failed to exit Lync Interface Module, return code : %d", result);
    if (keepLibrary || result != 0)
        LeaveSharedLibraryOpen(m_library);
    else
        FreeSharedLibrary(m_library);
    m_library = nullptr;
}
