#include "Plugins/Softphones/Zoom/ZoomAPIConnector.h"

#include "Api/Devices/IDeviceManager.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Installation/PathUtils.h"

#include <filesystem>

namespace Zoom {
namespace {

constexpr char kDeviceIndex[] = "0";
constexpr char kVendorText[] = "047f";
constexpr int32_t kResolveAtOnce = 2;

/// Returns null when the SDK cannot be loaded.
SharedLibrary* loadSdk() {
    const std::filesystem::path file = Corvex::PathUtils::getZoomSdkFilePath();
    std::error_code error;
    return exists(file, error) ? LoadSharedLibraryRaw(file, kResolveAtOnce) : nullptr;
}

template <typename Function>
Function* functionOf(SharedLibrary* library, const char* name) {
    return reinterpret_cast<Function*>(GetFunction(library, name));
}

} // namespace

std::unique_ptr<ZoomAPIConnector> ZoomAPIConnector::setup(ZoomAPIConnectorListener& delegate) {
    if (SharedLibrary* const library = loadSdk()) {
        std::unique_ptr<ZoomAPIConnector> sdk(new ZoomAPIConnector(delegate, library));
        if (sdk->m_setDelegate && sdk->m_registerAudioDevice && sdk->m_setAudioCmd &&
            sdk->m_cleanupAudioDevices)
            return sdk;
    }
    LOG_INFO("Error loading Zoom SDK Framework");
    return nullptr;
}

ZoomAPIConnector::ZoomAPIConnector(ZoomAPIConnectorListener& delegate, SharedLibrary* library)
    : m_delegate(delegate), m_library(library),
      m_setDelegate(functionOf<zmSdkSetDelegate_t>(library, "zmSdkSetDelegate")),
      m_registerAudioDevice(functionOf<zmSdkRegisterAudioDevice_t>(library, "zmSdkRegisterAudioDevice")),
      m_setAudioCmd(functionOf<zmSdkSetAudioCmd_t>(library, "zmSdkSetAudioCmd")),
      m_cleanupAudioDevices(functionOf<zmSdkCleanupAudioDevices_t>(library, "zmSdkCleanupAudioDevices")) {}

ZoomAPIConnector::~ZoomAPIConnector() {
    if (m_isAttached) {
        m_cleanupAudioDevices();
        m_setDelegate(nullptr, nullptr);
    }
    FreeSharedLibrary(m_library);
}

void ZoomAPIConnector::attach() {
    m_setDelegate(&zmSdkAudioInfo, this);
    m_isAttached = true;
    LOG_INFO("Attached to ZoomSDK Succeed");
}

bool ZoomAPIConnector::setDevice(const std::wstring& name, const std::string& productId) {
    if (!m_isAttached) return false;
    m_deviceName = utf8(name);
    const bool isSet =
        m_registerAudioDevice(m_deviceName.c_str(), kDeviceIndex, kVendorText, productId.c_str());
    LOG_DEBUG("%s set Audio Command to zoom: SetAudioDevice = %s", isSet ? "Sucessfully" : "Failed to",
              m_deviceName.c_str());
    return isSet;
}

void ZoomAPIConnector::sendCommand(ZMAudioCmdData command, int32_t productId) {
    if (!m_isAttached) return;
    const bool isSent =
        m_setAudioCmd(command, {kDeviceIndex, m_deviceName.c_str(), kCorvexVendorId, productId}) == 0;
    LOG_DEBUG("%s send Audio Command to zoom: ZoomAudioCmdData = %d", isSent ? "Sucessfully" : "Failed to",
              command);
}

void ZoomAPIConnector::zmSdkAudioInfo(void* connector, ZMAudioData_s data) {
    try {
        LOG_DEBUG("Audio Command from zoom: ZoomAudioCmdData = %d", data.command);
        static_cast<ZoomAPIConnector*>(connector)->m_delegate.audioCommandCallback(data.command);
    } catch (...) {
        LOG_ERROR("an audio command of Zoom could not be handled");
    }
}

} // namespace Zoom
