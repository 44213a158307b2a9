#include "Protocols/UsbDfu/DfuTypes.h"

#include <cstdio>
#include <span>

namespace {

constexpr const char* kUnknown = "--unknown--";
constexpr const char* kInvalid = "--invalid--";

// clang-format off
/// The names of the negative results, from kDfuResultErrorInternal upwards.
constexpr const char* kErrors[] = {
    "ERROR-INTERNAL", "ERROR-NOTSUPPORTED", "ERROR-ABORT", "ERROR-VERIFY", "ERROR-ALREADYOPEN", "ERROR-NOTOPEN",
    "ERROR-INCOMPATIBLE", "ERROR-INVALIDFILE", "ERROR-PROTOCOL", "ERROR-VERSION", "ERROR-TIMEOUT", "ERROR-IO",
    "ERROR-BUSY", "ERROR-BADARGUMENT"};
constexpr const char* kStatuses[] = {
    "OK", "errTARGET", "errFILE", "errWRITE", "errERASE", "errCHECK-ERASED", "errPROG", "errVERIFY", "errADDRESS",
    "errNOTDONE", "errFIRMWARE", "errVENDOR", "errUSBR", "errPOR", "errUNKNOWN", "errSTALLEDPKT"};
constexpr const char* kStates[] = {
    "appIDLE", "appDETACH", "dfuIDLE", "dfuDNLOAD-SYNC", "dfuDNBUSY", "dfuDNLOAD-IDLE", "dfuMANIFEST-SYNC",
    "dfuMANIFEST", "dfuMANIFEST-WAIT-RESET", "dfuUPLOAD-IDLE", "dfuERROR"};
constexpr const char* kOperations[] = {kInvalid, "DETACH", "RESTART", "UPLOAD", "DOWNLOAD", "VERIFY"};
constexpr const char* kActions[] = {kInvalid, "START", "UPDATE", "END"};
// clang-format on

const char* nameAt(std::span<const char* const> names, int index, const char* otherwise = kInvalid) {
    return index >= 0 && index < std::ssize(names) ? names[index] : otherwise;
}

} // namespace

const char* xj_DfuResultName(DfuResult result) {
    return result < 0 ? nameAt(kErrors, result - kDfuResultErrorInternal, kUnknown)
                      : nameAt(kStatuses, result, kUnknown);
}

const char* xj_DfuDeviceStateName(DfuDeviceState state) {
    return state == kDfuStateUnknown ? kUnknown : nameAt(kStates, state);
}

const char* xj_DfuDeviceStatusName(DfuDeviceStatus status) {
    return status == kDfuStatusUnknown ? kUnknown : nameAt(kStatuses, status);
}

const char* xj_DfuOperationName(DfuOperation operation) {
    return nameAt(kOperations, operation);
}

const char* xj_DfuActionName(DfuAction action) {
    return nameAt(kActions, action);
}

DfuNotification* xj_DfuNotificationInit(DfuNotification* notification, DfuOperation operation,
                                        DfuAction action, DfuResult result, double progress, double seconds) {
    *notification = {operation, action, result, progress, seconds, 0};
    return notification;
}

char* xj_DfuNotificationName(const DfuNotification* notification, char* buffer, size_t size) {
    std::snprintf(buffer, size, "Notification{%s/%s/%s/%.1lf/%lf/%x}",
                  xj_DfuOperationName(notification->operation), xj_DfuActionName(notification->action),
                  xj_DfuResultName(notification->result), notification->progress, notification->seconds,
                  notification->flags);
    return buffer;
}
