#pragma once

#include <cstdint>
#include <filesystem>

/// A library opened at run time: plug-ins, device modules. Its owner is the caller of the loading function,
/// who ends it with `FreeSharedLibrary` or `LeaveSharedLibraryOpen` and in no other way. None of these
/// functions takes a null library.
struct SharedLibrary;

/// "x.dll" becomes "x.so"; any other path comes back as it is.
std::filesystem::path MangleSharedLibraryFileName(std::filesystem::path path);

/// Loads the library at the path that `MangleSharedLibraryFileName` gives. `mode` goes to `dlopen`; callers
/// pass 2 (RTLD_NOW), which resolves all symbols at once. Returns null, and logs an error, when the library
/// cannot be opened.
SharedLibrary* LoadSharedLibrary(const std::filesystem::path& path, int32_t mode);
SharedLibrary* LoadSharedLibraryRaw(const std::filesystem::path& path, int32_t mode);
SharedLibrary* CreateSharedLibraryFromHandle(void* handle);

/// Returns the address of an exported symbol, or null when the library itself has none of that name.
void* GetFunction(SharedLibrary* library, const char* name);

/// Closes the library and destroys the object, even when closing fails. Returns the result of `dlclose`,
/// which is 0 on success.
int FreeSharedLibrary(SharedLibrary* library);
/// Destroys only the object: the library's code stays in memory until the program ends.
void LeaveSharedLibraryOpen(SharedLibrary* library);
