#pragma once

#include "Api/Calls/IUserPreference.h"

#include <atomic>
#include <list>
#include <mutex>
#include <string>

namespace Corvex {
class CallManager;
}

/// The preferences in memory; the configuration manager fills them and keeps the files.
class UserPreference : public IUserPreference {
public:
    /// `manager` is told when the default softphone changes, and when links are no longer to be kept open. It
    /// is not owned.
    explicit UserPreference(Corvex::CallManager* manager) : m_manager(manager) {}

    // clang-format off
    const wchar_t* getMediaPlayerActionIncomingCall() const override { return m_mediaPlayerActionIncomingCall.get(); }
    const wchar_t* mediaPlayerActionCallEnded() const override       { return m_mediaPlayerActionCallEnded.get(); }
    bool           getRingPCAndHS() const override                   { return m_ringPCAndHS; }
    int32_t        getDefaultSoftphone() const override              { return m_defaultSoftphone; }
    int32_t        getEscalateToVoiceSoftPhone() override            { return m_escalateToVoiceSoftPhone; }
    bool           getKeepLinkUp() const override                    { return m_keepLinkUp; }
    bool           getAutoPresence() const override                  { return m_autoPresence; }
    const wchar_t* getDonAction() const override                     { return m_donAction.get(); }
    const wchar_t* getDoffAction() const override                    { return m_doffAction.get(); }
    bool           getSmartLock() const override                     { return m_smartLock; }

    void setMediaPlayerActionIncomingCall(const wchar_t* action) override { m_mediaPlayerActionIncomingCall.set(action); }
    void setMediaPlayerActionCallEnded(const wchar_t* action) override    { m_mediaPlayerActionCallEnded.set(action); }
    void setRingPCAndHS(bool on) override                                 { m_ringPCAndHS = on; }
    void setDefaultSoftphone(int32_t pluginId) override;
    void setEscalateToVoiceSoftPhone(int32_t pluginId) override           { m_escalateToVoiceSoftPhone = pluginId; }
    void setKeepLinkUp(bool on) override;
    void setAutoPresence(bool on) override                                { m_autoPresence = on; }
    void setDonAction(const wchar_t* action) override                     { m_donAction.set(action); }
    void setDoffAction(const wchar_t* action) override                    { m_doffAction.set(action); }
    void setSmartLock(bool on) override                                   { m_smartLock = on; }
    void setKmtp(bool) override                                           {}

    bool           getSmartHold() override                           { return m_smartHold; }
    void           setSmartHold(bool on) override                    { m_smartHold = on; }
    bool           getEnableCitrix() override                        { return m_enableCitrix; }
    void           setEnableCitrix(bool on) override                 { m_enableCitrix = on; }
    bool           getEnableMeadowsong() override                    { return m_enableMeadowsong; }
    void           setEnableMeadowsong(bool on) override             { m_enableMeadowsong = on; }
    const wchar_t* getMeadowsongTheme() const override               { return m_meadowsongTheme.get(); }
    void           setMeadowsongTheme(const wchar_t* theme) override { m_meadowsongTheme.set(theme); }
    bool           getMeadowsongActivation() override                { return m_meadowsongActivation; }
    void           setMeadowsongActivation(bool on) override         { m_meadowsongActivation = on; }
    bool           getPlayGreeting() const override                  { return m_playGreeting; }
    void           setPlayGreeting(bool on) override                 { m_playGreeting = on; }
    const wchar_t* getPlayGreetingFile() const override              { return m_playGreetingFile.get(); }
    void           setPlayGreetingFile(const wchar_t* file) override { m_playGreetingFile.set(file); }
    // clang-format on

private:
    /// Readers hold bare pointers, so a text that was handed out stays where it is until the object ends.
    /// Texts change rarely and between few values: each value is kept once.
    class Text {
    public:
        explicit Text(const wchar_t* text = L"") { set(text); }
        const wchar_t* get() const { return m_current; }
        void set(const wchar_t* text);

    private:
        std::mutex m_mutex;
        std::list<std::wstring> m_values;
        std::atomic<const wchar_t*> m_current = L"";
    };

    Text m_mediaPlayerActionIncomingCall{L"Pause"};
    Text m_mediaPlayerActionCallEnded{L"Play"};
    std::atomic<bool> m_ringPCAndHS = false;
    std::atomic<int32_t> m_defaultSoftphone = 0;
    std::atomic<int32_t> m_escalateToVoiceSoftPhone = 0;
    std::atomic<bool> m_keepLinkUp = false;
    std::atomic<bool> m_autoPresence = false;
    Text m_donAction;
    Text m_doffAction;
    std::atomic<bool> m_smartLock = true;
    std::atomic<bool> m_smartHold = true;
    std::atomic<bool> m_enableCitrix = false;
    std::atomic<bool> m_enableMeadowsong = true;
    Text m_meadowsongTheme;
    std::atomic<bool> m_meadowsongActivation = false;
    std::atomic<bool> m_playGreeting = false;
    Text m_playGreetingFile;
    Corvex::CallManager* const m_manager;
};
