#pragma once

#include "Api/Devices/DFUEventArgs.h"
#include "Api/Devices/DMResult.h"
#include "Api/Devices/EventRecords.h"
#include "Api/Devices/IDisposable.h"
#include "Api/Devices/MOCDisplayEventArgs.h"

#include <cstdint>

/// The decoded events of one device.
///
/// An object that implements `IDeviceEvents` offers further kinds of events through the extension interfaces
/// below; a caller reaches them through `getQuery` or by a `dynamic_cast`.
///
/// All callbacks come on the thread that reads the device's input reports, in the order of the reports. They
/// must not block for long nor wait for an answer of the same device. Listeners are not owned: unregister
/// them before they end. Unregistering waits while that listener is being called on another thread.
/// Registering returns DM_RESULT_ILLEGAL_ARGUMENT for null, and DM_RESULT_FAIL for a listener that is
/// registered already. Unregistering returns DM_RESULT_NOT_FOUND for a listener that is not registered.

// ---- Callbacks

class IDeviceEventsCallback {
public:
    virtual void onTalkButtonPressed(const DeviceEventArgs& args) = 0;
    virtual void onButtonPressed(const DeviceEventArgs& args) = 0; ///< every button, talk and mute included
    virtual void onMuteStateChanged(const DeviceEventArgs& args) = 0;
    virtual void onAudioStateChanged(const DeviceEventArgs& args) = 0;
    virtual void onFlashButtonPressed(const DeviceEventArgs& args) = 0;
    virtual void onSmartButtonPressed(const DeviceEventArgs& args) = 0;

protected:
    virtual ~IDeviceEventsCallback() = default;
};

class IDeviceEventsExtCallback {
public:
    virtual void onBatteryLevelChanged(const BatteryLevelEventArgs& args) = 0;
    virtual void onHeadsetStateChanged(const HeadsetStateEventArgs& args) = 0;

protected:
    virtual ~IDeviceEventsExtCallback() = default;
};

class IBaseEventsCallback {
public:
    virtual void onBaseEventReceived(const BaseEventArgs& args) = 0;

protected:
    virtual ~IBaseEventsCallback() = default;
};

/// Call state of a mobile phone that is paired with the device.
class IMobilePresenceEventsCallback {
public:
    virtual void onPresenceChanged(const MobilePresenceEventArgs& args) = 0;

protected:
    virtual ~IMobilePresenceEventsCallback() = default;
};

/// The call-control state that the device keeps for the computer's own phone program.
class IMOCEventsCallback {
public:
    virtual void onMOCStateChanged(const MOCEventArgs& args) = 0;
    virtual void onMOCHookChanged(const MOCEventArgs& args) = 0;
    virtual void onMOCEvent(const MOCEventArgs& args) = 0;

protected:
    virtual ~IMOCEventsCallback() = default;
};

/// Calls that a display device knows of.
class IMOCEventsExtCallback {
public:
    virtual void onMOCDisplayData(const MOCDisplayEventArgs& args) = 0;

protected:
    virtual ~IMOCEventsExtCallback() = default;
};

/// The device noticed sound on the computer's speaker or microphone line.
class IAudioSenseEventsCallback {
public:
    virtual void onAudioSenseChanged(const AudioSenseEventArgs& args) = 0;

protected:
    virtual ~IAudioSenseEventsCallback() = default;
};

class IHIDPipeEventsCallback {
public:
    virtual void onHIDPipeEventReceived(const HIDPipeEventArgs& args) = 0;

protected:
    virtual ~IHIDPipeEventsCallback() = default;
};

class IDFUEventsCallback {
public:
    virtual void onDFUEventReceived(const DFUEventArgs& args) = 0;

protected:
    virtual ~IDFUEventsCallback() = default;
};

class IAudioIntelligenceEventsCallback {
public:
    virtual void onAALAcousticIncidentReportRecieved(const AALAcousticIncidentReportEventArgs& args) = 0;
    virtual void onAALTWAReportRecieved(const AALTWAReportEventArgs& args) = 0;
    virtual void onConversationDynamicsReportRecieved(const ConversationDynamicsReportEventArgs& args) = 0;

protected:
    virtual ~IAudioIntelligenceEventsCallback() = default;
};

class ILinkQualityEventsCallback {
public:
    virtual void onLinkQualityRecieved(const LinkQualityEventArgs& args) = 0;

protected:
    virtual ~ILinkQualityEventsCallback() = default;
};

// ---- Events

class IDeviceEventsQuery;

class IDeviceEvents {
public:
    virtual IDeviceEventsQuery* getQuery() = 0; ///< lives as long as the events object
    virtual DMResult regCbDeviceEvents(IDeviceEventsCallback* callback) = 0;
    virtual DMResult unregCbDeviceEvents(IDeviceEventsCallback* callback) = 0;
    /// Decodes one input report, its report id in byte 0, and fires its events before it returns.
    /// Only the device object calls it. Returns DM_RESULT_FAIL when the report cannot be read, and never
    /// throws.
    virtual DMResult setInputReport(const uint8_t* report, int32_t length) = 0;

protected:
    virtual ~IDeviceEvents() = default;
};

