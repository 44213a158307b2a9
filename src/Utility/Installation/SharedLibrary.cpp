#include "Utility/Installation/SharedLibrary.h"

#include "Portico/LogWriter.h"

#include <dlfcn.h>
#include <iomanip>
#include <link.h>
#include <memory>
#include <sstream>

struct SharedLibrary {
    void* const handle;
};

std::filesystem::path MangleSharedLibraryFileName(std::filesystem::path path) {
    if (path.extension() == ".dll") path.replace_extension(".so");
    return path;
}

SharedLibrary* LoadSharedLibrary(const std::filesystem::path& path, int32_t mode) {
    return LoadSharedLibraryRaw(MangleSharedLibraryFileName(path), mode);
}

SharedLibrary* LoadSharedLibraryRaw(const std::filesystem::path& path, int32_t mode) {
    if (void* const handle = dlopen(path.c_str(), mode)) return CreateSharedLibraryFromHandle(handle);
    const char* const reason = dlerror();
    std::ostringstream message;
    message << "open library " << std::quoted(path.string(), '"', '&')
            << " dlopen error: " << (reason ? reason : "") << '\n';
    LogWriter_error(message.str().c_str(), "LoadSharedLibraryRaw", "<>");
    return nullptr;
}

SharedLibrary* CreateSharedLibraryFromHandle(void* handle) {
    return new SharedLibrary{handle};
}

void* GetFunction(SharedLibrary* library, const char* name) {
    void* const address = dlsym(library->handle, name);
    // `dlsym` also searches the library's dependencies, and the framework has a module's entry points too.
    Dl_info symbol{};
    link_map* owner = nullptr;
    link_map* own = nullptr;
    if (!address || !dladdr1(address, &symbol, reinterpret_cast<void**>(&owner), RTLD_DL_LINKMAP) ||
        dlinfo(library->handle, RTLD_DI_LINKMAP, &own) != 0)
        return nullptr;
    return owner == own ? address : nullptr;
}

int FreeSharedLibrary(SharedLibrary* library) {
    const std::unique_ptr<SharedLibrary> owner(library);
    return dlclose(library->handle);
}

void LeaveSharedLibraryOpen(SharedLibrary* library) {
    delete library;
}
