#include "DeviceManager/Families/Tq58/Tq58Command.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/VersionText.h"
#include "Portico/Clock.h"

#include <chrono>
#include <memory>
#include <vector>

using namespace std::chrono_literals;

namespace {

using UsagePtr = std::unique_ptr<IDeviceUsage, IDisposableDeleter>;

} // namespace

// ---- Ring, audio, mute

DMResult Tq58Command::setRing(bool on) {
    FUNCLOG;
    m_ring = on;
    return SetTq58Usages();
}

DMResult Tq58Command::getAudioState(AudioState& state) const {
    state = m_audioState;
    return DM_RESULT_SUCCESS;
}

DMResult Tq58Command::setAudioState(AudioState state) {
    FUNCLOG;
    m_audioState = state;
    if (state != AUDIO_STATE_MONOON && state != AUDIO_STATE_MONOOFF) return DM_RESULT_NOT_SUPPORTED;
    m_audio = state == AUDIO_STATE_MONOON;
    return SetTq58Usages();
}

DMResult Tq58Command::getMute(bool& muted) const {
    muted = m_mute->known().value_or(false);
    return DM_RESULT_SUCCESS;
}

DMResult Tq58Command::SetTq58Usages() {
    return m_audio
               ? writeFeatures({VendorUsage::kSimpleSignOn, VendorUsage::kExclusive, VendorUsage::kAudioLink},
                               m_ring)
               : writeFeatures({VendorUsage::kSimpleSignOn, VendorUsage::kExclusive}, m_ring);
}

DMResult Tq58Command::writeFeatures(std::initializer_list<uint16_t> buttons, bool ring) {
    return DM_xcptnet([&] {
        IDeviceAttributes* attributes = nullptr;
        m_device->getDeviceAttributes(&attributes);
        const UsagePtr feature(attributes ? attributes->GetDeviceUsage(ReportTypeFeature) : nullptr);
        if (!feature) return DM_RESULT_FAIL;
        for (const uint16_t button : buttons)
            feature->AddUsage(kVendorPage, button, 1);
        feature->SetUsage();
        uint8_t* report = nullptr;
        uint32_t length = 0;
        // The ringer has no usage, so its bit is set directly.
        if (ring && feature->GetReport(&report, &length) == DM_RESULT_SUCCESS && length >= 2)
            report[1] |= 0x02;
        return feature->WriteReport();
    });
}

// ---- Signing on

DMResult Tq58Command::registerCommand(RegistrationType type) {
    FUNCLOG;
    switch (type) {
    case REGISTRATION_SIGNON:
        return signOn({VendorUsage::kSimpleSignOn});
    case REGISTRATION_SIGNOFF:
        return writeFeatures({VendorUsage::kSimpleSignOn});
    case REGISTRATION_EXCLUSIVE:
    case REGISTRATION_EXSIGN:
    case REGISTRATION_EXSIGNCM:
        return signOn({VendorUsage::kSimpleSignOn, VendorUsage::kExclusive});
    case REGISTRATION_ATTACH:
        GetTavikVersion();
        return DM_RESULT_FAIL;
    default:
        return DM_RESULT_FAIL;
    }
}

DMResult Tq58Command::signOn(std::initializer_list<uint16_t> buttons) {
    if (const DMResult result = writeFeatures(buttons)) return result;
    GetTavikVersion();
    return DM_RESULT_SUCCESS;
}

DMResult Tq58Command::GetTavikVersion() {
    return DM_xcptnet([&] {
        IDeviceAttributes* attributes = nullptr;
        m_device->getDeviceAttributes(&attributes);
        if (!attributes || !attributes->HasValUsage(VendorUsage::kTavikVersion, ReportTypeOutput))
            return DM_RESULT_FAIL;
        const UsagePtr output(attributes->GetDeviceUsage(ReportTypeOutput));
        std::vector<uint8_t> report(attributes->GetDeviceCaps()->OutputReportByteLength);
        if (!output || report.size() < 2) return DM_RESULT_FAIL;
        if (output->GetReportID(VendorUsage::kTavikVersion, report[0]) != DM_RESULT_SUCCESS)
            return DM_RESULT_FAIL;
        report[1] = 0x34;
        const DMResult result = output->WriteReport(report.data(), static_cast<int>(report.size()));
        Platform::sleepFor(100ms);
        return result;
    });
}

// ---- What it is

DMResult Tq58Command::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    return type == VERSION_TYPE_USB ? copyText(hexadecimal(m_device->getVersionNumber()), text, length)
                                    : DM_RESULT_NOT_SUPPORTED;
}

bool Tq58Command::isSupported(FeatureType feature) const {
    return feature == FEATURE_TYPE_CORDED ||
           (feature == FEATURE_TYPE_PERIPHERAL_DEVICE && isPeripheralDevice());
}

bool Tq58Command::isPeripheralDevice() const {
    FUNCLOG;
    return xcptnet(false, [&] {
        bool on = false;
        return m_features.readButton(VendorUsage::kPeripheral, on) == DM_RESULT_SUCCESS && on;
    });
}
