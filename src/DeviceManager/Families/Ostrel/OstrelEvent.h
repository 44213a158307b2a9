#pragma once

#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"

#include <optional>
#include <string>

class OstrelCommandBase;

/// Decodes the input reports of headsets that pair with a mobile phone. Beside what all first-generation
/// devices send, they answer text commands; the answers become events and go to the host command, if that is
/// an `OstrelCommandBase`.
class OstrelEvent final : public BaseDeviceEvents {
public:
    explicit OstrelEvent(IDevice* device);

    DMResult setInputReport(const uint8_t* report, int32_t length) override;

private:
    struct Answer;
    static const Answer kAnswers[];

    bool handleReportId(const uint8_t* report, int32_t length);
    void wearingStateReceived(const uint8_t* report, int32_t length);
    void usagesReceived(const uint8_t* report, int32_t length);
    void usageMade(USAGE usage, const uint8_t* report, int32_t length);
    void usageBroken(USAGE usage, const uint8_t* report, int32_t length);
    void dockStateReceived(const uint8_t* report, int32_t length);
    void muteStateChanged();
    void headsetOutOfRange();

    void HandlePipeData(const uint8_t* report, int32_t length);
    void textReceived(const std::string& text);
    // These handle the headset's answers. They throw when a field that should be a number is not one.
    void productNameReceived(const std::string& value);
    void batteryReceived(const std::string& value);
    void callerIdReceived(const std::string& value);
    void proximityReceived(const std::string& value);
    void proximityReportingReceived(const std::string& value);
    void fireProximity(int32_t proximity);

    OstrelCommandBase* ostrelCommand() const; ///< null when the host command is of another class

    std::optional<uint8_t> m_pipeModeReport;
    std::optional<uint32_t> m_dockState; ///< the last one; it comes with every change of the battery
};
