#pragma once

#include "Api/Devices/DevicePath.h"
#include "Api/Devices/ReportCaps.h"
#include "Portico/Export.h"

#include <memory>
#include <string>
#include <vector>

/// The part of the framework's HID access layer that update modules call, as a module opens no HID bus of its
/// own. DeviceManager/HID/HidAccess.h tells the contract. A result of 0 is success.

struct HIDAL_Device;
struct HIDAL_Parser;
enum HIDAL_res : int;

TESSEL_API std::vector<std::wstring> hidal_get_all_paths();
TESSEL_API std::vector<std::wstring> csr_get_all_paths();
TESSEL_API uint32_t hidal_private_get_location_id(const std::wstring& path);

TESSEL_API HIDAL_Device* hidal_open(const wchar_t* path);
TESSEL_API void hidal_close(HIDAL_Device* device);
TESSEL_API HIDAL_res hidal_write_output(HIDAL_Device* device, const uint8_t* report, int32_t length);
TESSEL_API HIDAL_res hidal_write_feature(HIDAL_Device* device, const uint8_t* report, int32_t length);

TESSEL_API std::shared_ptr<HIDAL_Parser> hidal_get_parser(HIDAL_Device* device);
TESSEL_API HIDAL_res hidal_get_device_capabilities(HIDAL_Parser* parser, DeviceCaps* caps);
TESSEL_API HIDAL_res hidal_set_value(HIDAL_Parser* parser, ReportType type, uint16_t usagePage,
                                     uint16_t usage, uint32_t value, uint8_t* report, uint32_t length);
