#pragma once

#include "Api/Devices/IDeviceListener.h"
#include "Api/Sessions/ICallCommand.h"
#include "Api/Sessions/ICallEvents.h"
#include "Api/Sessions/IPlugin.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/Sessions/Singleton.h"
#include "Base/BlockingQueue.h"
#include "Base/Timer.h"

#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

/// Base of the softphone plug-ins. It watches for the softphone's programs, keeps a session with the session
/// manager while one of them runs, and calls the derived class back to link up with the softphone.
///
/// All hooks run on one worker thread, one at a time and in the order of their events; nobody waits for them.
/// The worker runs from `init` to `exit`, so no hook may call either. The host destroys the object only after
/// `exit`.
///
/// A derived class is a `Singleton` and passes its own form of `ProcWatcher_Callback`:
///
///     class ExamplePlugin : public TesselPlugin {
///     public:
///         ExamplePlugin() : TesselPlugin({…}, &ProcWatcher_Callback<ExamplePlugin>) {}
class TesselPlugin : public IPlugin, public ISessionManagerEvents, public IDeviceListenerCallback {
public:
    struct Softphone {
        int32_t pluginId;
        std::wstring name;                     ///< also the session's
        std::vector<std::wstring> executables; ///< the plug-in is attached while one of them runs
        /// The plug-in gets the call-control events of the active device: the operations of
        /// `IDeviceListenerCallback`, on the device's thread.
        bool attachToDevice = false;
    };

    TesselPlugin(Softphone softphone, ProcWatch_Callback processCallback);
    ~TesselPlugin() override = default;
    TesselPlugin(const TesselPlugin&) = delete;
    TesselPlugin& operator=(const TesselPlugin&) = delete;

    int32_t init(ISessionManager* sessionManager, ISessionManagerInt* sessionManagerInt) final;
    int32_t exit() final;
    /// Writes nothing when the name does not fit with its terminator. Always returns 0.
    int32_t getPluginName(wchar_t* buffer, int32_t capacity) final;

    bool OnCallStateChanged(const CallStateEventArgs& args) final;
    bool OnDeviceStateChanged(const DeviceStateEventArgs& args) final;

    void onHeadsetButtonPressed(const DeviceListenerEventArgs&) override {}
    void onHeadsetStateChanged(const DeviceListenerEventArgs&) override {}
    void onBaseButtonPressed(const DeviceListenerEventArgs&) override {}
    void onBaseStateChanged(const DeviceListenerEventArgs&) override {}
    void onATDStateChanged(const DeviceListenerEventArgs&) override {}

protected:
    /// `T` is the plug-in's own class: the process watch calls plain functions, which find only singletons.
    template <typename T>
    static void ProcWatcher_Callback(ProcWatch_Args args) {
        Singleton<T>::GetInstance()->processChanged(args.ntf);
    }

    // Hooks. Those for calls and devices run only while the plug-in is attached.

    /// These report every call of the system, and every change of the active device.
    virtual void OnTesselCallStateChanged(const CallStateEventArgs&) {}
    virtual void OnActiveDeviceChanged(const DeviceStateEventArgs&) {}
    /// These bring a command for a call of this plug-in's session, and a request to dial.
    virtual void OnSessionCallStateChanged(const CallStateEventArgs&) {}
    virtual void OnSessionCallRequested(const CallRequestEventArgs&) {}
    /// Whether the softphone would ignore this command. The call then stays as it is. Unlike the other hooks
    /// it runs on the thread that gives the command, so it only looks at the arguments.
    virtual bool mustRefuse(const CallStateEventArgs&) const { return false; }
    /// Links up with the softphone and returns true when the link is up. After false it is called again in
    /// `retryInterval` milliseconds, or never when that stays below 1.
    virtual bool OnSoftphoneAttach(int32_t& /*retryInterval*/) { return true; }
    /// Afterwards the plug-in reports no calls until it is attached again.
    virtual void OnSoftphoneDetach() {}
    /// These count the softphone's running programs. They return whether the program that started is the
    /// first, and whether the one that stopped was the last.
    virtual bool shouldAttachToProcess() { return m_attachCount++ <= 0; }
    virtual bool shouldDetachFromProcess() { return m_attachCount-- < 2; }
    /// The worker thread runs `ThreadMainLoopInit` first, and `OnExit` and `ThreadMainLoopExit` last.
    virtual void ThreadMainLoopInit() {}
    virtual void OnExit() {}
    virtual void ThreadMainLoopExit() {}

    // For derived classes, from any thread.

    /// Runs the task on the worker thread, after everything queued before.
    void PostPluginMessage(std::function<void()> task);
    /// Call it when the link to the softphone is lost. `OnSoftphoneAttach` is then called again until the
    /// link is up.
    void LinkAgain();
    /// Returns the command through which the softphone's calls are reported, or null while the plug-in is
    /// detached. Keep it for one report only, because detaching waits until nobody holds it.
    std::shared_ptr<ICallCommand> callCommand() const;
    /// Whether the user chose this softphone as the default one.
    bool isDefaultSP() const;
    /// Returns a proxy for whichever device is active; its operations fail while there is none. Returns null
    /// while the plug-in is detached.
    std::shared_ptr<IDevice> activeDevice() const;
    /// The attached devices.
    std::vector<std::shared_ptr<IDevice>> getDevices() const;
    /// Makes the attached device with this product id the active one, if there is one.
    void SetActiveDevice(int32_t productId);

private:
    /// Queues the events of the session's calls for the worker thread.
    class SessionCallbacks : public ICallEvents {
    public:
        explicit SessionCallbacks(TesselPlugin& plugin) : m_plugin(plugin) {}
        bool OnCallStateChanged(const CallStateEventArgs& args) override;
        bool OnCallRequest(const CallRequestEventArgs& args) override;

    private:
        TesselPlugin& m_plugin;
    };

    void processChanged(ProcWatch_Ntf notice);

    // On the worker thread.
    void ThreadMainLoop();
    void Attach();
    void Detach(bool force);
    bool openSession();
    void closeSession();
    void SoftphoneAttach();
    void AttachToDevice();
    void DetachFromDevice();

    const Softphone m_softphone;
    const ProcWatch_Callback m_processCallback;
    ISessionManager* m_sessionManager = nullptr;
    ISessionManagerInt* m_sessionManagerInt = nullptr;

    std::mutex m_startMutex; ///< held during `init` and `exit`
    std::thread m_worker;    ///< joinable while the plug-in is started
    /// The worker's input; an empty task ends it.
    Corvex::BlockingQueue<std::function<void()>> m_queue;

    // Used by the worker thread only.
    int32_t m_attachCount = 0;  ///< of the softphone's programs
    int32_t m_attachNumber = 0; ///< rises with each detach, so that late retries can be dropped
    ISession* m_session = nullptr;
    SessionCallbacks m_sessionCallbacks{*this};
    /// The device whose listener has this plug-in as a callback; kept, because the listener goes with it.
    std::shared_ptr<IDevice> m_device;
    IDeviceListener* m_deviceListener = nullptr;
    Corvex::Timer m_reconnectTimer{"Timer_TesselPlugin_ReconnectTimer"};

    mutable std::mutex m_callCommandMutex; ///< guards the pointer
    std::shared_ptr<ICallCommand> m_callCommand;
    std::future<void> m_callCommandReleased; ///< ready when the last share is gone
};
