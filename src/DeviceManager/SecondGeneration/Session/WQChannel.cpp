#include "DeviceManager/SecondGeneration/Session/WQChannel.h"

#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/SharedByDevice.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <vector>

namespace {

/// The report id, the fragment's index counted from 1, and the number of fragments.
constexpr size_t kFragmentHeaderLength = 3;
constexpr size_t kMaxFragments = 255;

/// The HID layer cuts a report to its declared length, so a fragment must not fill the device's longest
/// output report when the WQ report is a shorter one.
size_t wqReportLength(const IDeviceAttributes& attributes) {
    const size_t longest = attributes.GetDeviceCaps()->OutputReportByteLength;
    const size_t own = attributes.GetReportBufferSizeForUsage(
        kSecondGenerationPage, SecondGenerationUsage::kWQData, ReportTypeOutput);
    return own > kFragmentHeaderLength ? std::min(own, longest) : longest;
}

} // namespace

WQChannel::Inbox::Inbox(WQChannel& channel, const std::shared_ptr<WQAddress>& sender)
    : m_channel(channel), m_lock(channel.responseMutex) {
    m_channel.m_awaited = WQAddress::adjustAddress(sender);
    m_channel.m_isWaiting = true;
}

WQChannel::Inbox::~Inbox() {
    m_channel.m_isWaiting = false;
    m_channel.m_awaited.reset();
    m_channel.m_received.clear();
}

std::optional<WQPacket> WQChannel::Inbox::take(Platform::Duration time, const Matcher& matches) {
    std::vector<WQPacket>& received = m_channel.m_received;
    auto found = received.end();
    const auto hasCome = [&] { return (found = std::ranges::find_if(received, matches)) != received.end(); };
    if (!Platform::waitFor(m_channel.responseReceived, m_lock, time, hasCome)) return std::nullopt;
    const WQPacket packet = *found;
    received.erase(found);
    return packet;
}

WQChannel::WQChannel(IDevice* device) : m_sendOrder(sharedByDevice<SendOrder>(device)) {
    IDeviceAttributes* attributes = nullptr;
    if (device->getDeviceAttributes(&attributes) != DM_RESULT_SUCCESS || !attributes) return;
    m_reportLength = wqReportLength(*attributes);
    m_outputUsage.reset(attributes->GetDeviceUsage(ReportTypeOutput));
    m_hasWQReport =
        m_outputUsage && m_outputUsage->GetReportID(kSecondGenerationPage, SecondGenerationUsage::kWQData,
                                                    m_wqReportId) == DM_RESULT_SUCCESS;
}

DMResult WQChannel::writeToHIDInternal(std::span<const uint8_t> packet) {
    if (!m_hasWQReport || m_reportLength <= kFragmentHeaderLength) return DM_RESULT_FAIL;
    const size_t room = m_reportLength - kFragmentHeaderLength;
    const size_t count = std::max<size_t>(1, (packet.size() + room - 1) / room);
    if (packet.size() > WQPacket::kHeaderLength + WQPacket::kMaxLength || count > kMaxFragments)
        return DM_RESULT_FAIL;

    const std::lock_guard lock(m_sendOrder->mutex);
    for (size_t index = 1; index <= count; ++index) {
        const auto fragment = packet.first(std::min(room, packet.size()));
        packet = packet.subspan(fragment.size());
        std::vector<uint8_t> report = {m_wqReportId, static_cast<uint8_t>(index),
                                       static_cast<uint8_t>(count)};
        report.resize(m_reportLength);
        std::ranges::copy(fragment, report.begin() + kFragmentHeaderLength);
        const DMResult result = m_outputUsage->WriteReportRaw(report.data(), static_cast<int>(report.size()));
        if (result != DM_RESULT_SUCCESS) return result;
    }
    return DM_RESULT_SUCCESS;
}

bool WQChannel::store(const WQPacket& packet) {
    const std::lock_guard lock(responseMutex);
    if (!m_awaited || !m_awaited->isEqual(WQAddress::adjustAddress(packet.getAddress()).get())) return false;
    m_received.push_back(packet);
    return true;
}