/// The events object as its device owns it. `Release` destroys the object.
class IDeviceEventsDisposable : public IDisposable, public IDeviceEvents {};

class IDeviceEventsExt {
public:
    virtual DMResult regCbDeviceEventsExt(IDeviceEventsExtCallback* callback) = 0;
    virtual DMResult unregCbDeviceEventsExt(IDeviceEventsExtCallback* callback) = 0;

protected:
    virtual ~IDeviceEventsExt() = default;
};

class IBaseEvents {
public:
    virtual DMResult regCbBaseEvents(IBaseEventsCallback* callback) = 0;
    virtual DMResult unregCbBaseEvents(IBaseEventsCallback* callback) = 0;

protected:
    virtual ~IBaseEvents() = default;
};

class IMobilePresenceEvents {
public:
    virtual DMResult regCbMobilePresenceEvents(IMobilePresenceEventsCallback* callback) = 0;
    virtual DMResult unregCbMobilePresenceEvents(IMobilePresenceEventsCallback* callback) = 0;

protected:
    virtual ~IMobilePresenceEvents() = default;
};

class IMOCEvents {
public:
    virtual DMResult regCbMOCEvents(IMOCEventsCallback* callback) = 0;
    virtual DMResult unregCbMOCEvents(IMOCEventsCallback* callback) = 0;

protected:
    virtual ~IMOCEvents() = default;
};

class IMOCEventsExt {
public:
    virtual DMResult regCbMOCEventsExt(IMOCEventsExtCallback* callback) = 0;
    virtual DMResult unregCbMOCEventsExt(IMOCEventsExtCallback* callback) = 0;

protected:
    virtual ~IMOCEventsExt() = default;
};

class IHIDPipeEvents {
public:
    virtual DMResult regCbHIDPipeEvents(IHIDPipeEventsCallback* callback) = 0;
    virtual DMResult unregCbHIDPipeEvents(IHIDPipeEventsCallback* callback) = 0;

protected:
    virtual ~IHIDPipeEvents() = default;
};

class IAudioSenseEvents {
public:
    virtual DMResult regCbAudioSenseEvents(IAudioSenseEventsCallback* callback) = 0;
    virtual DMResult unregCbAudioSenseEvents(IAudioSenseEventsCallback* callback) = 0;

protected:
    virtual ~IAudioSenseEvents() = default;
};

class IDFUEvents {
public:
    virtual DMResult registerCallback(IDFUEventsCallback* callback) = 0;
    virtual DMResult unregisterCallback(IDFUEventsCallback* callback) = 0;

protected:
    virtual ~IDFUEvents() = default;
};

class IAudioIntelligenceEvents {
public:
    virtual DMResult regCbAudioIntelligenceEvents(IAudioIntelligenceEventsCallback* callback) = 0;
    virtual DMResult unregCbAudioIntelligenceEvents(IAudioIntelligenceEventsCallback* callback) = 0;

protected:
    virtual ~IAudioIntelligenceEvents() = default;
};

class ILinkQualityEvents {
public:
    virtual DMResult regCbLinkQualityEvents(ILinkQualityEventsCallback* callback) = 0;
    virtual DMResult unregCbLinkQualityEvents(ILinkQualityEventsCallback* callback) = 0;

protected:
    virtual ~ILinkQualityEvents() = default;
};

/// Hands out the interfaces of one events object. Each overload stores the interface and returns true, or
/// stores null and returns false when the object does not implement it.
class IDeviceEventsQuery {
public:
    virtual bool query(IDeviceEvents** out) = 0;
    virtual bool query(IDeviceEventsExt** out) = 0;
    virtual bool query(IBaseEvents** out) = 0;
    virtual bool query(IHIDPipeEvents** out) = 0;
    virtual bool query(IMobilePresenceEvents** out) = 0;
    virtual bool query(IMOCEventsCallback** out) = 0;
    virtual bool query(IMOCEvents** out) = 0;
    virtual bool query(IMOCEventsExtCallback** out) = 0;
    virtual bool query(IMOCEventsExt** out) = 0;
    virtual bool query(IAudioSenseEventsCallback** out) = 0;
    virtual bool query(IAudioSenseEvents** out) = 0;
    virtual bool query(IAudioIntelligenceEventsCallback** out) = 0;
    virtual bool query(IAudioIntelligenceEvents** out) = 0;
    virtual bool query(ILinkQualityEventsCallback** out) = 0;
    virtual bool query(ILinkQualityEvents** out) = 0;

protected:
    virtual ~IDeviceEventsQuery() = default;
};
