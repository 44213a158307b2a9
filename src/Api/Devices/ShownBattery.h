#pragma once

#include "Api/Devices/IBatteryWatcher.h"

/// What people read of a battery, in the window as in the tray.
struct ShownBattery {
    enum Kind { Nothing, Unavailable, Percent, Word, TalkTime };

    Kind kind = Nothing;
    /// Percent; 0 to 2 for low, medium and high; or minutes.
    int value = 0;

    /// Each product family counts in its own way. Nothing is shown of a level outside its scale.
    static ShownBattery of(const BatteryWatcherData& data, int productId);
};
