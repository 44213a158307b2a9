#include "Plugins/Softphones/Common/TesselPlugin.h"

#include "Api/Calls/IUserPreference.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Sessions/ISession.h"
#include "Base/Guarded.h"
#include "Base/SerialQueue.h"
#include "Base/TypeConverter.h"

#include <cwchar>
#include <utility>

namespace {

constexpr char kFailure[] = "a softphone plug-in failed: ";

} // namespace

TesselPlugin::TesselPlugin(Softphone softphone, ProcWatch_Callback processCallback)
    : m_softphone(std::move(softphone)), m_processCallback(processCallback) {}

// --- Start and stop ----------------------------------------------------------------------------------------

int32_t TesselPlugin::init(ISessionManager* sessionManager, ISessionManagerInt* sessionManagerInt) {
    LogWriterStub_Init(sessionManagerInt->GetLoggerProxy());
    FUNCLOG;
    const std::lock_guard lock(m_startMutex);
    if (m_worker.joinable()) return 0;
    m_sessionManager = sessionManager;
    m_sessionManagerInt = sessionManagerInt;
    m_worker = std::thread([this] { ThreadMainLoop(); });
    for (const std::wstring& executable : m_softphone.executables)
        m_sessionManagerInt->AddProcWatch(executable.c_str(), m_processCallback);
    return 0;
}

int32_t TesselPlugin::exit() {
    FUNCLOG;
    const std::lock_guard lock(m_startMutex);
    if (!m_worker.joinable()) return 0;
    for (const std::wstring& executable : m_softphone.executables)
        m_sessionManagerInt->RemoveProcWatch(executable.c_str(), m_processCallback);
    m_queue.Enqueue({});
    m_worker.join();
    m_queue.Clear(); // Tasks that were queued after the end must not run at the next start.
    m_attachCount = 0;
    return 0;
}

void TesselPlugin::ThreadMainLoop() {
    FUNCLOG;
    Platform::setThreadName(utf8(m_softphone.name));
    guarded(kFailure, [this] { ThreadMainLoopInit(); });
    for (std::function<void()> task; m_queue.Dequeue(task), task;)
        guarded(kFailure, task);
    guarded(kFailure, [this] { Detach(true); });
    guarded(kFailure, [this] { OnExit(); });
    guarded(kFailure, [this] { ThreadMainLoopExit(); });
}

// --- Events ------------------------------------------------------------------------------------------------

void TesselPlugin::PostPluginMessage(std::function<void()> task) {
    m_queue.Enqueue(task);
}

void TesselPlugin::processChanged(ProcWatch_Ntf notice) {
    PostPluginMessage([this, notice] { notice == ProcWatch_Started ? Attach() : Detach(false); });
}

bool TesselPlugin::OnCallStateChanged(const CallStateEventArgs& args) {
    PostPluginMessage([this, args] { OnTesselCallStateChanged(args); });
    return true;
}

bool TesselPlugin::OnDeviceStateChanged(const DeviceStateEventArgs& args) {
    PostPluginMessage([this, args] {
        args.state == DEVICE_STATE_ACTIVE ? AttachToDevice() : DetachFromDevice();
        OnActiveDeviceChanged(args);
    });
    return true;
}

// These return false only for a command that must be refused, because that hides it from all other listeners.

bool TesselPlugin::SessionCallbacks::OnCallStateChanged(const CallStateEventArgs& args) {
    if (m_plugin.mustRefuse(args)) return false;
    m_plugin.PostPluginMessage([this, args] { m_plugin.OnSessionCallStateChanged(args); });
    return true;
}

bool TesselPlugin::SessionCallbacks::OnCallRequest(const CallRequestEventArgs& args) {
    m_plugin.PostPluginMessage([this, args] { m_plugin.OnSessionCallRequested(args); });
    return true;
}

// --- Softphone ---------------------------------------------------------------------------------------------

void TesselPlugin::Attach() {
    FUNCLOG;
    if (!shouldAttachToProcess() || m_session) return;
    m_sessionManager->setPluginStatus(m_softphone.pluginId, PLUGIN_STATE_ATTACHED);
    m_sessionManager->registerCallback(this);
    if (openSession()) SoftphoneAttach();
}

void TesselPlugin::SoftphoneAttach() {
    FUNCLOG;
    int32_t retryInterval = 0;
    if (OnSoftphoneAttach(retryInterval)) {
        m_sessionManager->setPluginStatus(m_softphone.pluginId, PLUGIN_STATE_ACTIVE);
        return;
    }
    if (retryInterval < 1) return;
    const auto retry = [this, attachNumber = m_attachNumber] {
        if (attachNumber == m_attachNumber) SoftphoneAttach();
    };
    m_reconnectTimer.Stop();
    m_reconnectTimer.StartOnce([this, retry] { PostPluginMessage(retry); }, retryInterval);
}

