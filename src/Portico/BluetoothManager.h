#pragma once

#include "Portico/LogWriter.h"

#include <string>

/// Tells whether the computer's Bluetooth is switched on.
class TESSEL_API CvxMacBluetoothManager {
public:
    /// `switches` is the folder in which the system lists its radio switches.
    explicit CvxMacBluetoothManager(std::string switches = "/sys/class/rfkill");
    /// True when at least one Bluetooth controller is on; asked afresh on each call.
    bool isBTPowerOn() const;

private:
    std::string m_switches;
};
