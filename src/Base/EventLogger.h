#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace Corvex {

/// Kinds of events in the system's event log.
enum class EventLogType : std::int32_t {
    FirmwareUpdateSucceeded = 256,
    FirmwareUpdateFailed = 257,
    DeviceSettingsUpdateSucceeded = 258,
    DeviceSettingsUpdateFailed = 259,
};

enum class EventLogCategory : std::int32_t {};

struct EventLogData {
    std::string productName;
    std::uint32_t pid = 0;
    std::string serialNumber;
    std::optional<std::string> currentVersion;
    std::optional<std::string> newVersion;
    bool isCorded = false;
};

// clang-format off
inline constexpr const wchar_t* TesselEventLogSource                = L"Corvex Atrium";
inline constexpr const wchar_t* VodaDAZEventLogSource               = L"VodaDAZ";
inline constexpr const wchar_t* EventMessageDfuCompleted            = L"Firmware update success.";
inline constexpr const wchar_t* EventMessageDfuError                = L"Firmware update failed.";
inline constexpr const wchar_t* EventMessageDeviceSettingsCompleted = L"Device settings update success.";
inline constexpr const wchar_t* EventMessageDeviceSettingsError     = L"Device settings update failed.";

/// The names of the values of `EventLogData`.
inline constexpr const char* EVENTLOGDATA_FIELD1 = "productName";
inline constexpr const char* EVENTLOGDATA_FIELD2 = "pid";
inline constexpr const char* EVENTLOGDATA_FIELD3 = "serialNumber";
inline constexpr const char* EVENTLOGDATA_FIELD4 = "currentVersion";
inline constexpr const char* EVENTLOGDATA_FIELD5 = "newVersion";
inline constexpr const char* EVENTLOGDATA_FIELD6 = "isCorded";
// clang-format on

/// The system event log of one source. This platform has none for the product: nothing is recorded.
class EventLogger {
public:
    explicit EventLogger(const std::wstring& source);
    virtual ~EventLogger() = default;

    /// Records nothing and always returns 4, which callers ignore. `data` may be null.
    virtual std::int32_t LogEvent(EventLogType type, const std::wstring& message,
                                  const std::wstring& description, const EventLogData* data);
    virtual std::vector<EventLogData> GetEvents(std::optional<EventLogCategory> category = {},
                                                std::optional<std::uint32_t> count = {});
};

/// Always false on this platform, with a warning in the log.
bool IsProductInstalled(const std::wstring& product);

} // namespace Corvex
