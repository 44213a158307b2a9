#pragma once

#include "Api/Devices/IDeviceManager.h"
#include "DeviceManager/HID/IReportReader.h"

#include <array>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

/// The protocol of the Mirrow family's bootloader. A frame is 0x01, its body and 0x04; in the body, 0x10
/// stands before each of these three bytes.
namespace Mirrow {

using Bytes = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;

/// CRC-16/XMODEM.
uint16_t calculate_crc(ByteView data);
/// The frame of a body.
Bytes add_escapes(ByteView body);
/// The body of a frame.
Bytes remove_escapes(ByteView frame);
/// The bytes up to and including the end of the first frame; all of them when it has none.
size_t get_frame_length(ByteView data);
/// The frames of a firmware file, which they point into. Empty unless the file is nothing but whole frames of
/// at most 1,024 bytes.
std::vector<ByteView> splitRecords(ByteView file);

/// The device has further codes. `NoReply`, `WrongCrc` and `OtherReply` are the host's own.
enum class RecordResponse : uint8_t { Success = 0, NoReply = 17, WrongCrc = 18 };
enum class UpdateResponse : uint8_t { Success = 0, NoReply = 4, OtherReply = 5 };
enum class DeviceState { Ready, Busy };

const char* to_string(RecordResponse response);
const char* to_string(UpdateResponse response);

/// The reports of one device, for one thread. Only the newest input report is kept, except that the
/// response to the update waits behind that to the last record.
class UsbHid final : private IReportReaderCallback {
public:
    /// What follows the report id, filled up with zeros.
    using Reply = std::array<uint8_t, 23>;

    /// Starts reading. With null it is not open, and every write fails.
    explicit UsbHid(OwnedDevice device);

    bool IsOpen() const { return m_reader != nullptr; }
    /// Takes the report that has come since the last call, or waits up to 2 seconds for one.
    std::optional<Reply> Read();
    /// Sends as many output reports as the data needs, the last one filled up with zeros.
    bool Write(uint8_t reportId, ByteView data);

private:
    void OnReportDataReceived(const ReportDataEventArgs& args) override;

    const OwnedDevice m_device;
    size_t m_outputReportLength = 0;
    std::mutex m_replyMutex;
    std::condition_variable m_replied;
    std::optional<Reply> m_reply;
    std::optional<Reply> m_updateResponse;   ///< it becomes `m_reply` when that has been read
    std::shared_ptr<IReportReader> m_reader; ///< last, so that it stops first
};

/// One conversation with a device, in its firmware or in its bootloader. For one thread.
class Loader {
public:
    /// Opens the product when exactly one is attached. `filter` is the device manager's for this look-up.
    Loader(IDeviceManager* manager, eVendorID vendorId, eProductID productId, bool filter);
    Loader(IDeviceManager* manager, const std::wstring& path);

    bool IsOkay() const { return m_hid.IsOpen(); }

    // These operations talk to the firmware.
    /// Returns an empty text when the device does not answer.
    std::string GetVersion();
    /// A device that cannot be asked is busy; one that does not answer is ready.
    DeviceState CheckDeviceState();
    bool EnableBootloader();

    // Of the bootloader
    bool CheckForDeviceReady();
    bool SendHostReady();
    bool WriteRecord(ByteView frame);
    RecordResponse GetRecordResponse();
    UpdateResponse GetUpdateResponse();

private:
    bool command(uint8_t reportId, uint8_t code) { return m_hid.Write(reportId, {&code, 1}); }

    UsbHid m_hid;
};

} // namespace Mirrow
