#pragma once

#include "Api/Devices/DeviceEnums.h"
#include "CallManager/DeviceLines.h"
#include "CallManager/KnownDevice.h"
#include "Portico/Clock.h"

#include <chrono>
#include <memory>
#include <optional>
#include <set>
#include <string>

class IDevice;
class IDeviceExt;
class IDeviceListener;
class IHostCommand;

namespace Corvex {

class Call;
class ICallHandler;

/// These return objects that the device owns and that live as long as it does. They return null when `device`
/// is null or has no such object.
IDeviceListener* listenerOf(IDevice* device);
IHostCommand* hostCommandOf(IDevice* device);
IDeviceExt* extensionOf(IDevice* device); ///< knows the devices that are connected behind this one

// The families of devices that take part in calls differently.
bool isGorvathDevice(IDevice* device);
bool isOstrelDevice(IDevice* device);
bool isVt6Device(IDevice* device);
bool isOrrinDevice(IDevice* device);
bool isMarivoDevice(IDevice* device);
bool isMultiInterfaceDevice(IDevice* device); ///< several lines (desk phone, computer, mobile) on one base

bool hasPhoneLines(IDevice* device);      ///< a base that joins the lines of several phones
bool takesNoPartInCalls(IDevice* device); ///< a headset without call control

/// The settings of a device that say what undocking its headset does.
struct UndockingSettings {
    bool answers = false;
    bool dialTone =
        false; ///< Only a base with several lines is asked for it, and only while there is no call.
};

/// The call manager's record of one attached call-control device. Owned by the call manager, used only under
/// its main lock. `m_iDevice` ends the device with `Release` when the last share goes; free the handler
/// before it.
struct DeviceInfo {
    explicit DeviceInfo(std::shared_ptr<IDevice> device); ///< Reads the path, the identity and the family.

    IDeviceListener* listener() const { return listenerOf(m_iDevice.get()); }
    IHostCommand* hostCommand() const { return hostCommandOf(m_iDevice.get()); }
    /// Returns true also while a mute that the device has ignored is tried again: calls stay muted meanwhile.
    /// Returns false when the device cannot tell.
    bool isMuted() const;
    /// The user has opened its microphone, and the event that tells it has yet to be handled.
    bool isJustOpened() const;
    KnownDevice known() const { return {m_identity, m_path}; }
    void closeLine(LineType line) const; ///< Takes it off hold first, which takes a moment.
    LineKind lineKind() const;
    /// Whether its audio link may be open. A base with several lines is never known to be closed.
    bool mayHaveOpenLink() const;
    /// Whether another program has opened or closed the audio since the call manager has last decided on it.
    std::optional<bool> audioWishOfOthers() const;
    void overruleOthers(); ///< The call manager decides on the audio now.

    std::shared_ptr<IDevice> m_iDevice;
    std::wstring m_path; ///< the device's path
    std::wstring m_identity;
    bool m_isGorvath;
    bool m_isOrrin;
    bool m_isMarivo;
    bool m_isVt6;
    bool m_isHid2;           ///< speaks the second protocol generation
    bool m_isMultiInterface; ///< several lines (desk phone, computer, mobile) on one base
    /// At the last event that told of its mute or when a call began on it, unless it was opened here since.
    bool m_wasMuted = false;
    bool m_audioOff = false;
    int m_audioCommand = 0;        ///< the number of the last one when the call manager decided
    bool m_mayBeOpen = false;      ///< its audio was opened last, by a command or by the headset
    bool m_mustClose = false;      ///< its last call has ended, and its line has not been seen closed since
    UndockingSettings m_undocking; ///< as they were when the headset was last undocked
    bool m_toldToRing = false;     ///< got `ring(true)` and no `ring(false)` since
    HeadsetStateChange m_lastAudioChange =
        HS_STATE_CHANGE_MONO_OFF; ///< the last MONO_ON or MONO_OFF reported
    std::shared_ptr<ICallHandler> m_callHandler;
    Platform::TimePoint m_lastAudioSwitch{};      ///< when it was added or its audio switched last
    std::string m_callerId;                       ///< of the current mobile call
    std::wstring m_dialBuffer;                    ///< digits typed on a display device
    std::set<std::shared_ptr<Call>> m_shownCalls; ///< on its screen
    std::weak_ptr<Call> m_heldByCord;             ///< the call that smart hold held when the cord was pulled
};

} // namespace Corvex
