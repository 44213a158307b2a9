#pragma once

#include <cstdint>

/// The user's call-handling preferences. Owned by the call manager; may be used from any thread.
/// Texts are terminated, never null and stay valid as long as the object.
class IUserPreference {
public:
    virtual const wchar_t* getMediaPlayerActionIncomingCall() const = 0;
    virtual const wchar_t* mediaPlayerActionCallEnded() const = 0;
    virtual bool getRingPCAndHS() const = 0;
    /// Returns a plug-in id, or 0 when there is no default softphone.
    virtual int32_t getDefaultSoftphone() const = 0;
    virtual int32_t getEscalateToVoiceSoftPhone() = 0;
    virtual bool getKeepLinkUp() const = 0;
    virtual bool getAutoPresence() const = 0;
    virtual const wchar_t* getDonAction() const = 0;
    virtual const wchar_t* getDoffAction() const = 0;
    virtual bool getSmartLock() const = 0;

    virtual void setMediaPlayerActionIncomingCall(const wchar_t* action) = 0;
    virtual void setMediaPlayerActionCallEnded(const wchar_t* action) = 0;
    virtual void setRingPCAndHS(bool on) = 0;
    /// Notifies the display device before it makes the change. The id 0 is ignored.
    virtual void setDefaultSoftphone(int32_t pluginId) = 0;
    virtual void setEscalateToVoiceSoftPhone(int32_t pluginId) = 0;
    virtual void setKeepLinkUp(bool on) = 0;
    virtual void setAutoPresence(bool on) = 0;
    virtual void setDonAction(const wchar_t* action) = 0;
    virtual void setDoffAction(const wchar_t* action) = 0;
    virtual void setSmartLock(bool on) = 0;
    virtual void setKmtp(bool on) = 0;

    virtual bool getSmartHold() = 0;
    virtual void setSmartHold(bool on) = 0;
    virtual bool getEnableCitrix() = 0;
    virtual void setEnableCitrix(bool on) = 0;
    virtual bool getEnableMeadowsong() = 0;
    virtual void setEnableMeadowsong(bool on) = 0;
    virtual const wchar_t* getMeadowsongTheme() const = 0;
    virtual void setMeadowsongTheme(const wchar_t* theme) = 0;
    virtual bool getMeadowsongActivation() = 0;
    virtual void setMeadowsongActivation(bool on) = 0;
    virtual bool getPlayGreeting() const = 0;
    virtual void setPlayGreeting(bool on) = 0;
    virtual const wchar_t* getPlayGreetingFile() const = 0;
    virtual void setPlayGreetingFile(const wchar_t* file) = 0;

    virtual ~IUserPreference() = default;
};
