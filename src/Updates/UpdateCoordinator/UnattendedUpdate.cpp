#include "Updates/UpdateCoordinator/UnattendedUpdate.h"

#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Base/JsonDeSerializer.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Updates/Common/CloudCommon.h"
#include "Updates/UpdateCoordinator/UpdateCoordinatorUtils.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <filesystem>
#include <memory>
#include <vector>

namespace UnattendedUpdate {
namespace {

struct Component {
    std::string pid;
    bool shouldReplug = false;

    static Component deserialize(JsonDeSerializer& reader) {
        Component component;
        reader.tryGetValue("pid", component.pid);
        reader.tryGetValue("shouldReplug", component.shouldReplug);
        return component;
    }
};

} // namespace

ArchiveFacts examine(const std::string& archive) {
    FUNCLOG;
    ArchiveFacts facts;
    const std::string text = UpdateCoordinatorUtils::read_rules_text(archive);
    if (text.empty()) {
        LOG_WARN("FW decoding failed: Could not retrieve rules.json file. Invalid archive?");
        return facts;
    }
    const JsonDeSerializer rules(text);
    std::string type;
    std::vector<Component> components;
    rules.getValue("version", facts.version);
    rules.getValue("type", type);
    rules.getArray("components", components);
    if (type == "firmware" && !components.empty())
        facts.pid = ConvertTo<uint16_t>::From(components[0].pid, base::hex);
    facts.shouldReplug = std::ranges::any_of(components, &Component::shouldReplug);
    return facts;
}

ScheduledUpdateStatusPayload statusOf(const ScheduledUpdatePayload& entry, IUpdateStatus::Phase phase) {
    ScheduledUpdateStatusPayload record;
    record.isOffline = true;
    record.deviceId = entry.serialNumber;
    record.clientInstanceId = entry.clientInstanceId;
    record.type = "status";
    record.eventTime = CloudCommon::GetCurrentTimestampISOFormatted();
    record.name = GetPhaseName(phase);
    record.updateId = entry.updateID;
    return record;
}

void dropDamaged(const ScheduledUpdatePayload& entry) {
    LOG_ERROR("The scheduled update " + entry.updateID + " is dropped, since its archive is damaged");
    ScheduledUpdateStatusPayload record = statusOf(entry, IUpdateStatus::Phase::Failed);
    record.reason = GetErrorShortName(IUpdateStatus::ErrorID::InvalidRules);
    UpdatesStatusFile::append(record);
    std::error_code ignored;
    std::filesystem::remove(entry.archivePath, ignored);
    ScheduledUpdates::change(Corvex::PathUtils::getScheduledUpdatesJsonFilePath(),
                             ScheduledUpdates::Change::RemoveWhenEmpty, [&](ScheduledUpdates& stored) {
                                 std::erase_if(stored.updates, [&](const ScheduledUpdatePayload& other) {
                                     return other.updateID == entry.updateID;
                                 });
                             });
}

std::vector<OwnedDevice> devicesOf(IDeviceManager& manager, uint16_t pid) {
    std::vector<OwnedDevice> devices = DFUHelper::DFUDevice::detail::GetUsbDevices(&manager);
    std::erase_if(devices, [pid](const OwnedDevice& device) { return device->getProductID() != pid; });
    return devices;
}

bool forEachChild(IDeviceManager& manager, const std::function<bool(IConnectedDevice&)>& visit) {
    IDeviceGroup* found = nullptr;
    if (manager.getDevices(&found) != DM_RESULT_SUCCESS || !found) return false;
    const std::unique_ptr<IDeviceGroup, IDisposableDeleter> group(found);
    while (const OwnedDevice device{group->getDevice()})
        for (const BorrowedConnectedDevice& child : GetConnectedDevices(device.get()))
            if (!visit(*child)) return true;
    return true;
}

} // namespace UnattendedUpdate
