#include "DeviceManager/Model/DeviceAttributes.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"
#include "Base/Trace.h"
#include "DeviceManager/Model/DeviceUsage.h"

#include <algorithm>
#include <stdexcept>

namespace {

constexpr uint16_t kConstant = 1; ///< in a capability's BitField

template <typename Caps, typename Matches>
auto* findIn(const Caps& caps, Matches matches) {
    const auto found = std::ranges::find_if(caps, matches);
    return found == caps.end() ? nullptr : &*found;
}

} // namespace

const ButtonCap* Capabilities::GetButtonUsage(uint16_t page, uint16_t usage) const {
    return findIn(m_buttons,
                  [&](const ButtonCap& cap) { return cap.UsagePage == page && cap.Usage == usage; });
}

const ValueCap* Capabilities::GetValueUsage(uint16_t page, uint16_t usage) const {
    return findIn(m_values, [&](const ValueCap& cap) {
        return cap.IsRange == 0 && cap.UsagePage == page && cap.Usage == usage;
    });
}

DMResult Capabilities::GetButtonCaps(const ButtonCap** out, unsigned int* count) const {
    if (!out || !count) return DM_RESULT_ILLEGAL_ARGUMENT;
    *out = m_buttons.data();
    *count = GetButtonCapsCount();
    return DM_RESULT_SUCCESS;
}

DMResult Capabilities::GetValueCaps(const ValueCap** out, unsigned int* count) const {
    if (!out || !count) return DM_RESULT_ILLEGAL_ARGUMENT;
    *out = m_values.data();
    *count = GetValueCapsCount();
    return DM_RESULT_SUCCESS;
}

DeviceAttributes::DeviceAttributes(HIDAL_Device* device) : m_parser(hidal_get_parser(device)) {
    FUNCLOG;
    if (!m_parser) return;
    if (toDMResult(hidal_get_device_capabilities(m_parser.get(), &m_caps)) != DM_RESULT_SUCCESS)
        throw std::runtime_error("Can't init device caps");

    // clang-format off
    const struct {
        ReportType type;
        uint16_t buttons;
        uint16_t values;
    } kinds[] = {
        {ReportTypeInput,   m_caps.NumberInputButtonCaps,   m_caps.NumberInputValueCaps},
        {ReportTypeOutput,  m_caps.NumberOutputButtonCaps,  m_caps.NumberOutputValueCaps},
        {ReportTypeFeature, m_caps.NumberFeatureButtonCaps, m_caps.NumberFeatureValueCaps},
    };
    // clang-format on
    for (const auto& kind : kinds) {
        std::vector<ButtonCap> buttons;
        if (kind.buttons != 0 && hidal_get_button_caps(m_parser.get(), kind.type, buttons) == HIDAL_OK)
            for (const ButtonCap& cap : buttons)
                m_lists[kind.type].AddButtonCap(cap);
        std::vector<ValueCap> values;
        if (kind.values != 0 && hidal_get_value_caps(m_parser.get(), kind.type, values) == HIDAL_OK)
            for (const ValueCap& cap : values)
                m_lists[kind.type].AddValueCap(cap);
    }
}

void DeviceAttributes::SetDelayTime(int milliseconds) {
    FUNCLOG;
    m_delayTime = milliseconds;
}

const Capabilities* DeviceAttributes::list(ReportType type) const {
    const bool known = type == ReportTypeInput || type == ReportTypeOutput || type == ReportTypeFeature;
    return known ? &m_lists[type] : nullptr;
}

bool DeviceAttributes::HasUsage(uint16_t usage) const {
    const uint16_t page = m_caps.UsagePage;
    return (page == kVendorPage || page == kSecondGenerationPage) && HasUsage(page, usage);
}

bool DeviceAttributes::HasUsage(uint16_t page, uint16_t usage) const {
    return std::ranges::any_of(m_lists, [&](const Capabilities& caps) {
        return caps.GetButtonUsage(page, usage) || caps.GetValueUsage(page, usage);
    });
}

bool DeviceAttributes::HasBtnUsage(uint16_t usage, ReportType type) const {
    return HasBtnUsage(kVendorPage, usage, type);
}

bool DeviceAttributes::HasValUsage(uint16_t usage, ReportType type) const {
    return HasValUsage(kVendorPage, usage, type);
}

bool DeviceAttributes::HasBtnUsage(uint16_t page, uint16_t usage, ReportType type) const {
    const Capabilities* const caps = list(type);
    return caps && caps->GetButtonUsage(page, usage);
}

bool DeviceAttributes::HasValUsage(uint16_t page, uint16_t usage, ReportType type) const {
    const Capabilities* const caps = list(type);
    return caps && caps->GetValueUsage(page, usage);
}

IDeviceUsage* DeviceAttributes::GetDeviceUsage(ReportType type) {
    return xcptnet(nullptr,
                   [&]() -> IDeviceUsage* { return new DeviceUsage(*this, type, m_parser, m_delayTime); });
}

bool DeviceAttributes::IsConstant(uint16_t usage) const {
    FUNCLOG;
    const Capabilities& features = m_lists[ReportTypeFeature];
    if (const ButtonCap* const button = features.GetButtonUsage(kVendorPage, usage))
        return button->BitField & kConstant;
    const ValueCap* const value = features.GetValueUsage(kVendorPage, usage);
    return value && (value->BitField & kConstant);
}

/// Looks in the reports of the given kind first, and then in the kinds that come before it in `ReportType`.
uint16_t DeviceAttributes::GetReportBufferSizeForUsage(uint16_t page, uint16_t usage, ReportType type) const {
    if (!list(type)) return 0xFFFF;
    for (int kind = type; kind >= ReportTypeInput; --kind)
        if (const ValueCap* const cap = m_lists[kind].GetValueUsage(page, usage))
            return static_cast<uint16_t>(cap->ReportCount + 1);
    return 0xFFFF;
}

bool DeviceAttributes::isCvxHid1UsagePageSupportedDevice(const IDeviceAttributes* attributes) {
    FUNCLOG;
    if (!attributes) return false;
    const bool signsOn = attributes->HasBtnUsage(kVendorPage, VendorUsage::kSignOn, ReportTypeOutput);
    const bool hasFeature =
        attributes->HasBtnUsage(kVendorPage, VendorUsage::kBTDFUSupported, ReportTypeFeature);
    return signsOn || hasFeature;
}

bool DeviceAttributes::isCvxHid2UsagePageSupportedDevice(const IDeviceAttributes* attributes) {
    FUNCLOG;
    return attributes && attributes->HasUsage(kSecondGenerationPage, SecondGenerationUsage::kProtocol);
}
