#pragma once

#include "Api/Devices/DevicePath.h"
#include "Api/Devices/ReportCaps.h"
#include "DeviceManager/HID/IDeviceNotification.h"
#include "DeviceManager/HID/IReportReader.h"
#include "Portico/Export.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

/// The system's only door to HID devices. Any thread may call any of it at any time; nothing throws.
///
/// A device is named by its path text, "HID_Device:vid_047f_pid_0abc_lid_1a_pu_03_pup_65440" (vendor, product
/// and location in hexadecimal, usage and usage page in decimal). Everybody who opens a path gets the same
/// `HIDAL_Device` and closes it once. While it is held it survives unplugging: calls fail then, and work
/// again when the device is back.
///
/// Report buffers always begin with the report id, 0 where the device has none.

struct HIDAL_Device; ///< an open device; the layer owns it
struct HIDAL_Parser; ///< an open device's report descriptor; outlives the device

enum HIDAL_res : int {
    HIDAL_OK = 0,
    HIDAL_ERROR = 1,
    HIDAL_INVALID_PARSER = 2,
    HIDAL_INVALID_REPORT_LENGTH = 3,
    HIDAL_INCOMPATIBLE_REPORT_ID = 4,
    HIDAL_BUFFER_TOO_SMALL = 5,
    HIDAL_USAGE_NOT_FOUND = 6,
    HIDAL_VALUE_OUT_OF_RANGE = 7,
    HIDAL_BUTTON_NOT_PRESSED = 8,
    HIDAL_NULL = 9,
    HIDAL_BAD_LOG_PHY_VALUES = 10,
    HIDAL_INTERNAL_ERROR = 11,
    HIDAL_NOT_VALUE_ARRAY = 12,
    HIDAL_IS_VALUE_ARRAY = 13,
    HIDAL_DATA_INDEX_NOT_FOUND = 14,
    HIDAL_DATA_INDEX_OUT_OF_RANGE = 15,
    HIDAL_REPORT_DOES_NOT_EXIST = 16,
    HIDAL_NOT_IMPLEMENTED = 17,
    HIDAL_NO_SUCH_DEVICE = 18,
    HIDAL_NO_SUCH_DEVICE_ATTRIBUTE = 19,
    HIDAL_CRC_ERROR = 20,
    HIDAL_INVALID_USER_BUFFER = 21,
    HIDAL_INVALID_MEMORY_ACCESS = 22,
    HIDAL_DEVICE_NOT_CONNECTED = 23,
    HIDAL_INVALID_PARAMETER = 24,
    HIDAL_DEVICE_NOT_FUNCTIONING = 25,
};

/// Returns the result's text for the log, or "Unknown HIDAL_res" for a value without a name.
TESSEL_API const char* hidal_result_text(HIDAL_res result);

struct HID_Info {
    uint16_t VendorID = 0;
    uint16_t ProductID = 0;
    uint16_t VersionNumber = 0;
};

struct Product_Info {
    std::wstring productName;
    std::wstring manufacturerName;
    std::wstring serialNumber;
};

// --- The layer and its watcher -----------------------------------------------------------------------------

/// Returns 0 on success or when the layer is already running, and -1 when the watcher cannot start.
TESSEL_API int hidal_init();
/// Detaches every device and ends the watcher. Calls on devices that callers still hold fail from then on;
/// they must still be closed.
TESSEL_API void hidal_deinit();

/// These make a new listener of HID devices, of CSR chips in update mode, or of raw USB devices.
TESSEL_API std::unique_ptr<IDeviceNotification> hidal_make_notificator();
TESSEL_API std::unique_ptr<IDeviceNotification> csr_make_notificator();
TESSEL_API std::unique_ptr<IDeviceNotification> usbraw_make_notificator();
/// Returns the layer's own HID listener, which starts on first use, or null before `hidal_init`. Never delete
/// it.
TESSEL_API IDeviceNotification* hidal_get_device_notifier();

/// Like `hidal_get_all_paths`, for the other kinds of device.
TESSEL_API std::vector<std::wstring> csr_get_all_paths();
TESSEL_API std::vector<std::wstring> usbraw_get_all_paths();

// --- Devices -----------------------------------------------------------------------------------------------

