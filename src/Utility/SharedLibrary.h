#pragma once

#include <cstdint>
#include <filesystem>

/// A library opened at run time: plug-ins, device modules. Its owner is the caller of the loading function,
/// who ends it with one of the last two functions and nothing else. None of these functions takes a null
/// library.
struct SharedLibrary;

/// "x.dll" becomes "x.so"; any other path comes back as it is.
std::filesystem::path MangleSharedLibraryFileName(std::filesystem::path path);

/// Loads the mangled path. Callers pass mode 2: all symbols are resolved while the library opens.
/// Null, after an error line in the log, when it cannot be opened.
SharedLibrary* LoadSharedLibrary(const std::filesystem::path& path, int32_t mode);
SharedLibrary* LoadSharedLibraryRaw(const std::filesystem::path& path, int32_t mode);
SharedLibrary* CreateSharedLibraryFromHandle(void* handle);

/// Returns the address of an exported symbol, or null when the library itself has none of that name.
void* GetFunction(SharedLibrary* library, const char* name);

/// Closes and destroys, also when the loader reports a failure; answers the loader's result, 0 for success.
int FreeSharedLibrary(SharedLibrary* library);
/// Destroys only the object: the library's code stays in memory until the program ends.
void LeaveSharedLibraryOpen(SharedLibrary* library);
