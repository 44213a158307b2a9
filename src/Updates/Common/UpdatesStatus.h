#pragma once

#include <string>
#include <vector>

class DeviceDecorator;
class IConnectedDevice;
class JsonDeSerializer;
class JsonSerializer;

/// The firmware versions of a device's components. A text is empty for one that the device does not report.
struct FirmwareVersionPayload {
    std::string setid;
    std::string usb;
    std::string base;
    std::string headset;
    std::string bluetooth;
    std::string pic;
    std::string tuning;

    /// Both `Create` functions ask the device and wait for it, so never call them on a thread that delivers
    /// device events.
    static FirmwareVersionPayload Create(const DeviceDecorator& device);
    /// For a child, only the USB version is read. It is stored in both `usb` and `setid`.
    static FirmwareVersionPayload Create(IConnectedDevice* child);

    bool operator==(const FirmwareVersionPayload&) const = default;
    static void serialize(JsonSerializer& writer, const FirmwareVersionPayload& versions);
    static FirmwareVersionPayload deserialize(JsonDeSerializer& reader);
};

/// How a scheduled update has ended.
struct ScheduledUpdateStatusPayload {
    bool isOffline = false;
    std::string deviceId; ///< the serial number
    std::string clientInstanceId;
    std::string type;
    std::string eventTime;
    std::string name;   ///< of the phase
    std::string reason; ///< the short name of the error; empty on success
    std::string updateId;
    FirmwareVersionPayload fwVersion; ///< empty on failure

    bool operator==(const ScheduledUpdateStatusPayload&) const = default;
    static void serialize(JsonSerializer& writer, const ScheduledUpdateStatusPayload& status);
    static ScheduledUpdateStatusPayload deserialize(JsonDeSerializer& reader);
};

/// The user's "UpdatesStatus.json": the records that the cloud has not been told yet, oldest first. May be
/// used from any thread and program. A change that returns false has left the file as it was.
namespace UpdatesStatusFile {

/// Returns no records when there is no file. Of a damaged file it returns what can be read.
std::vector<ScheduledUpdateStatusPayload> read();
bool append(const ScheduledUpdateStatusPayload& status);
/// Drops the oldest records, once they are reported, and deletes a file that has no others.
bool removeFirst(size_t count);

} // namespace UpdatesStatusFile
