#include "tools/virtual-headset/PlayedDevice.h"

#include <sstream>

PlayedDevice::Command PlayedDevice::battery(std::function<void(uint8_t)> charge) {
    return {"battery N", "0 empty, 1 low, 2 medium, 3 high, 4 full",
            [charge = std::move(charge)](const std::string& argument) {
                int level = -1;
                if (!(std::istringstream(argument) >> level) || level < 0 || level > 4) return false;
                charge(static_cast<uint8_t>(level));
                return true;
            }};
}
