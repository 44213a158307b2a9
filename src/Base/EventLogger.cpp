#include "Base/EventLogger.h"

#include "Portico/LogWriter.h"

namespace Corvex {

EventLogger::EventLogger(const std::wstring&) {}

std::int32_t EventLogger::LogEvent(EventLogType, const std::wstring&, const std::wstring&,
                                   const EventLogData*) {
    return 4;
}

std::vector<EventLogData> EventLogger::GetEvents(std::optional<EventLogCategory>,
                                                 std::optional<std::uint32_t>) {
    return {};
}

bool IsProductInstalled(const std::wstring&) {
    LogWriter_warn("Corvex::IsProductInstalled NOT IMPLEMENTED FOR MAC", "IsProductInstalled", "<>");
    return false;
}

} // namespace Corvex
