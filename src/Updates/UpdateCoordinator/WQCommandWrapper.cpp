#include "Updates/UpdateCoordinator/WQCommandWrapper.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceExtendedInfo.h"
#include "Api/Devices/IDeviceSettingsExt.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Portico/Clock.h"
#include "Updates/Common/CloudCommon.h"

#include <chrono>
#include <stdexcept>

using namespace std::chrono_literals;

namespace {

constexpr int kLookUps = 5;
constexpr uint16_t kPartitions = 8;

std::wstring awaitPath(int productId) {
    for (int lookUp = 0; lookUp < kLookUps; ++lookUp) {
        std::wstring path = DFUHelper::DFUDevice::GetDevPath(static_cast<PID_T>(productId));
        if (!path.empty()) return path;
        Platform::sleepFor(1s);
    }
    return {};
}

} // namespace

std::unique_ptr<WQCommandWrapper> WQCommandWrapper::create(int productId) try {
    return std::make_unique<WQCommandWrapper>(productId);
} catch (const std::invalid_argument&) {
    return nullptr;
}

WQCommandWrapper::WQCommandWrapper(int productId) {
    if (xcptnet(false, [&] { return Init(productId); })) return;
    Exit();
    throw std::invalid_argument("ERROR initializing WQCommandWrapper.");
}

WQCommandWrapper::~WQCommandWrapper() {
    Exit();
}

bool WQCommandWrapper::Init(int productId) {
    FUNCLOG;
    const std::wstring path = awaitPath(productId);
    m_device = std::make_unique<OwnedDeviceDecorator>(path);
    m_device->device()->attach();
    IHostCommand* const command = m_device->getHostCommand();
    if (static_cast<int>(hidal_get_vid_pid(path) >> 16) != productId) return openChild(productId);
    m_command = command;
    m_settings = interfaceOf<IDeviceSettingsExt>(command);
    return true;
}

bool WQCommandWrapper::openChild(int productId) {
    for (const BorrowedConnectedDevice& child : GetConnectedDevices(m_device->device())) {
        if (child->getProductID() != productId) continue;
        IConnectedDeviceSettings* settings = nullptr;
        if (child->getDeviceSettings(&settings) != DM_RESULT_SUCCESS || !settings) return false;
        m_childSettings.reset(settings);
        m_child = child.get();
        return true;
    }
    return false;
}

void WQCommandWrapper::Exit() {
    m_childSettings.reset();
    if (m_device && m_device->device()->isAttached()) m_device->device()->detach();
    m_device.reset();
}

std::string WQCommandWrapper::GetVersion(VersionType kind) {
    if (!m_child) return CloudCommon::GetFirmwareVersion(m_command, kind);
    wchar_t version[256] = {};
    if (m_child->getVersion(VERSION_TYPE_USB, version, std::size(version)) != DM_RESULT_SUCCESS) return {};
    return utf8(version);
}

DMResult WQCommandWrapper::GetLangVersion(uint16_t languageId, unsigned int& version) {
    for (uint16_t index = 0; index < kPartitions; ++index) {
        uint16_t partition = index, language = 0, found = 0, unused = 0;
        if (const DMResult result = getPartitionInfo(partition, language, found, unused)) return result;
        if (language != languageId) continue;
        version = found;
        return DM_RESULT_SUCCESS;
    }
    return DM_RESULT_FAIL;
}

DMResult WQCommandWrapper::getPartitionInfo(uint16_t& partition, uint16_t& languageId, uint16_t& version,
                                            uint16_t& fourth) {
    if (m_settings) return m_settings->getPartitionInfo(partition, languageId, version, fourth);
    if (m_childSettings) return m_childSettings->getPartitionInfo(partition, languageId, version, fourth);
    return DM_RESULT_FAIL;
}

DMResult WQCommandWrapper::getLanguage(uint16_t& languageId) {
    if (m_settings) return m_settings->getLanguage(languageId);
    return m_childSettings ? m_childSettings->getLanguage(languageId) : DM_RESULT_FAIL;
}

DMResult WQCommandWrapper::getBootloaderOrTuningVersion(uint16_t& version, uint8_t component) {
    if (!m_settings) return DM_RESULT_FAIL;
    const auto* const info = interfaceOf<IDeviceExtendedInfo>(m_settings);
    if (!info) {
        LOG_ERROR("Failed to cast to Extended info.");
        return DM_RESULT_FAIL;
    }
    uint16_t unused = 0;
    if (info->getComponentVersion(component, version, unused) == DM_RESULT_SUCCESS) return DM_RESULT_SUCCESS;
    LOG_ERROR("Failed to get bootloader version.");
    return DM_RESULT_FAIL;
}
