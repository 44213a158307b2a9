#pragma once

#include "Api/Devices/DMResult.h"
#include "DeviceManager/Model/SOL.h"
#include "DeviceManager/Model/SOS.h"

#include <cstdint>
#include <filesystem>
#include <string>

/// The modules that the installed-devices file names for products.

/// Returns the absolute path of a module file, or an empty text when it does not exist. A relative name is
/// looked up in the framework's folders only, and an absolute one is used as it is. ".dll" stands for ".so".
std::string get_dll_name(const std::filesystem::path& name);
/// Looks in `pluginFolder` in place of the folder of the device plug-ins.
std::string get_dll_name(const std::filesystem::path& name, const std::filesystem::path& pluginFolder);

/// Unloads the product's module from `modules`. Returns DM_RESULT_SUCCESS also when the product has no
/// module, DM_RESULT_FAIL when the module refuses, and DM_RESULT_NOT_FOUND for a product without an
/// installed-devices entry.
DMResult UnloadDeviceModule(SOS<SOL_Device>& modules, int productId);

/// Writes the version text of the product's module, cut to `size` - 1 characters, or "0" when it has none.
/// Returns DM_RESULT_NOT_FOUND for a product without an installed-devices entry.
DMResult GetDeviceModuleVersion(int productId, int32_t size, char* version);