/// Returns null when there is no such device or it cannot be used. May take seconds.
TESSEL_API HIDAL_Device* hidal_open(const wchar_t* path);
TESSEL_API void hidal_close(HIDAL_Device* device);

TESSEL_API HIDAL_res hidal_get_attributes(HIDAL_Device* device, HID_Info* info);
TESSEL_API HIDAL_res hidal_get_product_info(HIDAL_Device* device, Product_Info* info);
/// These return an empty text when the device is gone or has no such text. `hidal_get_physical_descriptor`
/// and `hidal_get_device_string` always return an empty text.
TESSEL_API std::wstring hidal_get_product_name(HIDAL_Device* device);
TESSEL_API std::wstring hidal_get_manufacturer_name(HIDAL_Device* device);
TESSEL_API std::wstring hidal_get_serial_number(HIDAL_Device* device);
TESSEL_API std::wstring hidal_get_physical_descriptor(HIDAL_Device* device);
TESSEL_API std::wstring hidal_get_device_string(HIDAL_Device* device, int index);
TESSEL_API std::wstring hidal_get_path(HIDAL_Device* device);
TESSEL_API std::shared_ptr<HIDAL_Parser> hidal_get_parser(HIDAL_Device* device);
/// Returns null once everybody has closed the device.
TESSEL_API HIDAL_Device* hidal_get_device(HIDAL_Parser* parser);
TESSEL_API uint32_t hidal_get_number_of_input_buffers(HIDAL_Device* device);
TESSEL_API HIDAL_res hidal_set_number_of_input_buffers(HIDAL_Device* device, uint32_t number);

/// Returns a new reader of the open device with that path, or null when it is not open or the length is 0.
TESSEL_API std::shared_ptr<IReportReader> GetReportReader(const std::wstring& path,
                                                          uint16_t inputReportLength);

/// On a reader's thread, it returns the number of the input report that is being delivered. The number is the
/// same for all readers of the device, and higher for a later report. On any other thread it returns 0.
TESSEL_API uint64_t hidal_current_report_number();
/// Returns the number of the last input report that has arrived from any device, or 0.
TESSEL_API uint64_t hidal_last_report_number();

TESSEL_API uint32_t hidal_private_get_location_id(const std::wstring& path);
TESSEL_API bool hidal_is_corvex_device(const wchar_t* path);
TESSEL_API bool hidal_is_orvanecom_device(const wchar_t* path);
TESSEL_API bool hidal_is_dell_device(const wchar_t* path);

// --- Reports -----------------------------------------------------------------------------------------------

/// A device that has let a request run into its time-out counts as silent, and requests to it fail without
/// waiting; see DeviceSilence. While the layer is patient they are all sent and awaited, which firmware
/// updates need: they repeat requests to a device that restarts. It is not patient at first and after
/// `hidal_deinit`.
TESSEL_API void hidal_set_patient(bool patient);
/// The program is ending: from now until `hidal_deinit` the layer is not patient, and whoever waits for a
/// device's answer to a WQ question gives up soon.
TESSEL_API void hidal_hurry();
TESSEL_API bool hidal_is_hurried();
/// Whether requests fail because the device is silent or gone.
TESSEL_API bool hidal_is_silent(HIDAL_Device* device);
TESSEL_API bool hidal_is_patient();

/// These four functions do the same: they write an output report, and try a second time after a time-out.
TESSEL_API HIDAL_res hidal_set_output_report(HIDAL_Device* device, const uint8_t* report, int32_t length);
TESSEL_API HIDAL_res hidal_write_output(HIDAL_Device* device, const uint8_t* report, int32_t length);
TESSEL_API HIDAL_res hidal_write_raw_output(HIDAL_Device* device, const uint8_t* report, int32_t length);
TESSEL_API HIDAL_res hidal_write_output_control_transfer(HIDAL_Device* device, const uint8_t* report,
                                                         int32_t length);
TESSEL_API HIDAL_res hidal_private_set_output_report_with_retry(HIDAL_Device* device, const uint8_t* report,
                                                                int32_t length, int attempts);
