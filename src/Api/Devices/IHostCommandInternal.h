#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// The device's own events object and listener store here what the device reports. The operations of the
/// other interfaces answer from these values.
///
/// The version getters write the text, terminated, and its length with the terminator.
/// They return DM_RESULT_ILLEGAL_ARGUMENT for a null buffer or one that is too small, and
/// DM_RESULT_DATA_NOT_AVAILABLE until the device has reported the version. The setters ignore null.
class IHostCommandInternal {
public:
    virtual bool isExclusive() const = 0; ///< signed on as call manager
    virtual bool checkCallActive() const = 0;
    virtual bool getMuteState() const = 0;
    virtual void setMuteState(bool muted) = 0;
    virtual DMResult getBaseVersion(wchar_t* text, uint32_t& length) const = 0;
    virtual void setBaseVersion(const wchar_t* text) = 0;
    virtual DMResult getRemoteVersion(wchar_t* text, uint32_t& length) const = 0;
    virtual void setRemoteVersion(const wchar_t* text) = 0;
    virtual DMResult getPICVersion(wchar_t* text, uint32_t& length) const = 0;
    virtual void setPICVersion(const wchar_t* text) = 0;
    virtual DMResult getBTFWVersion(wchar_t* text, uint32_t& length) const = 0;
    virtual void setBTFWVersion(const wchar_t* text) = 0;
    virtual void setTuningFileVersion(const wchar_t* text) = 0;
    virtual void setHeadsetID(HeadsetType type) = 0;
    /// The capability bits of the device. A first-generation device may need half a second to report them.
    virtual uint32_t getFeatureSupported() const = 0;
    virtual void setFeatureSupported(uint32_t bits) = 0;
    virtual void setCallerId(const wchar_t* text) = 0;
    virtual void setProductId(int32_t id) = 0;
    virtual void setVersionNumber(int32_t version) = 0;
    virtual DMResult retrieveDialedKey(uint32_t& key) = 0;

protected:
    virtual ~IHostCommandInternal() = default;
};
