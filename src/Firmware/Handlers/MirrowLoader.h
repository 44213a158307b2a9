#pragma once

#include "Api/Devices/IDeviceManager.h"
#include "DeviceManager/HID/IReportReader.h"

#include <array>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

/// The protocol of the Mirrow family's bootloader. A frame is 0x01, its body and 0x04; in the body, each
/// 0x01, 0x04 and 0x10 is escaped by a 0x10 before it.
namespace Mirrow {

using Bytes = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;

/// CRC-16/XMODEM.
uint16_t calculate_crc(ByteView data);
/// Escapes the body and puts the start and end bytes around it.
Bytes add_escapes(ByteView body);
/// Returns the body of a frame, without the escapes.
Bytes remove_escapes(ByteView frame);
/// Returns the length of the first frame including its end byte, or the size of `data` when there is no end
/// byte.
size_t get_frame_length(ByteView data);
/// Splits a firmware file into its frames, as views into `file`. Returns none unless the file consists
/// entirely of whole frames of at most 1,024 bytes.
std::vector<ByteView> splitRecords(ByteView file);

/// The device may send other codes too. `NoReply`, `WrongCrc` and `OtherReply` are produced by the host.
enum class RecordResponse : uint8_t { Success = 0, NoReply = 17, WrongCrc = 18 };
enum class UpdateResponse : uint8_t { Success = 0, NoReply = 4, OtherReply = 5 };
enum class DeviceState { Ready, Busy };

const char* to_string(RecordResponse response);
const char* to_string(UpdateResponse response);

/// Reads and writes the reports of one device, and is used by one thread.
class UsbHid final : private IReportReaderCallback {
public:
    /// What follows the report id, filled up with zeros.
    using Reply = std::array<uint8_t, 23>;

    /// Starts reading. With a null device the object is not open, and every write fails.
    explicit UsbHid(OwnedDevice device);

    bool IsOpen() const { return m_reader != nullptr; }
    /// Takes the oldest input report, or waits up to 2 seconds for one.
    std::optional<Reply> Read();
    /// Sends as many output reports as the data needs, the last one filled up with zeros.
    bool Write(uint8_t reportId, ByteView data);

private:
    void OnReportDataReceived(const ReportDataEventArgs& args) override;

    const OwnedDevice m_device;
    size_t m_outputReportLength = 0;
    std::mutex m_replyMutex;
    std::condition_variable m_replied;
    std::deque<Reply> m_replies;
    std::shared_ptr<IReportReader> m_reader; ///< last, so that it stops first
};

/// One conversation with a device, in its firmware or in its bootloader. Only one thread may use it.
class Loader {
public:
    /// Opens the product at the port of the path `portOf`. `filter` says whether the device manager applies
    /// its filter to this look-up.
    Loader(IDeviceManager* manager, eProductID productId, bool filter, const std::wstring& portOf);
    Loader(IDeviceManager* manager, const std::wstring& path);

    bool IsOkay() const { return m_hid.IsOpen(); }

    // These operations talk to the firmware.
    /// Returns an empty text when the device does not answer.
    std::string GetVersion();
    /// A device that cannot be asked is busy; one that does not answer is ready.
    DeviceState CheckDeviceState();
    bool EnableBootloader();

    // These operations talk to the bootloader.
    bool CheckForDeviceReady();
    bool SendHostReady();
    bool WriteRecord(ByteView frame);
    /// Sends the record again that was refused.
    bool RepeatRecord(ByteView frame);
    RecordResponse GetRecordResponse();
    /// Skips the responses to records that come late.
    UpdateResponse GetUpdateResponse();
    /// Whether each record that was written has been taken, by responses that came in time or late.
    bool HasTakenAllRecords() const { return m_openRecords == 0; }

private:
    bool command(uint8_t reportId, uint8_t code) { return m_hid.Write(reportId, {&code, 1}); }
    RecordResponse recordResponseIn(const UsbHid::Reply& reply);

    UsbHid m_hid;
    size_t m_openRecords = 0;
};

} // namespace Mirrow
