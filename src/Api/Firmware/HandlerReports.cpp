#include "Api/Firmware/HandlerReports.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"

namespace HandlerReports {

FWUEventArgs started(const wchar_t* text, int32_t pid, int32_t vid, const std::wstring& productName,
                     const std::wstring& fileName) {
    FWUEventArgs report{FWU_STATUS_STARTED, DFU_PHASE_NONE, 0, pid, vid};
    report.setTexts(text, productName, fileName);
    return report;
}

FWUEventArgs completed(const wchar_t* text, const std::wstring& productName, const std::wstring& fileName) {
    FWUEventArgs report{FWU_STATUS_COMPLETED};
    report.setTexts(text, productName, fileName);
    return report;
}

FWUEventArgs failed(const wchar_t* reason, const wchar_t* prefix) {
    LOG_ERROR("Reported error: " + utf8(std::wstring(reason)));
    FWUEventArgs report{.status = FWU_STATUS_ERROR, .reserved = 2};
    report.setTexts(std::wstring(prefix) + reason);
    return report;
}

} // namespace HandlerReports
