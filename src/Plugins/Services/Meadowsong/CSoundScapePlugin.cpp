#include "Plugins/Services/Meadowsong/CSoundScapePlugin.h"

#include "Api/Calls/IUserPreference.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Sessions/ISession.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Api/TesselRuntime.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Services/Meadowsong/Themes.h"

#include <chrono>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

namespace Meadowsong {
namespace {

constexpr int32_t kPlayRequest = 0;

/// Device events carry a shorter path than devices and call events do.
std::wstring asInDeviceEvent(const std::wstring& path) {
    return path.substr(0, std::extent_v<decltype(DeviceStateEventArgs::devicePath)> - 1);
}

std::unique_ptr<IDevice, IDisposableDeleter> activeDevice(ISession* session) {
    IDevice* device = nullptr;
    if (session && session->getActiveDevice(&device) != SM_RESULT_SUCCESS) device = nullptr;
    if (!device) LOG_WARN("Could not get active device.");
    return std::unique_ptr<IDevice, IDisposableDeleter>(device);
}

/// A theme may be chosen before it has been downloaded.
bool isThere(const std::string& theme) {
    std::error_code missing;
    return std::filesystem::exists(theme, missing);
}

/// Returns nothing when the active headset cannot tell.
std::optional<bool> isActiveHeadsetWorn(ISession* session) {
    const auto device = activeDevice(session);
    IHostCommand* command = nullptr;
    if (device) device->getHostCommand(&command);
    const auto* const headset = interfaceOf<IHostCommandExt>(command);
    HeadsetState state = HEADSET_STATE_UNKNOWN;
    if (!headset || headset->getHeadsetState(state) != DM_RESULT_SUCCESS ||
        (state != HEADSET_STATE_DON && state != HEADSET_STATE_DOFF))
        return {};
    return state == HEADSET_STATE_DON;
}

std::optional<std::wstring> activeDevicePath(ISession* session) {
    const auto device = activeDevice(session);
    if (!device) return {};
    wchar_t path[256] = {}, name[256] = {};
    if (device->getDevicePath(path, std::size(path)) != DM_RESULT_SUCCESS) {
        LOG_WARN("Could not get active device path.");
        return {};
    }
    LOG_INFO("Active device path is: " + utf8(path));
    if (device->getProductName(name, std::size(name)) == DM_RESULT_SUCCESS)
        LOG_DEBUG("Set device name: " + utf8(name));
    else
        LOG_WARN("Could not get active device name.");
    return asInDeviceEvent(path);
}

} // namespace

// --- Start and stop ----------------------------------------------------------------------------------------

int32_t CSoundScapePlugin::init(ISessionManager* sessionManager, ISessionManagerInt* sessionManagerInt) {
    const std::lock_guard lock(m_startMutex);
    if (m_eventThread) return 0;
    LogWriterStub_Init(sessionManagerInt->GetLoggerProxy());
    FUNCLOG;
    m_sessionManager = sessionManager;
    m_sessionManagerInt = sessionManagerInt;
    m_sessionManagerInt->registerSession(PluginName::SoundScape, PluginId::SoundScape, &m_session);
    m_player.emplace();
    m_eventThread.emplace("Soundscape");
    m_isRunning = true;
    m_sessionManager->registerCallback(this);
    m_sessionManagerInt->regSoundscapeEvents(this);
    if (getConfigManager(&m_configuration) == 0) m_configuration->RegisterListener(this);
    checkThemeAndDevice(); // for a device that is active already
    m_sessionManager->setPluginStatus(PluginId::SoundScape, PLUGIN_STATE_ACTIVE);
    return 0;
}

int32_t CSoundScapePlugin::exit() {
    FUNCLOG;
    const std::lock_guard startLock(m_startMutex);
    if (!m_eventThread) return 0;
    {
        const std::lock_guard lock(m_mutex);
        m_isRunning = false;
    }
    m_player->endFades();
    if (m_configuration) std::exchange(m_configuration, nullptr)->UnregisterListener(this);
    m_sessionManagerInt->unregSoundscapeEvents(this);
    m_sessionManager->unregisterCallback(this);
    m_eventThread.reset();
    LOG_INFO("Exit event loop.");
    m_player.reset();
    m_sessionManager->setPluginStatus(PluginId::SoundScape, PLUGIN_STATE_INACTIVE);
    if (ISession* const session = std::exchange(m_session, nullptr)) {
        m_sessionManager->unregisterSession(session);
        session->Release();
    }

    const std::lock_guard lock(m_mutex); // the next `init` starts afresh
    m_deviceReady = m_playing = m_ignoring = m_isDeviceGone = false;
    m_activeDevicePath.clear();
    m_devicesInMobileCall.clear();
    m_isWorn.reset();
    return 0;
}

// --- Callbacks ---------------------------------------------------------------------------------------------

void CSoundScapePlugin::queue(Event event) {
    const std::lock_guard lock(m_mutex);
    queueLocked(event);
}

void CSoundScapePlugin::queueLocked(Event event) {
    if (m_isRunning) m_eventThread->post([this, event] { process(event); });
}

void CSoundScapePlugin::setMenuState(MenuState state) {
    m_sessionManager->setOption(SM_OPTION_SOUNDSCAPE_MENU_STATE, state);
}

void CSoundScapePlugin::checkThemeAndDevice() {
    const std::string theme = getThemeFilePath(*m_sessionManager);
    if (theme.empty() || isThere(theme)) changeTheme(theme);
    const std::lock_guard lock(m_mutex);
    if (!m_activeDevicePath.empty()) return;
    m_deviceReady = false;
    queueLocked(Event::Reset);
}

bool CSoundScapePlugin::noteMobileCall(const CallStateEventArgs& args) {
    const std::wstring device = asInDeviceEvent(args.devicePath);
    const std::lock_guard lock(m_mutex);
    if (args.callState == MOBILE_CALL_RINGING || args.callState == MOBILE_CALL_IN_PROGRESS)
        return m_devicesInMobileCall.insert(device).second;
    if (args.callState == MOBILE_CALL_ENDED) m_devicesInMobileCall.erase(device);
    if (args.callState == DEVICE_REMOVED && m_devicesInMobileCall.erase(device) > 0)
        queueLocked(Event::ResumeOnlyIfPaused);
    return false;
}

bool CSoundScapePlugin::OnCallStateChanged(const CallStateEventArgs& args) {
    FUNCLOG;
    checkThemeAndDevice();
    const bool opensMobileCall = noteMobileCall(args);
    switch (args.callState) {
    case TERMINATE_CALL:
    case CALL_ENDED:
    case MOBILE_CALL_ENDED:
        LOG_DEBUG("Received call ended event.");
        queue(Event::ResumeOnlyIfPaused);
        break;
    case MOBILE_CALL_IN_PROGRESS: // An outgoing mobile call begins here, without ringing.
        if (!opensMobileCall) break;
        [[fallthrough]];
    case CALL_IN_PROGRESS:
    case CALL_RINGING:
    case MOBILE_CALL_RINGING:
    case MAKE_CALL:
        LOG_DEBUG("Received call started event.");
        queue(Event::PauseForCall);
        break;
    case DON:
        wearingChanged("DON", true);
        break;
    case DOFF:
        wearingChanged("DOFF", false);
        break;
    default:
        LOG_DEBUG("Received event...%d", args.callState);
    }
    return true;
}

bool CSoundScapePlugin::followsHeadset() const {
    IUserPreference* preference = nullptr;
    m_sessionManager->getUserPreference(&preference);
    return preference && preference->getMeadowsongActivation() && preference->getEnableMeadowsong();
}

void CSoundScapePlugin::wearingChanged(const char* name, bool isWorn) {
    const bool isFollowed = followsHeadset();
    if (isFollowed) LOG_DEBUG("Received %s event for active device.", name);
    LOG_DEBUG("Received %s event.", name);
    const std::lock_guard lock(m_mutex);
    if (isFollowed)
        queueLocked(isWorn ? Event::PlayForDon : Event::PauseForDoff);
    else
        m_isWorn = isWorn;
}

bool CSoundScapePlugin::OnDeviceStateChanged(const DeviceStateEventArgs& args) {
    LOG_INFO("DeviceStateEventArgs: deviceState: %d, devicePath: %s", args.state,
             utf8(args.devicePath).c_str());
    if (args.state == DEVICE_STATE_ACTIVE) deviceBecameActive(args.devicePath);
    if (args.state == DEVICE_STATE_INACTIVE) deviceLeft(args.devicePath);
    return true;
}

void CSoundScapePlugin::deviceBecameActive(const std::wstring& path) {
    {
        const std::lock_guard lock(m_mutex);
        if (std::exchange(m_activeDevicePath, path) == path) return;
        m_deviceReady = false;
        m_isWorn.reset();
        if (std::exchange(m_isDeviceGone, false)) {
            queueLocked(Event::StartProcessing);
            LOG_INFO("Device added, stop ignoring Soundscaping events, dev path:  " + utf8(path));
        }
        queueLocked(Event::ResetForDevice);
    }
    LOG_INFO("Active device changed to: " + utf8(path));
}

void CSoundScapePlugin::deviceLeft(const std::wstring& path) {
    {
        const std::lock_guard lock(m_mutex);
        m_devicesInMobileCall.erase(path);
        if (path != m_activeDevicePath) return;
        m_activeDevicePath.clear();
        m_deviceReady = false;
        m_isDeviceGone = true;
        queueLocked(Event::StopProcessing);
    }
    setMenuState(Busy);
    LOG_INFO("Device removed, stop playback and start ignoring Soundscaping events");
    LOG_INFO("Active device changed to: ");
}

void CSoundScapePlugin::onSoundscapeChangePlayingState(const SoundScaping::PlayState& state) {
    FUNCLOG;
    checkThemeAndDevice();
    queue(state.value == kPlayRequest ? Event::Play : Event::Pause);
}

void CSoundScapePlugin::onSoundscapeThemeDownloadState(const SoundScaping::DownloadState& state) {
    if (state.value == state.Started) LOG_INFO("Theme download started.");
    if (state.value == state.Failed) LOG_ERROR("Theme download failed.");
    if (state.value == state.Finished) followChoice();
}

void CSoundScapePlugin::followChoice() {
    const std::string theme = getThemeFilePath(*m_sessionManager);
    if (isThere(theme)) changeTheme(theme);
}

void CSoundScapePlugin::changeTheme(const std::string& theme) {
    const std::lock_guard lock(m_mutex);
    if (std::exchange(m_themePath, theme) == theme) return;
    LOG_INFO("Theme changed to: " + theme + "; Reset playback.");
    queueLocked(Event::ResetAndResumePlay);
}

// --- The event thread --------------------------------------------------------------------------------------

const char* CSoundScapePlugin::textOf(Event event) {
    // clang-format off
    switch (event) {
    case Event::Reset:
    case Event::ResetForDevice:     return "RESET";
    case Event::ResetAndResumePlay: return "RESET_AND_RESUME_PLAY";
    case Event::Play:
    case Event::PlayForDon:         return "PLAY";
    case Event::Pause:
    case Event::PauseForDoff:       return "PAUSE";
    case Event::PauseForCall:       break;
    case Event::ResumeOnlyIfPaused: return "RESUME_ONLY_IF_PAUSED";
    case Event::StopProcessing:     return "STOP_PROCESSING_PLAYBACK_EVENTS";
    case Event::StartProcessing:    return "START_PROCESSING_PLAYBACK_EVENTS";
    }
    // clang-format on
    return "";
}

void CSoundScapePlugin::process(Event event) {
    if (!m_isRunning) return;
    const bool needsDevice = event == Event::Play || event == Event::PlayForDon || event == Event::Pause ||
                             event == Event::PauseForDoff || event == Event::ResumeOnlyIfPaused ||
                             event == Event::ResetAndResumePlay;
    if (needsDevice && !m_deviceReady) {
        LOG_DEBUG("Device not set, skip event: %s", textOf(event));
        return;
    }
    LOG_DEBUG("Processing event: %s", textOf(event));
    if (m_ignoring && event != Event::StopProcessing && event != Event::StartProcessing)
        LOG_INFO("Ignoring event: %s", textOf(event));
    else
        act(event);
}

void CSoundScapePlugin::act(Event event) {
    switch (event) {
    case Event::Reset:
    case Event::ResetForDevice:
        resetActiveDevicePath();
        if (std::exchange(m_playing, false) || event == Event::ResetForDevice) setMenuState(Silent);
        break;
    case Event::ResetAndResumePlay:
        resetAndResumePlay();
        break;
    case Event::PlayForDon:
        if (!isNews(true)) break;
        [[fallthrough]];
    case Event::Play:
        m_playing = true;
        if ((event == Event::PlayForDon && isInCall()) || play()) m_playStart = Platform::now();
        break;
    case Event::PauseForDoff:
        if (!isNews(false)) break;
        [[fallthrough]];
    case Event::Pause:
        m_playing = false;
        if (event == Event::Pause || !isInCall()) pause();
        break;
    case Event::PauseForCall:
        noteWearing();
        pause();
        break;
    case Event::ResumeOnlyIfPaused:
        if (isInCall()) break;
        catchUpWithWearing();
        if (m_playing) play();
        break;
    case Event::StopProcessing:
        LOG_INFO("Stoping playback, ignoring Soundscape events");
        m_ignoring = true;
        m_player->Stop();
        // Set it again: a fade that was running when the device left has changed the menu state since.
        setMenuState(Busy);
        m_playing = false;
        break;
    case Event::StartProcessing:
        LOG_INFO("No longer ignoring Soundscape events");
        m_ignoring = false;
        setMenuState(Silent);
        break;
    }
}

void CSoundScapePlugin::resetActiveDevicePath() {
    const std::optional<std::wstring> path = activeDevicePath(m_session);
    if (!path) return;
    std::unique_lock lock(m_mutex);
    const std::string theme = m_themePath;
    lock.unlock();
    m_player->Stop();
    m_player->setPlaybackFile(theme);
    lock.lock();
    if (m_isDeviceGone) return;
    if (m_activeDevicePath.empty())
        m_activeDevicePath = *path; // A path from a device event may be newer, so it is kept.
    m_deviceReady = true;
}

void CSoundScapePlugin::resetAndResumePlay() {
    if (!m_playing) return resetActiveDevicePath();
    setMenuState(Busy);
    resetActiveDevicePath();
    if (isInCall()) return setMenuState(Silent);
    reportPlayTime();
    m_playStart = Platform::now();
    startPlayer();
}

bool CSoundScapePlugin::play() {
    setMenuState(Busy);
    return startPlayer();
}

bool CSoundScapePlugin::startPlayer() {
    const bool isHeard = m_player->Play();
    setMenuState(isHeard && m_isRunning ? Playing : Silent);
    return isHeard;
}

void CSoundScapePlugin::pause() {
    setMenuState(Busy);
    m_player->Pause();
    reportPlayTime();
    setMenuState(Silent);
}

void CSoundScapePlugin::reportPlayTime() {
    if (!m_playStart) return;
    const auto played = std::chrono::duration_cast<std::chrono::milliseconds>(Platform::now() - *m_playStart);
    m_sessionManagerInt->setSoundscapeThemePlayTime(static_cast<double>(played.count()));
}

void CSoundScapePlugin::noteWearing() {
    {
        const std::lock_guard lock(m_mutex);
        if (m_isWorn) return;
    }
    if (!followsHeadset()) return;
    const std::optional<bool> isWorn = isActiveHeadsetWorn(m_session);
    const std::lock_guard lock(m_mutex);
    if (!m_isWorn) m_isWorn = isWorn;
}

/// An event may come after the state has been read.
bool CSoundScapePlugin::isNews(bool isWorn) {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_isWorn, isWorn) != isWorn;
}

void CSoundScapePlugin::catchUpWithWearing() {
    if (!followsHeadset()) return;
    const std::optional<bool> isWorn = isActiveHeadsetWorn(m_session);
    if (!isWorn || !isNews(*isWorn)) return;
    m_playing = *isWorn;
    if (m_playing) m_playStart = Platform::now();
}

bool CSoundScapePlugin::isInCall() {
    if (m_sessionManagerInt->isAnyCallActive()) return true;
    const std::lock_guard lock(m_mutex);
    return !m_devicesInMobileCall.empty();
}

} // namespace Meadowsong
