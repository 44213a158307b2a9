#pragma once

#include "DeviceManager/FirstGeneration/SimpleDeviceEvents.h"

#include <optional>

/// Decodes the input reports of the USB adapter that `Tq58Command` commands, and tells that object its
/// versions.
class Tq58Event final : public SimpleDeviceEvents {
public:
    explicit Tq58Event(IDevice* device);

    DMResult setInputReport(const uint8_t* report, int32_t length) override;

private:
    void usageMade(USAGE usage) override;
    void usageBroken(USAGE usage) override;
    void GetTavikVersion(const uint8_t* report, int32_t length);
    void MuteChanged(const DeviceEventArgs& args);
    void talkChanged();

    std::optional<uint8_t> m_versionReport; ///< id of the input report that brings the versions
};
