#pragma once

#include "Api/Devices/IATDCommand.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include <string>

/// The host command of base stations that take the calls of a desk phone, of the computer and of a paired
/// mobile phone.
class MarivoCommand final : public BaseHostCommand, public IATDCommand {
public:
    using BaseHostCommand::BaseHostCommand;

    // IHostCommand
    DMResult getAudioState(AudioState& state) const override;
    DMResult setAudioState(AudioState state) override;
    DMResult registerCommand(RegistrationType type) override { return registerWithPauses(type); }
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType feature) const override;

    // IHostCommandExt. Most operations on a line return DM_RESULT_ILLEGAL_ARGUMENT for an unknown one.
    DMResult setHeadsetMute(bool mute) override;
    DMResult setActiveLink(LineType line, bool active) override;
    DMResult isLineActive(LineType line, bool& active) const override;
    /// Supports LINE_TYPE_MOBILE only.
    DMResult isLineConnected(LineType line, bool& connected) const override;
    DMResult hold(LineType line, bool on) override;
    DMResult getHoldState(LineType line, bool& held) const override;
    DMResult getAudioLocation(AudioLocation& location) const override;

    // IDeviceSettings
    DMResult getDECTMode(bool& on) const override;
    DMResult getAntiStartleEnabled(bool& on) const override;
    DMResult setAntiStartleEnabled(bool on) override;
    DMResult getG616Enabled(bool& on) const override;
    DMResult setG616Enabled(bool on) override;
    DMResult setTWAPeriod(TWAPeriod value) override;

    // IATDCommand
    DMResult AnswerMobileCall() override;
    DMResult EndMobileCall() override;
    DMResult Redial() override;
    /// `number` must end with a zero, and `length` is ignored. When the number does not fit into a report, it
    /// dials nothing and returns DM_RESULT_BUFFER_TOO_SMALL.
    DMResult MakeMobileCall(const wchar_t* number, int length) override;
    DMResult GetMobileCallStatus() override;
    const wchar_t* getCallerId() const override { return callerId(); }
    DMResult MuteMobileCall(bool) override { return DM_RESULT_NOT_SUPPORTED; }

private:
    DMResult sendHidPipeData(uint8_t command, uint8_t subCode, const std::wstring& number = {});
    DMResult GetFirmwareVersion(VersionType type, std::wstring& version) const;
};
