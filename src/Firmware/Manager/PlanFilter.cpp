#include "Firmware/Manager/PlanFilter.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceTest.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Api/Devices/VersionKinds.h"
#include "Api/Firmware/CsrHidDFU.h"
#include "Base/TypeConverter.h"
#include "Base/VersionComparator.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/DFUHandlerFactory.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <optional>
#include <string>

using namespace std::chrono_literals;

namespace {

// clang-format off
constexpr std::pair<DFUFileType, VersionType> kVersionOfType[] = {
    {DFU_FILE_USB,      VERSION_TYPE_USB},
    {DFU_FILE_BASE,     VERSION_TYPE_BASE},
    {DFU_FILE_HEADSET,  VERSION_TYPE_REMOTE},
    {DFU_FILE_BC5,      VERSION_TYPE_BLUETOOTH},
    {DFU_FILE_TUNING,   VERSION_TYPE_TUNING},
    {DFU_FILE_LANGUAGE, kLanguageVersion},
    {DFU_FILE_PIC,      kPicVersion},
};
// clang-format on

std::optional<VersionType> versionTypeOf(const DFUFileDescriptor& component) {
    if (component.kind == "bootloader") return kBootloaderVersion;
    for (const auto& [type, version] : kVersionOfType)
        if (type == component.type) return version;
    return std::nullopt;
}

template <uint32_t Length>
std::optional<std::string> readVersion(const IHostCommand& command, VersionType type) {
    wchar_t text[Length] = {};
    if (command.getVersion(type, text, Length) != DM_RESULT_SUCCESS) return std::nullopt;
    return utf8(text);
}

std::string GetFirmwareVersion(const IHostCommand& command, VersionType type) {
    if (type == VERSION_TYPE_REMOTE) Platform::sleepFor(300ms);
    return readVersion<25>(command, type).value_or("");
}

void logVersions(const IHostCommand& command, PID_T pid) {
    const std::string usb = GetFirmwareVersion(command, VERSION_TYPE_USB);
    std::string line = "USB = 0x" + usb;
    const auto add = [&](const char* label, const std::string& version, const std::string& unless = "") {
        if (!version.empty() && version != unless) line += label + version;
    };
    add(", BASE = ", GetFirmwareVersion(command, VERSION_TYPE_BASE), usb);
    const std::string headset = GetFirmwareVersion(command, VERSION_TYPE_REMOTE);
    if (!DeviceTest::IsRX640(pid) && !isIn(ProductSet::kNoHeadsetVersionInLog, pid))
        add(", HEADSET = ", headset, "0");
    add(", TUNING = ", GetFirmwareVersion(command, VERSION_TYPE_TUNING));
    add(", BT = ", GetFirmwareVersion(command, VERSION_TYPE_BLUETOOTH));
    CustomLogWriter_info("DEVICE FIRMWARE CURRENT VERSION!",
                         ConvertTo<std::string>::From(pid, base::hex).c_str(), line.c_str(), "deviceFound",
                         "N/A", "N/A");
}

/// Only an equal version counts as up to date, so an archive can also bring back an older version. A
/// component without a version never is, because some devices report an empty one for what they do not know.
bool isFirmwareUpToDate(const IHostCommand& command, const DFUFileDescriptor& component,
                        bool isLanguageRequested) {
    const std::optional<VersionType> type = versionTypeOf(component);
    if (!type || component.version.empty() || (isLanguageRequested && component.languageId != 0))
        return false;
    const std::optional<std::string> version = readVersion<32>(command, *type);
    if (!version) return false;
    const bool isUpToDate = VersionComparator::compare(*version, component.version, false) == 0;
    LOG_DEBUG("type = %d, version = %s, descriptor->version = %s, up_to_date = %d", *type, version->c_str(),
              component.version.c_str(), isUpToDate);
    return isUpToDate;
}

bool isKVA6xxBehindPeripheral() {
    for (const int pid : productIdsOf(ProductSet::kHostReporting)) {
        const auto isBehind = [pid] {
            const OwnedDeviceDecorator peripheral(static_cast<eProductID>(pid));
            peripheral.device()->attach();
            return DFUHelper::DFUDevice::isBehindKVA6xx(*peripheral.device());
        };
        if (xcptnet(false, isBehind)) return true;
    }
    return false;
}

/// Whether the plan has components for the headset of a DECT base, which only the base can write.
bool needsHeadset(const std::vector<DFUFileDescriptor>& plan) {
    const auto isForHeadset = [](const DFUFileDescriptor& each) {
        return (each.type == DFU_FILE_HEADSET || each.type == DFU_FILE_TUNING) &&
               (isIn(ProductSet::kOrrin, each.pid) || isIn(ProductSet::kMarivo, each.pid));
    };
    return std::ranges::any_of(plan, isForHeadset);
}

/// The number at the start of a version, by which the handlers of file transfers compare.
long numberOf(const std::string& version) {
    return std::strtol(version.c_str(), nullptr, 10);
}

/// Returns 0 when the product does not tell its version.
long versionOf(PID_T pid, const std::wstring& devicePath) {
    const OwnedDeviceDecorator device(devicePath);
    device.device()->attach();
    const bool isByCable = device.device()->getProductID() == pid;
    return numberOf(
        readVersion<32>(*device.getHostCommand(), isByCable ? VERSION_TYPE_BASE : VERSION_TYPE_REMOTE)
            .value_or(""));
}

bool isImageOf(const std::vector<DFUFileDescriptor>& plan, DFUParam::Settings settings, long running) {
    const wchar_t* const wanted = DFUParam::find(settings, DFUParam::kVersion);
    if (running == 0) return false;
    return (wanted && numberOf(utf8(wanted)) == running) ||
           std::ranges::any_of(plan, [=](const auto& each) { return numberOf(each.version) == running; });
}

/// Tells why the handler has left nothing of the plan. Only the handlers of file transfers compare versions.
DFUStartStatus reasonForNothing(const std::vector<DFUFileDescriptor>& plan, DFUParam::Settings settings) {
    const auto holds = [&](DFUFileType type) {
        return std::ranges::count(plan, type, &DFUFileDescriptor::type) != 0;
    };
    if (!holds(DFU_FILE_HEADSET_OTA) && !holds(DFU_FILE_LANGUAGE_OTA)) return DFU_START_NOT_SUPPORTED;
    const PID_T pid = plan.front().pid;
    const std::wstring path = DFUHelper::DFUDevice::GetDevPath(pid);
    if (path.empty()) return DFU_START_HEADSET_NOT_FOUND;
    const long running = versionOf(pid, path);
    if (holds(DFU_FILE_HEADSET_OTA) && !isImageOf(plan, settings, running)) return DFU_START_NOT_SUPPORTED;
    // The product may be reached in several ways. Whether they lead to one headset is not known, because that
    // has one serial number by cable and another one over the air.
    for (const std::wstring& other : DFUHelper::DFUDevice::pathsTo(pid))
        if (const long version = versionOf(pid, other); version != 0 && version != running)
            return DFU_START_MORE_THAN_ONE_DEVICE;
    return DFU_START_UP_TO_DATE;
}

} // namespace