void TesselPlugin::LinkAgain() {
    PostPluginMessage([this] {
        if (m_session) SoftphoneAttach();
    });
}

void TesselPlugin::Detach(bool force) {
    FUNCLOG;
    if (!force && !shouldDetachFromProcess()) return;
    ++m_attachNumber;
    m_reconnectTimer.Stop();
    guarded(kFailure, [this] { OnSoftphoneDetach(); });
    DetachFromDevice();
    closeSession();
    m_sessionManager->setPluginStatus(m_softphone.pluginId, PLUGIN_STATE_INACTIVE);
    m_sessionManager->unregisterCallback(this);
}

// --- Session -----------------------------------------------------------------------------------------------

bool TesselPlugin::openSession() {
    FUNCLOG;
    m_sessionManagerInt->registerSession(m_softphone.name.c_str(), m_softphone.pluginId, &m_session);
    if (!m_session) return false;
    m_session->registerCallback(&m_sessionCallbacks);
    AttachToDevice();

    ICallCommand* command = nullptr;
    if (m_session->getCallCommand(&command) != SM_RESULT_SUCCESS || !command) return false;
    const auto released = std::make_shared<std::promise<void>>();
    m_callCommandReleased = released->get_future();
    const std::lock_guard lock(m_callCommandMutex);
    m_callCommand = {command, [released](ICallCommand* unused) {
                         unused->Release();
                         released->set_value();
                     }};
    return true;
}

void TesselPlugin::closeSession() {
    FUNCLOG;
    if (!m_session) return;
    m_session->unregisterCallback(&m_sessionCallbacks);

    // Release the call command first. It uses the session, and a late report would make a call that nobody
    // ends.
    std::shared_ptr<ICallCommand> command;
    {
        const std::lock_guard lock(m_callCommandMutex);
        command.swap(m_callCommand);
    }
    if (command) {
        command.reset();
        m_callCommandReleased.wait();
    }
    m_sessionManager->unregisterSession(m_session);
    std::exchange(m_session, nullptr)->Release();
}

std::shared_ptr<ICallCommand> TesselPlugin::callCommand() const {
    const std::lock_guard lock(m_callCommandMutex);
    return m_callCommand;
}

// --- Device ------------------------------------------------------------------------------------------------

void TesselPlugin::AttachToDevice() {
    FUNCLOG;
    DetachFromDevice();
    IDevice* device = nullptr;
    if (!m_softphone.attachToDevice || !m_session ||
        m_session->getActiveDevice(&device) != SM_RESULT_SUCCESS || !device)
        return;
    const std::shared_ptr<IDevice> active(device, IDisposableDeleter());
    IDeviceListener* listener = nullptr;
    if (active->getDeviceListener(&listener) != DM_RESULT_SUCCESS || !listener) return;
    listener->registerCallback(this);
    m_device = active;
    m_deviceListener = listener;
}

void TesselPlugin::DetachFromDevice() {
    FUNCLOG;
    if (m_deviceListener) m_deviceListener->unregisterCallback(this);
    m_deviceListener = nullptr;
    m_device.reset();
}

// --- For derived classes -----------------------------------------------------------------------------------

int32_t TesselPlugin::getPluginName(wchar_t* buffer, int32_t capacity) {
    const std::wstring& name = m_softphone.name;
    if (static_cast<int32_t>(name.size()) < capacity) std::wmemcpy(buffer, name.c_str(), name.size() + 1);
    return 0;
}

bool TesselPlugin::isDefaultSP() const {
    IUserPreference* preference = nullptr;
    return m_sessionManager->getUserPreference(&preference) == SM_RESULT_SUCCESS && preference &&
           preference->getDefaultSoftphone() == m_softphone.pluginId;
}

std::shared_ptr<IDevice> TesselPlugin::activeDevice() const {
    // The session belongs to the worker thread; the session manager hands out the same object.
    IDevice* device = nullptr;
    if (!callCommand() || m_sessionManager->getActiveDevice(&device) != SM_RESULT_SUCCESS) return nullptr;
    return {device, IDisposableDeleter()};
}

std::vector<std::shared_ptr<IDevice>> TesselPlugin::getDevices() const {
    IDeviceGroup* group = nullptr;
    if (m_sessionManagerInt->getDevices(&group) != SM_RESULT_SUCCESS || !group) return {};
    const std::unique_ptr<IDeviceGroup, IDisposableDeleter> owner(group);
    std::vector<std::shared_ptr<IDevice>> devices;
    while (IDevice* const device = group->getDevice())
        devices.emplace_back(device, IDisposableDeleter());
    return devices;
}

void TesselPlugin::SetActiveDevice(int32_t productId) {
    m_sessionManagerInt->SetActiveDevice(productId);
}
