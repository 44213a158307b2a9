#include "DeviceManager/Manager/BatteryCorrection.h"

#include "Api/Devices/ProductIds.h"
#include "Base/Trace.h"

#include <algorithm>

namespace {

constexpr int kUnknownTalkTime = 0xFFFF;

// clang-format off
struct FullTalkTime {
    ProductRange products;
    int minutes;
};
constexpr FullTalkTime kFullTalkTimes[] = {
    {{0x158},         270},
    {{0x106, 0x109},  360},
    {{0x117, 0x119},  360},
    {{0x11E, 0x121},  360},
    {{0x12E},         360},
    {{0x140, 0x143},  360},
    {{0x113, 0x115},  420},
    {{0x122, 0x123},  420},
    {{0x130},         420},
    {{0x132, 0x135},  420},
    {{0x146},         540},
    {{0x152},         540},
    {{0x159},         540},
    {{0x14D, 0x14E},  720},
    {{0x154},         720},
    {{0x156, 0x157},  720},
    {{0x162},         720},
    {{0xA512},        720},
    {{0xB01A},        720},
    {{0x127},         886},
    {{0x151},         886},
    {{0xA511},        886},
    {{0x167, 0x16C}, 1080},
    {{0x147},        1320},
    {{0x14B},        1980},
    {{0x155},        1980},
    {{0x15A, 0x15B}, 1980},
};
// clang-format on

/// Returns the product's talk time with a full battery in minutes, or 0 when that is not known.
int maxTalkTime(int productId) {
    for (const FullTalkTime& entry : kFullTalkTimes)
        if (entry.products.contains(productId)) return entry.minutes;
    return 0;
}

int percentOfSteps(int index, int count) {
    if (count < 1) return 0;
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

void getBatteryCorrectedData(BatteryWatcherData& data, int productId) {
    data.talkTimeH = data.batteryLife / 60;
    data.talkTimeMin = data.batteryLife % 60;
    data.batteryPercent = data.batteryStatus * 20;
    data.batteryLevelSpecific = data.batteryLevel * 25;
    LOG_DEBUG("Battery Status: %d hours, %d minutes", data.talkTimeH, data.talkTimeMin);

    if (isIn(ProductSet::kThreeBatteryLevels, productId)) data.batteryPercent = data.batteryLevel * 50;

    const int full = maxTalkTime(productId);
    LOG_DEBUG(full != 0 ? "isDeviceWithTalkTime: true" : "isDeviceWithTalkTime: false");
    if (full != 0) {
        const auto left = static_cast<unsigned>(data.talkTimeH * 60 + data.talkTimeMin);
        data.btFromInfo = true;
        data.batteryPercent = static_cast<int>(std::min(left, static_cast<unsigned>(full))) * 100 / full;
    } else {
        data.btFromInfo = isIn(ProductSet::kBatteryFromInformation, productId);
        if (data.batteryLife == kUnknownTalkTime)
            data.batteryPercent = percentOfSteps(data.levelIndex, data.levelCount);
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
