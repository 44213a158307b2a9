#include "DeviceManager/Manager/BatteryCorrection.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandOption.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/ProductIds.h"
#include "Base/Trace.h"

#include <algorithm>

namespace {

constexpr int kUnknownTalkTime = 0xFFFF;

/// Returns the product's talk time with a full battery in minutes, or 0 when that is not known.
int maxTalkTime(int productId) {
    for (const FullTalkTime& entry : kFullTalkTimes)
        if (entry.products.contains(productId)) return entry.minutes;
    return 0;
}

int percentOfSteps(int index, int count) {
    index = std::clamp(index, 0, count - 1);
    if (index == count - 1) return 100;
    const int percent = static_cast<int>(index * (100.0 / (count - 1)));
    return percent / 10 * 10;
}

} // namespace

bool isBluetoothAdapter(int productId) {
    return isIn(ProductSet::kBluetoothAdapters, productId);
}

bool checkPids(int productId) {
    return isIn(ProductSet::kReportBatteryInformation, productId);
}

bool hasBatteryToShow(int productId) {
    return !isIn(ProductSet::kNoBatteryToShow, productId);
}

bool lacksHeadset(IDevice& device) {
    IHostCommand* command = nullptr;
    device.getHostCommand(&command);
    auto* const options = interfaceOf<IHostCommandOption>(command);
    int lacks = 0;
    return options &&
           options->getOption(COMMAND_OPTION_LACKS_HEADSET, &lacks, 0, nullptr) == DM_RESULT_SUCCESS && lacks;
}

void getBatteryCorrectedData(BatteryWatcherData& data, int productId) {
    data.talkTimeH = data.batteryLife / 60;
    data.talkTimeMin = data.batteryLife % 60;
    data.batteryPercent = data.batteryStatus * 20;
    data.batteryLevelSpecific = data.batteryLevel * 25;
    LOG_DEBUG("Battery Status: %d hours, %d minutes", data.talkTimeH, data.talkTimeMin);

    if (isIn(ProductSet::kThreeBatteryLevels, productId)) data.batteryPercent = data.batteryLevel * 50;

    const int full = maxTalkTime(productId);
    LOG_DEBUG(full != 0 ? "isDeviceWithTalkTime: true" : "isDeviceWithTalkTime: false");
    data.btFromInfo = full != 0 || isIn(ProductSet::kBatteryFromInformation, productId);
    if (data.batteryLife == kUnknownTalkTime) {
        // A single step says nothing. The status does then.
        if (data.levelCount > 1) data.batteryPercent = percentOfSteps(data.levelIndex, data.levelCount);
    } else if (full != 0) {
        const auto left = static_cast<unsigned>(data.talkTimeH * 60 + data.talkTimeMin);
        data.batteryPercent = static_cast<int>(std::min(left, static_cast<unsigned>(full))) * 100 / full;
    }

    if (data.batteryLevelSpecific > 100) {
        LOG_ERROR("Battery Level above regular: %d", data.batteryLevelSpecific);
        data.batteryLevelSpecific = 100;
    }
    if (data.batteryPercent > 100) {
        LOG_ERROR("Battery percentage above regular: %d%%", data.batteryPercent);
        data.batteryPercent = 100;
    }
}

std::chrono::minutes getBatteryInfoPullInterval(const BatteryWatcherData& data) {
    using namespace std::chrono;
    constexpr minutes kRarely = days(7);
    if (!data.btFromInfo) return kRarely;
    if (data.batteryLife == 0) return 0min;
    if (data.batteryLife <= 10) return kRarely;
    if (data.batteryLife <= 30) return 1min;
    if (data.batteryLife <= 120) return 4min;
    return 10min;
}
