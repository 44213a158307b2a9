#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// State of a device, its headset and its lines. For threads and results see `IHostCommand`.
class IHostCommandExt {
public:
    virtual DMResult getBatteryLevel(BatteryLevel& level) const = 0;
    virtual DMResult getHeadsetsInConference(uint32_t& count) const = 0;
    virtual DMResult setHeadsetMute(bool mute) = 0; ///< for the device's own listener; see `IDeviceListener`
    /// Returns DM_RESULT_DATA_NOT_AVAILABLE until the device has answered `sendVersionRequest`.
    virtual DMResult getHeadsetType(HeadsetType& type) const = 0;
    virtual DMResult sendVersionRequest() = 0;
    virtual DMResult setActiveLink(LineType line, bool active) = 0;
    virtual DMResult isLineActive(LineType line, bool& active) const = 0;
    virtual DMResult isLineConnected(LineType line, bool& connected) const = 0;
    virtual DMResult hold(LineType line, bool on) = 0;
    virtual DMResult getHoldState(LineType line, bool& held) const = 0;
    virtual DMResult getAudioLinkState(AudioLinkState& state) const = 0;
    virtual DMResult isHeadsetDocked(bool& docked) const = 0;
    virtual DMResult getHeadsetProductName(wchar_t* name, int length) const = 0;
    virtual DMResult getAudioLocation(AudioLocation& location) const = 0;
    /// Null pointers are skipped. `talkTime` is in minutes. The charge is step `levelIndex` out of
    /// `levelCount` steps.
    virtual DMResult getBatteryInfo(BTBatteryStatus* status, int* talkTime,
                                    BTChargingStatus* charging) const = 0;
    virtual DMResult getBatteryInfo(BTBatteryStatus* status, int* talkTime, BTChargingStatus* charging,
                                    BatteryLevel* level) const = 0;
    virtual DMResult getBatteryInfo(BTBatteryStatus* status, int* talkTime, BTChargingStatus* charging,
                                    BatteryLevel* level, int* levelIndex, int* levelCount) const = 0;
    /// Asks the device for its 16-byte serial number, which `getSerialNumber` returns afterwards.
    virtual DMResult sendSerialNumberReq(SerNumDevType type) = 0;
    virtual DMResult getSerialNumber(SerNumDevType type, uint8_t* buffer, int32_t length) const = 0;
    virtual bool isConstant(uint16_t usage) const = 0; ///< a setting that the device does not let change
    /// Only sends the request. The answer comes as a headset event.
    virtual DMResult getProximity() = 0;
    virtual DMResult enableProximity(bool on) = 0;
    virtual DMResult getHeadsetState(HeadsetState& state) const = 0; ///< worn or not
    virtual DMResult HeadsetPairing(bool on) = 0;
    virtual DMResult getAudioStreaming(bool& on) const = 0;
    virtual DMResult setInterfaceMixing(LineType first, LineType second, bool on) = 0;

protected:
    virtual ~IHostCommandExt() = default;
};
