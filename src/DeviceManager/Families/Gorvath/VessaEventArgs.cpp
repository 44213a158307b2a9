#include "DeviceManager/Families/Gorvath/VessaEventArgs.h"

#include <algorithm>

namespace {

constexpr int32_t kPasswordStart = 3;
constexpr int32_t kPasswordEnd = 33;
constexpr uint8_t kNoPassword[] = {0x00, 0xFF};

template <typename Data, typename Value>
void copyTo(const Data& data, Value* buffer, int32_t size) {
    if (!buffer || size <= 0) return;
    std::copy_n(data.begin(), std::min(data.size(), static_cast<size_t>(size)), buffer);
}

} // namespace

VessaBaseEventArgs::VessaBaseEventArgs(VessaBaseEventType type, const uint8_t* report, int32_t length)
    : m_type(type), m_report(report, report + std::max(length, 0)) {
    if (length > kPasswordStart)
        m_password.assign(report + kPasswordStart, report + std::min(length, kPasswordEnd));
    const bool hasNone = m_password.size() >= std::size(kNoPassword) &&
                         std::equal(std::begin(kNoPassword), std::end(kNoPassword), m_password.begin());
    if (type == VESSA_BASE_EVENT_PASSWORD && hasNone) m_password.clear();
}

void VessaBaseEventArgs::get_Password(uint8_t* buffer, int32_t size) const {
    copyTo(m_password, buffer, size);
}
void VessaBaseEventArgs::get_Report(uint8_t* buffer, int32_t size) const {
    copyTo(m_report, buffer, size);
}

DeviceConfigEventArgs::DeviceConfigEventArgs(
    const std::wstring& baseVersion, const std::wstring& headsetVersion, const std::wstring& processorVersion,
    BatteryLevel batteryLevel, int32_t muteState, HeadsetState dockState, HeadsetState rangeState,
    int32_t headsetCount, AudioBandwidth audioBandwidth, LinkState audioState, LinkState voipState,
    LinkState pstnState, PSTNLineState lineState, bool dectMode)
    : m_baseVersion(baseVersion), m_headsetVersion(headsetVersion), m_processorVersion(processorVersion),
      m_batteryLevel(batteryLevel), m_muteState(muteState), m_dockState(dockState), m_rangeState(rangeState),
      m_headsetCount(headsetCount), m_audioBandwidth(audioBandwidth), m_audioState(audioState),
      m_voipState(voipState), m_pstnState(pstnState), m_lineState(lineState), m_dectMode(dectMode) {}

void DeviceConfigEventArgs::get_BaseVersion(wchar_t* buffer, int32_t size) const {
    copyTo(m_baseVersion, buffer, size);
}
void DeviceConfigEventArgs::get_HeadsetVersion(wchar_t* buffer, int32_t size) const {
    copyTo(m_headsetVersion, buffer, size);
}
void DeviceConfigEventArgs::get_ProcessorVersion(wchar_t* buffer, int32_t size) const {
    copyTo(m_processorVersion, buffer, size);
}

DeviceVersionEventArgs::DeviceVersionEventArgs(const std::wstring& baseVersion,
                                               const std::wstring& headsetVersion,
                                               const std::wstring& processorVersion, HeadsetType headsetType)
    : m_headsetType(headsetType), m_baseVersion(baseVersion), m_headsetVersion(headsetVersion),
      m_processorVersion(processorVersion) {}

void DeviceVersionEventArgs::get_BaseVersion(wchar_t* buffer, int32_t size) const {
    copyTo(m_baseVersion, buffer, size);
}
void DeviceVersionEventArgs::get_HeadsetVersion(wchar_t* buffer, int32_t size) const {
    copyTo(m_headsetVersion, buffer, size);
}
void DeviceVersionEventArgs::get_ProcessorVersion(wchar_t* buffer, int32_t size) const {
    copyTo(m_processorVersion, buffer, size);
}
