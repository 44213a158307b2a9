#include "Api/Updates/ScheduledUpdates.h"

#include "Base/JsonTextMembers.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"

#include <charconv>
#include <ctime>
#include <sstream>

namespace {

using Entry = ScheduledUpdatePayload;

// clang-format off
constexpr JsonTextMember<Entry> kTexts[] = {
    {"archivePath",      &Entry::archivePath},
    {"updateID",         &Entry::updateID},
    {"clientInstanceId", &Entry::clientInstanceId},
    {"startDate",        &Entry::startDate},
    {"startTime",        &Entry::startTime},
    {"endTime",          &Entry::endTime},
    {"serialNumber",     &Entry::serialNumber},
    {"pid",              &Entry::pid},
};
// clang-format on

std::string formatted(WallTime time, const char* format) {
    const time_t seconds = std::chrono::system_clock::to_time_t(time);
    tm fields{};
    char text[32];
    return gmtime_r(&seconds, &fields) && std::strftime(text, sizeof text, format, &fields) ? text : "";
}

} // namespace

void ScheduledUpdatePayload::serialize(JsonSerializer& writer, const ScheduledUpdatePayload& entry) {
    writeTextMembers(writer, kTexts, entry);
}

ScheduledUpdatePayload ScheduledUpdatePayload::deserialize(JsonDeSerializer& reader) {
    return readTextMembers(reader, kTexts);
}

std::optional<ScheduledUpdates> ScheduledUpdates::read(const std::string& path) {
    const std::optional<std::string> text = Corvex::readStoredFile(path);
    if (!text) return {};
    const JsonDeSerializer reader(*text);
    ScheduledUpdates content;
    reader.getArray("updates", content.updates);
    reader.getValue("serviceExited", content.serviceExited);
    return content;
}

bool ScheduledUpdates::change(const std::string& path, Change how,
                              const std::function<void(ScheduledUpdates&)>& edit) {
    if (path.empty()) return false;
    Corvex::FileReplacement file(path);
    if (!file.isOpen()) return false;
    const std::optional<ScheduledUpdates> stored = read(path);
    if (!stored && how != Change::Create) return false;
    ScheduledUpdates content = stored.value_or(ScheduledUpdates());
    edit(content);
    if (how == Change::RemoveWhenEmpty && content.updates.empty()) return std::remove(path.c_str()) == 0;

    JsonSerializer writer;
    writer.setArray("updates", content.updates);
    writer.setValue("serviceExited", content.serviceExited);
    std::ostringstream text;
    writer.serializeToFile(text);
    return file.commit(text.str());
}

bool ShouldPerformUpdate(const ScheduledUpdatePayload& entry, WallTime now) {
    const auto today = ConvertDateTimeToInt(ConvertLocalDateToUTC(now));
    const auto time = ConvertDateTimeToInt(ConvertLocalTimeToUTC(now));
    const auto startDate = ConvertDateTimeToInt(entry.startDate);
    const auto startTime = ConvertDateTimeToInt(entry.startTime);
    const auto endTime = ConvertDateTimeToInt(entry.endTime);
    return today && time && startDate && startTime && endTime &&
           IsCurrentTimeInInterval(*today, *time, *startDate, *startTime, *endTime);
}

std::string ConvertLocalDateToUTC(WallTime now) {
    return formatted(now, "%Y-%m-%d");
}

std::string ConvertLocalTimeToUTC(WallTime now) {
    return formatted(now, "%H:%M:%S");
}

std::optional<int32_t> ConvertDateTimeToInt(std::string text) {
    std::erase_if(text, [](char letter) { return letter < '0' || letter > '9'; });
    int32_t number = 0;
    if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) return {};
    return number;
}

bool IsCurrentTimeInInterval(int32_t today, int32_t now, int32_t startDate, int32_t startTime,
                             int32_t endTime) {
    if (today < startDate) return false;
    return startTime < endTime ? startTime < now && now < endTime : now > startTime || now < endTime;
}
