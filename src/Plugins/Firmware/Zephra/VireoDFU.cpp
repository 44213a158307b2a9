#include "Plugins/Firmware/Zephra/VireoDFU.h"

#include "Api/Devices/DevicePath.h"
#include "Api/Devices/IDeviceSettingsExt.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Firmware/Common/ByCable/HostCommandOf.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr int kLeastBatteryMinutes = 120;
constexpr uint16_t kLastPartition = 7;
constexpr int kPartitionReads = 3;

struct Obstacle : std::runtime_error {
    using runtime_error::runtime_error;
};

[[noreturn]] void giveUp(const char* reason) {
    LOG_ERROR(reason);
    throw Obstacle(reason);
}

/// Converts "1.2" to 0x0102. When there are more than two parts, only the last two count.
uint16_t versionNumber(const std::wstring& version) {
    std::istringstream parts(utf8(version));
    uint16_t number = 0;
    for (std::string part; std::getline(parts, part, '.');) {
        uint16_t value = 0;
        const char* const end = part.data() + part.size();
        if (const auto [stop, error] = std::from_chars(part.data(), end, value);
            error != std::errc() || stop != end)
            giveUp("Error in language ID or version number in rules.json file");
        number = static_cast<uint16_t>(number * 256 + value);
    }
    return number;
}

void requireBattery(const IHostCommandExt& command) {
    BTBatteryStatus status{};
    BTChargingStatus charging{};
    int life = 0;
    if (command.getBatteryInfo(&status, &life, &charging) != DM_RESULT_SUCCESS)
        giveUp("Could not read battery info.");
    LOG_INFO("Battery life: %d", life);
    if (life < kLeastBatteryMinutes) giveUp("Battery life not sufficient for DFU.");
}

struct Partition {
    uint16_t language = 0;
    uint16_t version = 0;
};

/// A device that is busy is asked again, because a pack that cannot be compared is left out of the update.
Partition readPartition(const IDeviceSettingsExt& settings, uint16_t index) {
    for (int read = 1; read <= kPartitionReads; ++read) {
        Partition held;
        uint16_t partition = index, other = 0;
        if (settings.getPartitionInfo(partition, held.language, held.version, other) == DM_RESULT_SUCCESS)
            return held;
        Platform::sleepFor(1s);
    }
    giveUp("Could not read partition info.");
}

/// Returns an empty partition when the device does not hold the language.
Partition partitionOf(const IDeviceSettingsExt& settings, unsigned languageId) {
    for (uint16_t index = 1; index <= kLastPartition; ++index)
        if (const Partition held = readPartition(settings, index); held.language == languageId) return held;
    return {};
}

} // namespace

void VireoDFU::DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                       const std::vector<BTDeviceSettingParams>&) {
    if (plan.empty() || !m_deviceManager) return;
    const HID_VIDPID ids = idsInPath(m_devicePath);
    IDevice* found = nullptr;
    m_deviceManager->getDevice(ids.vid, ids.pid, &found);
    const OwnedDevice filterDevice(found);
    if (!filterDevice) return;

    const auto isLeftOut = [&](const DFUFileDescriptor& component) {
        try {
            return !is_update_acceptable(filterDevice.get(), static_cast<unsigned>(component.languageId),
                                         wide(component.version));
        } catch (const Obstacle&) {
            return true;
        }
    };
    plan.erase(std::remove_if(plan.begin() + 1, plan.end(), isLeftOut), plan.end());
}

void VireoDFU::DoUpdateThread() try { CsrHidDFU::DoUpdateThread(); } catch (const Obstacle& obstacle) {
    report_error(wide(obstacle.what()).c_str());
}

bool VireoDFU::is_update_acceptable(IDevice* device, unsigned int languageId, std::wstring version) {
    FUNCLOG;
    if (!CsrFamilyDFU::is_update_acceptable(device, languageId, version)) return false;
    const uint16_t number = versionNumber(version);
    const auto* const settings = hostCommandOf<IDeviceSettingsExt>(*device);
    const auto* const command = hostCommandOf<IHostCommandExt>(*device);
    if (!settings || !command) giveUp("Could not get extended host command.");
    device->attach(); // the answers come as input reports
    requireBattery(*command);
    if (languageId == 0) return true;
    const Partition held = partitionOf(*settings, languageId);
    // A pack that has not been copied yet may show its version already.
    return held.language != 0 && (number > held.version || (number == held.version && isCopyDue(*device)));
}
