#pragma once

#include "Api/Devices/IWQSettings.h"
#include "DeviceManager/SecondGeneration/Session/WQSession.h"
#include "DeviceManager/SecondGeneration/Settings/WQAccessorMacros.h"

#include <string>

/// The WQ session of one device object, with an accessor for every setting and command. The host command owns
/// it. For threads and results see `IWQSettings` and `WQSession`; it keeps no state beyond the session's.
///
/// The accessors are the rows of WQAccessorList.inc. The addressed form of each, `nameX(…, target)`, reaches
/// the attached device or one behind it; the plain form, `name(…)`, reaches the attached device.
class WQDeviceSettings final : public WQSession, public IWQSettings {
public:
    using WQSession::WQSession;

    // clang-format off
#define WQ_FILE_ACCESSOR(name, CONST, plain, host, child, params, ...) WQ_FORM_##plain(DMResult name params CONST, ;)
#define WQ_ACCESSOR(name, CONST, plain, host, child, params, ...) \
    DMResult name##X WQ_WITH(params, const Target& target) CONST; \
    WQ_FORM_##plain(DMResult name params CONST, ;)
#include "DeviceManager/SecondGeneration/Settings/WQAccessorList.inc"
    // clang-format on

    /// The mute tone under the type that `IDeviceSettings` gives it; the numbers are those of `MuteTone`.
    DMResult getMuteTone(eDeviceRingTone& value) const override;
    DMResult setMuteTone(eDeviceRingTone value) override;
    std::wstring getFirmwareVersionX(VersionType type, const Target& target) const;
    std::wstring getFirmwareVersion(VersionType type) const override {
        return getFirmwareVersionX(type, {});
    }
    AudioBandwidth getAudioBandwidth(LineType line) const override;
    bool isConstant(uint16_t) const override {
        return false;
    }
    /// Hands the data to the host command. Throws `DevMgrExc` when the device does not give one.
    DMResult setData(CustomData kind, const uint8_t* data, int32_t length) override;
    using WQSession::setData;

    /// Call it only on an object that was made with `new`. The host command's own object was not.
    void Release() override {
        delete this;
    }

    // The session's operations, for the interfaces.
    // clang-format off
    DMResult InitDevice() override                                          { return WQSession::InitDevice(); }
    DMResult ExitDevice() override                                          { return WQSession::ExitDevice(); }
    void WQEnable(bool on) override                                         { WQSession::WQEnable(on); }
    bool isCommandSupported(uint16_t id) const override                     { return WQSession::isCommandSupported(id); }
    bool isSettingSupported(uint16_t id) const override                     { return WQSession::isSettingSupported(id); }
    bool isEventSupported(uint16_t id) const override                       { return WQSession::isEventSupported(id); }
    bool SettingExists(uint16_t id) const override                          { return WQSession::SettingExists(id); }
    bool CommandExists(uint16_t id) const override                          { return WQSession::CommandExists(id); }
    bool EventExists(uint16_t id) const override                            { return WQSession::EventExists(id); }
    DMResult Request(WQPacket packet) const override                        { return WQSession::Request(packet); }
    DMResult Response(WQPacket& packet) const override                      { return WQSession::Response(packet); }
    DMResult FileTransferResponse(WQPacket& packet) const override          { return WQSession::FileTransferResponse(packet); }
    DMResult FileTransferNoResponse(WQPacket& packet) const override        { return WQSession::FileTransferNoResponse(packet); }
    DMResult TuningRequest(WQPacket& packet, uint32_t ms) const override    { return WQSession::TuningRequest(packet, ms); }
    void responseIsReceived() override                                      { WQSession::responseIsReceived(); }
    // clang-format on
    DMResult setWQData(CustomData kind, const uint8_t* data, int32_t length) override {
        return WQSession::setWQData(kind, data, length);
    }
};
