#include "Firmware/Handlers/Dect/DectBaseDFU.h"

#include "Api/Devices/DevicePath.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandInternal2.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Firmware/Manager/DFUDevice.h"

#include <chrono>
#include <optional>
#include <stdexcept>
#include <vector>

using namespace std::chrono_literals;

namespace Dect {

namespace {

using Plan = std::vector<DFUFileDescriptor>;

constexpr int32_t kDefaultLanguage = 0x409;
constexpr long kNoLanguage = 0xFFFF;

bool isForHeadset(const DFUFileDescriptor& component) {
    return component.type == DFU_FILE_HEADSET || component.type == DFU_FILE_TUNING;
}

bool isLanguage(const DFUFileDescriptor& component) {
    return component.type == DFU_FILE_LANGUAGE;
}

/// While a base is in the bootloader of its PNX chip, its headset cannot be reached.
bool dropHeadsetInBootloader(Plan& plan, const std::wstring& devicePath) {
    const HID_VIDPID ids = idsInPath(devicePath);
    const bool isInBootloader = ids.vid == kPnxVendorId && ids.pid == ProductId::kPnxBootloader;
    if (isInBootloader) std::erase_if(plan, isForHeadset);
    return isInBootloader;
}

void dropOtherHeadsets(Plan& plan) try {
    const PID_T pid = plan.front().pid;
    OwnedDeviceDecorator base(DFUHelper::DFUDevice::GetDevPath(pid));
    const int32_t headset = DFUHelper::DFUDevice::GetHeadsetID(base, pid);
    LOG_INFO("Headset type from device: %d", headset);
    LOG_INFO("Headset type from descriptor: %d", plan.front().headsetId);
    std::erase_if(plan, [&](const DFUFileDescriptor& component) {
        return (isForHeadset(component) || isLanguage(component)) && component.headsetId != 0 &&
               component.headsetId != headset;
    });
} catch (const std::runtime_error& error) {
    LOG_ERROR("%s", error.what());
}

std::optional<int32_t> voicePromptLanguageOf(IHostCommand& command) {
    const auto* const internal = interfaceOf<IHostCommandInternal2>(&command);
    wchar_t text[32] = {};
    uint32_t length = std::size(text);
    if (!internal || internal->getVoicePromptLanguage(text, length) != DM_RESULT_SUCCESS) return {};
    wchar_t* end = nullptr;
    const long language = wcstol(text, &end, 16);
    if (end == text || language == kNoLanguage) return {};
    return static_cast<int32_t>(language);
}

} // namespace

bool OrrinBaseDFU::ValidateSKU(int pid, const wchar_t* fileName) {
    LOG_DEBUG("Enter ValidateSKU %dfile: %s", pid, utf8(fileName ? fileName : L"").c_str());
    return hasSkuTag(pid, fileName);
}

void OrrinBaseDFU::DFUFileDescriptorFilter(Plan& plan, const std::vector<BTDeviceSettingParams>&) {
    if (plan.empty() || dropHeadsetInBootloader(plan, m_devicePath)) return;
    OwnedDeviceDecorator base(plan.front().pid);
    const int32_t headset = DFUHelper::DFUDevice::GetHeadsetID(base, plan.front().pid);
    std::erase_if(plan, [&](const auto& one) { return isForHeadset(one) && one.headsetId != headset; });
}

bool MarivoBaseDFU::ValidateSKU(int pid, const wchar_t* fileName) {
    return pid == 0 || hasSkuTag(pid, fileName);
}

void MarivoBaseDFU::DFUFileDescriptorFilter(Plan& plan, const std::vector<BTDeviceSettingParams>& settings) {
    FUNCLOG;
    if (plan.empty()) return;
    if (!dropHeadsetInBootloader(plan, m_devicePath)) {
        const bool isDockedKip =
            isIn(ProductSet::kKip, plan.front().pid) && !isIn(ProductSet::kKip, idsInPath(m_devicePath).pid);
        dropOtherHeadsets(plan);
        const int32_t language = DFUParam::languageId(settings).value_or(readLanguage());
        LOG_INFO("Selected language =  %d", language);
        if (isDockedKip) LOG_INFO("Kip updating while docked, remove languages.");
        std::erase_if(plan, [&](const auto& one) {
            return isLanguage(one) && (isDockedKip || one.languageId != language);
        });
    }
    LOG_INFO("Descriptor count: %zu", plan.size());
}

int32_t MarivoBaseDFU::readLanguage() {
    std::optional<int32_t> language;
    IHostCommand* command = nullptr;
    if (const Device base = attach_device() ? device() : nullptr;
        base && base->getHostCommand(&command) == DM_RESULT_SUCCESS) {
        command->registerCommand(REGISTRATION_ATTACH);
        Platform::sleepFor(1s);
        language = voicePromptLanguageOf(*command);
        command->registerCommand(REGISTRATION_DETACH);
    }
    detach_device();
    return language.value_or(kDefaultLanguage);
}

} // namespace Dect
