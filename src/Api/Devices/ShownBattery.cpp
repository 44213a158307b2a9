#include "Api/Devices/ShownBattery.h"

#include "Api/Devices/ProductIds.h"

namespace {

/// Rounds down to a multiple of 10.
ShownBattery stepOf(int index, int count) {
    if (count == index + 1) return {ShownBattery::Percent, 100};
    if (count < 2) return {ShownBattery::Unavailable};
    return {ShownBattery::Percent, index * 100 / (count - 1) / 10 * 10};
}

} // namespace

ShownBattery ShownBattery::of(const BatteryWatcherData& data, int productId) {
    const int level = data.batteryLevel;
    if (isIn(ProductSet::kVt6, productId))
        return level >= 0 && level <= 2 ? ShownBattery{Word, level} : ShownBattery();
    if (isIn(ProductSet::kBatteryFromInformation, productId)) return stepOf(data.levelIndex, data.levelCount);
    if (!data.btFromInfo)
        return level >= 0 && level <= BATTERY_LEVEL_FULL ? ShownBattery{Percent, 25 * level} : ShownBattery();
    if (data.batteryStatus == BT_BATTERY_STATUS_UNKNOWN) return {Unavailable};
    return {TalkTime, data.batteryLife};
}