TESSEL_API HIDAL_res hidal_set_feature(HIDAL_Device* device, const uint8_t* report, int32_t length);
TESSEL_API HIDAL_res hidal_write_feature(HIDAL_Device* device, const uint8_t* report, int32_t length);
/// Reads the report whose id is in the buffer's first byte.
TESSEL_API HIDAL_res hidal_get_feature(HIDAL_Device* device, uint8_t* buffer, int32_t length);
/// Gives the latest input report whose id is in the buffer's first byte, or zeros when none has come yet. It
/// takes 100 ms. Only a PNX bootloader is asked for its report.
TESSEL_API HIDAL_res hidal_get_input_report(HIDAL_Device* device, uint8_t* buffer, int32_t length);

/// Returns a report's bytes for the log, in hexadecimal and each followed by a blank. A settings password in
/// the report is masked.
TESSEL_API std::string hidal_report_text(const uint8_t* report, size_t length);

// --- Usages in report buffers; see hid_parser --------------------------------------------------------------
// These return HIDAL_ERROR when the operation fails, and HIDAL_INVALID_PARSER without a parser.

TESSEL_API HIDAL_res hidal_get_usages(HIDAL_Parser* parser, ReportType type, uint16_t usagePage,
                                      uint16_t usages[], uint32_t& count, const uint8_t* report,
                                      uint32_t length);
TESSEL_API HIDAL_res hidal_set_usages(HIDAL_Parser* parser, ReportType type, uint16_t usagePage,
                                      const uint16_t usages[], size_t number, uint8_t* report, size_t length);
TESSEL_API HIDAL_res hidal_unset_usages(HIDAL_Parser* parser, ReportType type, uint16_t usagePage,
                                        const uint16_t usages[], size_t number, uint8_t* report,
                                        size_t length);
TESSEL_API HIDAL_res hidal_get_value(HIDAL_Parser* parser, ReportType type, uint16_t usagePage,
                                     uint16_t usage, uint32_t& value, const uint8_t* report, uint32_t length);
TESSEL_API HIDAL_res hidal_set_value(HIDAL_Parser* parser, ReportType type, uint16_t usagePage,
                                     uint16_t usage, uint32_t value, uint8_t* report, uint32_t length);
TESSEL_API HIDAL_res hidal_get_value_array(HIDAL_Parser* parser, ReportType type, uint16_t usagePage,
                                           uint16_t usage, uint8_t* out, uint16_t outLength,
                                           const uint8_t* report, uint32_t length);
/// These three return 0 when the value is unknown.
TESSEL_API uint32_t hidal_get_value_array_size(HIDAL_Parser* parser, ReportType type, uint16_t usagePage,
                                               uint16_t usage);
TESSEL_API uint32_t hidal_get_max_usage_list_len(HIDAL_Parser* parser, ReportType type, uint16_t usagePage);
TESSEL_API uint32_t hidal_get_max_data_index(HIDAL_Parser* parser, ReportType type);
TESSEL_API HIDAL_res hidal_get_data(HIDAL_Parser* parser, ReportType type, uint16_t dataIndex,
                                    uint32_t& value, const uint8_t* report, uint32_t length);
TESSEL_API HIDAL_res hidal_set_data(HIDAL_Parser* parser, ReportType type, uint16_t dataIndex, uint32_t bit,
                                    uint8_t* report, uint32_t length);
/// Returns HIDAL_INVALID_PARAMETER when `caps` is null.
TESSEL_API HIDAL_res hidal_get_device_capabilities(HIDAL_Parser* parser, DeviceCaps* caps);
TESSEL_API HIDAL_res hidal_get_value_caps(HIDAL_Parser* parser, ReportType type, std::vector<ValueCap>& caps);
TESSEL_API HIDAL_res hidal_get_button_caps(HIDAL_Parser* parser, ReportType type,
                                           std::vector<ButtonCap>& caps);
TESSEL_API void hidal_dump_report_descriptor(HIDAL_Parser* parser);
/// Zeros the buffer and writes the report id.
TESSEL_API HIDAL_res hidal_init_report_buffer_for_id(HIDAL_Parser* parser, ReportType type, uint8_t reportId,
                                                     uint8_t* buffer, size_t length);
/// Writes the non-zero usages that only one of the two lists of `count` entries has, in list order; the rest
/// of the output lists stays as it was.
TESSEL_API HIDAL_res hidal_get_usage_list_difference(const uint16_t a[], const uint16_t b[],
                                                     uint16_t onlyInA[], uint16_t onlyInB[], uint32_t count);
