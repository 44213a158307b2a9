#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

class JsonDeSerializer;
class JsonSerializer;

/// A firmware update that waits for its daily window. Dates and times are UTC.
struct ScheduledUpdatePayload {
    std::string archivePath;
    std::string updateID;
    std::string clientInstanceId;
    std::string startDate; ///< the first day, such as "2019-05-17"; there is no last one
    std::string startTime; ///< such as "21:30:00"
    /// When it is not later than `startTime`, the window runs over midnight.
    std::string endTime;
    std::string serialNumber; ///< empty until a run has looked for the device
    std::string pid = "0";    ///< hexadecimal; "0" until a run has looked for the device

    bool operator==(const ScheduledUpdatePayload&) const = default;
    static void serialize(JsonSerializer& writer, const ScheduledUpdatePayload& entry);
    static ScheduledUpdatePayload deserialize(JsonDeSerializer& reader);
};

/// The content of "ScheduledUpdates.json". Several threads and programs share that file, so they use it only
/// through `read` and `change`.
struct ScheduledUpdates {
    std::vector<ScheduledUpdatePayload> updates;
    /// The desktop program has ended itself for an update, and is to be started again afterwards.
    bool serviceExited = false;

    enum class Change { Existing, Create, RemoveWhenEmpty };

    /// Returns nothing when the file cannot be opened. A damaged file is read up to the damage.
    static std::optional<ScheduledUpdates> read(const std::string& path);
    /// Reads, edits and replaces the file while all other writers in its folder wait, so `edit` must be
    /// short and write no file. Only `Change::Create` makes a missing file. On failure the file is as it was,
    /// and `errno` tells why.
    static bool change(const std::string& path, Change how,
                       const std::function<void(ScheduledUpdates&)>& edit);
};

/// The name of the event that tells the desktop program that an update is due.
constexpr char kScheduledEvent[] = "Tessel_Scheduled_Event";

using WallTime = std::chrono::system_clock::time_point;

/// Whether the entry's window is open. An entry with a date or time that is no number is never due.
bool ShouldPerformUpdate(const ScheduledUpdatePayload& entry,
                         WallTime now = std::chrono::system_clock::now());

/// These return the UTC date, such as "2019-05-17", and the UTC time, such as "21:30:00". The text is empty
/// for a time that the calendar cannot hold.
std::string ConvertLocalDateToUTC(WallTime now = std::chrono::system_clock::now());
std::string ConvertLocalTimeToUTC(WallTime now = std::chrono::system_clock::now());
/// Returns the text's digits as one number, or nothing when it has no digits or the number does not fit.
std::optional<int32_t> ConvertDateTimeToInt(std::string text);
/// Returns whether `now` lies in the daily window, on or after `startDate`. `startTime` and `endTime`
/// themselves are outside the window.
bool IsCurrentTimeInInterval(int32_t today, int32_t now, int32_t startDate, int32_t startTime,
                             int32_t endTime);
