#include "Api/Updates/UpdateTypes.h"

#include "Api/Updates/IUpdateStatus.h"

namespace {

struct ErrorNames {
    const char* shortName;
    const char* longName;
};

// Each table is indexed by the values of its enumeration.
// clang-format off
constexpr const wchar_t* kFailReasons[] = {
    L"Reason unkown.",
    L"Too many devices.",
    L"No device attached or unexpected device attached.",
    L"No device.",
    L"There was some error in the filesystem (while opening, creating, copying...).",
    L"Battery level on the device too low, update is refused.",
    L"Metadata in the update is bad (missing, inconsistent, invalid...).",
    L"A resource needed for the update is not currently available. You may try later.",
    L"Downloading of the update failed.",
    L"Transfer of the update from the downloaded location to it destination failed.",
    L"Received request for silent update which could not be carried on.",
    L"Reason unkown.",
    L"The device is up-to-date.",
    L"The file of the update was not found.",
};

constexpr const char* kUpdateTypes[] = {
    "utUnknown", "utSoftware", "utFirmware", "utDeviceSettings", "utAdminClientConfig", "utSoftwareSettings",
    "utDownloadAndDecodeForCSRDevices", "utScheduled", "utVerdantTheme",
};

constexpr const char* kPhases[] = {
    "notStarted", "declined", "started", "downloading", "verifying", "writing", "checking", "completed", "failed",
    "partial",
};

constexpr ErrorNames kErrors[] = {
    {"unknown",           "unknown"},
    {"invalidUpdateData", "invalidUpdateData"},
    {"busy",              "busy"},
    {"connectError",      "connectError"},
    {"invalidArchive",    "invalidArchive"},
    {"invalidRules",      "invalidRulesFile"},
    {"unsupported",       "deviceNotSupported"},
    {"noDevice",          "noDeviceFoundForArchive"},
    {"silentUnsupported", "silentUpdateNotSupported"},
    {"multipleDevices",   "multipleCVXDevicesConnected"},
    {"peripheral",        "peripheralDeviceNotAttachedDirectly"},
    {"unknown",           "lowBattery"},
    {"connectError",      "connectError"},
    {"upToDate",          "deviceAlreadyUpToDate"},
    {"unknown",           "deviceBricked"},
};
// clang-format on

template <typename Row, size_t Size, typename Enum>
Row rowOf(const Row (&table)[Size], Enum value, std::type_identity_t<Row> otherwise) {
    const auto index = static_cast<size_t>(value);
    return index < Size ? table[index] : otherwise;
}

} // namespace

std::wstring GetUpdateFailReason(const UpdateExecutionInfo& info) {
    return rowOf(kFailReasons, info.failReason, kFailReasons[0]);
}

const char* GetUpdateTypeName(UpdateType type) {
    return rowOf(kUpdateTypes, type, "really really unknown");
}

const char* GetPhaseName(IUpdateStatus::Phase phase) {
    return rowOf(kPhases, phase, "unknown");
}

const char* GetErrorShortName(IUpdateStatus::ErrorID error) {
    return rowOf(kErrors, error, kErrors[0]).shortName;
}

const char* GetErrorLongName(IUpdateStatus::ErrorID error) {
    return rowOf(kErrors, error, kErrors[0]).longName;
}
