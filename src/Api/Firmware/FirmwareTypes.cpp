#include "Api/Firmware/FirmwareTypes.h"

#include <iterator>

bool isStarted(FWUpdateStatus status) {
    return status == FWU_STATUS_STARTED || status == FWU_STATUS_BASE_STARTED ||
           status == FWU_STATUS_HEADSET_STARTED;
}

bool isCompleted(FWUpdateStatus status) {
    return status == FWU_STATUS_COMPLETED || status == FWU_STATUS_USB_COMPLETED ||
           status == FWU_STATUS_BASE_COMPLETED || status == FWU_STATUS_HEADSET_COMPLETED;
}

bool isFailure(FWUpdateStatus status) {
    return status == FWU_STATUS_ERROR || status == FWU_STATUS_RETRY ||
           status == FWU_STATUS_COMMUNICATION_LOST;
}

const char* GetFWUStatusStr(FWUpdateStatus status, const char* otherwise) {
    static constexpr const char* kNames[] = {
        "unknown",      "started",        "in progress",     "completed",         "error", "usb completed",
        "base started", "base completed", "headset started", "headset completed", "retry",
    };
    return status >= 0 && status < std::ssize(kNames) ? kNames[status] : otherwise;
}

const char* DFUStartStatusToStr(DFUStartStatus status) {
    static constexpr const char* kTexts[] = {
        "DFU already in progress",
        "More than one device attached",
        "No such Device",
        "Peripheral device",
        "Not supported",
        "Headset low battery",
        "Headset not found",
        "Internal DFU error",
        "Failed to Start (unknown error)",
        "Started OK",
        "No devices attached",
        "Up to date",
    };
    return status >= 0 && status < std::ssize(kTexts) ? kTexts[status] : "Unknown";
}

void FWUEventArgs::setTexts(std::wstring_view text, std::wstring_view productName,
                            std::wstring_view fileName) {
    wchar_t* place = message;
    for (const std::wstring_view each : {text, productName, fileName}) {
        place[each.copy(place, kTextSize - 1)] = L'\0';
        place += kTextSize;
    }
}

FWUEventArgs makeFWUEventArgs(int32_t percentage, const wchar_t* message, DFUPhase phase) {
    FWUEventArgs report{FWU_STATUS_IN_PROGRESS, phase, static_cast<uint32_t>(percentage)};
    report.setTexts(message ? message : L"");
    return report;
}
