#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/EventRecords.h"
#include "Api/Devices/IDisplayDeviceCall.h"
#include "Api/Devices/IDisposable.h"

#include <cstdint>

/// Call-control events of one device. They come on the thread that reads the device's input reports; do not
/// block in them. HS_STATE_CHANGE_MUTE_ON and HS_STATE_CHANGE_MUTE_OFF may come on another thread, and the
/// device must not be released in them.
class IDeviceListenerCallback {
public:
    virtual void onHeadsetButtonPressed(const DeviceListenerEventArgs& args) = 0;
    virtual void onHeadsetStateChanged(const DeviceListenerEventArgs& args) = 0;
    virtual void onBaseButtonPressed(const DeviceListenerEventArgs& args) = 0;
    virtual void onBaseStateChanged(const DeviceListenerEventArgs& args) = 0;
    virtual void onATDStateChanged(const DeviceListenerEventArgs& args) = 0;

protected:
    virtual ~IDeviceListenerCallback() = default;
};

class IDeviceListenerQuery;

struct AudioCommand {
    AudioState state = AUDIO_STATE_UNKNOWN;
    int number = 0; ///< of all commands to this device so far
};

/// The call-control view of one device: what calls do to it, and what its buttons do to calls.
/// May be used from any thread. An operation that the device does not offer returns DM_RESULT_NOT_SUPPORTED.
class IDeviceListener {
public:
    virtual IDeviceListenerQuery* getQuery() = 0; ///< lives as long as the listener
    virtual DMResult ring(bool on) = 0;
    virtual DMResult getAudioState(AudioState& state) const = 0;
    virtual DMResult setAudioState(AudioState state) = 0;
    /// The state that the device has reported or taken last, the same for all objects of the device. The
    /// device is asked only while nothing is known.
    virtual DMResult getMute(bool& mute) const = 0;
    /// A wish of the computer. Every change of the mute, by whatever way, reaches each callback of each
    /// object of the device once, as HS_STATE_CHANGE_MUTE_ON or HS_STATE_CHANGE_MUTE_OFF, so also the
    /// caller's own, and also when the device reports nothing. No lock is held meanwhile.
    ///
    /// Changes reach the device at most once a second. A change that comes sooner is held back, and the call
    /// returns DM_RESULT_SUCCESS. A newer wish, or the user's own key, cancels it.
    virtual DMResult setMute(bool mute) = 0;
    virtual DMResult getDeskrest(bool& on) const = 0; ///< lifting the headset from its rest answers a call
    virtual DMResult setDeskrest(bool on) = 0;
    virtual DMResult getAudioMixerState(int32_t& state) const = 0;
    virtual DMResult setAudioMixerState(int32_t state) = 0;
    virtual DMResult getDefaultLine(LineType& line) const = 0;
    virtual DMResult setDefaultLine(LineType line) = 0;
    virtual DMResult inCall(bool active) = 0; ///< tells the device whether a softphone call is up
    virtual DMResult setActiveLink(LineType line, bool active) = 0;
    virtual DMResult isLineActive(LineType line, bool& active) const = 0;
    virtual DMResult hold(LineType line, bool on) = 0;
    virtual DMResult getHoldState(LineType line, bool& on) = 0;
    virtual DMResult getAudioLinkState(AudioLinkState& state) const = 0;
    virtual DMResult getAudioLocation(AudioLocation& location) const = 0;
    /// Listeners are not owned. Unregistering waits while that listener is being called on another thread.
    virtual DMResult registerCallback(IDeviceListenerCallback* callback) = 0;
    virtual DMResult unregisterCallback(IDeviceListenerCallback* callback) = 0;
    virtual DMResult setInterfaceMixing(LineType first, LineType second, bool on) = 0;
    /// Asks the device for its mute, which may have changed while the device left questions unanswered. Do
    /// this before anything is written to it, because that may repeat the older state.
    virtual DMResult refreshMute() = 0;
    /// Whether the device has ignored a mute that is still being tried again. Its microphone is open
    /// meanwhile.
    virtual bool ignoresMute() const = 0;
    /// Whether the device has opened its microphone by itself. Some headsets do that with their audio link.
    virtual bool hasLostMute() const = 0;
    /// The last call of `setAudioState` that the device has taken, whoever made it.
    virtual AudioCommand lastAudioCommand() const = 0;

protected:
    virtual ~IDeviceListener() = default;
};

/// The listener as its device owns it. `Release` destroys the object.
class IDeviceListenerDisposable : public IDisposable, public IDeviceListener {};

struct DM_DateTime {
    uint16_t year = 0;
    uint8_t month = 0; ///< 1 to 12
    uint8_t day = 0;
    uint8_t hour = 0;
    uint8_t minute = 0;
    uint8_t second = 0;
};

/// What the host shows on a device with a screen, and what the user picked there.
class IDisplayDeviceListener {
public:
    virtual DMResult setLocale(uint32_t locale) = 0;
    virtual DMResult setPresence(DDSoftphoneID softphone, DDPresence presence) = 0;
    virtual DMResult setDefaultSoftphone(DDSoftphoneID softphone) = 0;
    virtual DMResult setDateTime(const DM_DateTime& dateTime) = 0;
    virtual DMResult setDateTimeFormat(uint32_t format) = 0;
    virtual DMResult setSoftphoneName(DDSoftphoneID softphone, const wchar_t* name) = 0;
    /// Shows the calls in this order. The caller keeps them.
    virtual DMResult setMultiCallState(int32_t count, IDisplayDeviceCall** calls) = 0;
    /// These return the softphone and the name (or number) that the user picked in the device's call log.
    /// Read them when BASE_BUTTON_MAKE_CALL_FROM_CALL_LOG arrives. The text lives as long as the listener.
    virtual DDSoftphoneID getSoftphoneID() = 0;
    virtual const wchar_t* getMakeCallName() = 0;

protected:
    virtual ~IDisplayDeviceListener() = default;
};

/// Receives the keys dialled on a device, see DialKeyHandler.
class IDialedKeyReceiver {
public:
    virtual void DialedKeyArrival(const uint32_t& key) = 0;

protected:
    virtual ~IDialedKeyReceiver() = default;
};

/// Lets a caller raise events as if the device had sent them. Second-generation devices only.
class ISequinListener {
public:
    virtual void simulateMuteEvent(bool muted) = 0;
    virtual void simulateMakeBreakEvent(bool connected) = 0;

protected:
    virtual ~ISequinListener() = default;
};

/// Hands out the interfaces of one listener. Each overload stores the interface and returns true, or stores
/// null and returns false when the listener does not implement it.
class IDeviceListenerQuery {
public:
    virtual bool query(IDeviceListener** out) = 0;
    virtual bool query(IDisplayDeviceListener** out) = 0;
    virtual bool query(ISequinListener** out) = 0;

protected:
    virtual ~IDeviceListenerQuery() = default;
};
