#include "Updates/UpdateCoordinator/UnattendedUpdate.h"

#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceManager.h"
#include "Base/JsonDeSerializer.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Updates/UpdateCoordinator/UpdateCoordinatorUtils.h"

#include <algorithm>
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