DFUStartStatus filterDFUDescriptor(DFUHandlerFactory& factory, std::vector<DFUFileDescriptor>& plan,
                                   const std::vector<BTDeviceSettingParams>& settings, uint32_t port,
                                   bool mustLogVersions) {
    FUNCLOG;
    if (plan.empty()) return DFU_START_NOT_SUPPORTED;
    const std::vector<DFUFileDescriptor> all = plan;
    const PID_T pid = plan.front().pid;
    const DFUFileType type = plan.front().type;
    if (const auto handler = CreateFWUP(factory, plan.front(), DFUHelper::DFUDevice::GetDevPath(pid, port)))
        handler->DFUFileDescriptorFilter(plan, settings);
    factory.UnloadDFUHandler(pid, type);
    if (DFUParam::isRecovery(settings)) return plan.empty() ? DFU_START_NOT_SUPPORTED : DFU_START_OK;
    if (needsHeadset(all) && DFUHelper::DFUDevice::isHeadsetAway(pid)) return DFU_START_HEADSET_NOT_FOUND;
    if (plan.empty()) return reasonForNothing(all, settings);
    if (DeviceTest::isOTADfuEnabled(pid)) return DFU_START_OK;
    if (pid == ProductId::kKVA6xx && isKVA6xxBehindPeripheral()) return DFU_START_OK;
    // A docked Kip is no device of its own. Its handler compares each image's date with the headset's.
    if (isIn(ProductSet::kKip, pid) && DFUHelper::DFUDevice::detail::GetParent(pid)) return DFU_START_OK;

    const OwnedDeviceDecorator device(pid);
    device.device()->attach();
    IHostCommand& command = *device.getHostCommand();
    command.registerCommand(REGISTRATION_ATTACH);
    Platform::sleepFor(1s);
    if (mustLogVersions) logVersions(command, pid);
    // The device is still attached here, as some versions are known only by asking it.
    const bool isLanguageRequested = DFUParam::languageId(settings).has_value();
    const bool isUnfinished = CsrHidDFU::isCopyDue(*device.device());
    const auto isUpToDate = [&](const DFUFileDescriptor& component) {
        return !isUnfinished && isFirmwareUpToDate(command, component, isLanguageRequested);
    };
    const auto isTuning = [](const DFUFileDescriptor& each) { return each.type == DFU_FILE_TUNING; };
    // The first tuning file that is written clears the others from these devices, so all are written or none.
    const bool writesTuning =
        DeviceTest::isChimehallOrThalor(pid) &&
        std::ranges::any_of(plan, [&](const auto& each) { return isTuning(each) && !isUpToDate(each); });
    std::erase_if(plan, [&](const DFUFileDescriptor& component) {
        return !(writesTuning && isTuning(component)) && isUpToDate(component);
    });
    command.registerCommand(REGISTRATION_DETACH);
    device.device()->detach();
    return plan.empty() ? DFU_START_UP_TO_DATE : DFU_START_OK;
}

bool selectLanguage(std::vector<DFUFileDescriptor>& plan, DFUParam::Settings settings) {
    if (std::ranges::all_of(plan, [](const auto& component) { return component.language.empty(); }))
        return true;
    const wchar_t* const requested = DFUParam::find(settings, DFUParam::kLanguageName);
    const std::string language = utf8(requested ? requested : L"0x409");
    const auto found = std::ranges::find(plan, language, &DFUFileDescriptor::language);
    if (found == plan.end()) return false;
    plan = {*found};
    return true;
}
