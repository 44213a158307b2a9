#include "tools/virtual-headset/TuningDevice.h"

#include "tools/virtual-headset/DescriptorBuilder.h"

#include <mutex>

namespace {

using enum DescriptorBuilder::Kind;

enum ReportId : uint8_t { Pipe = 3, Version = 0x10, Link = 0x11, Sensing = 0x12, Bandwidth = 0x13 };
enum Message : uint8_t { Write = 0x19, Read = 0x1A };
constexpr size_t kPipeBytes = 33;
constexpr int kVersionAddress = 0x20B;

} // namespace

HidSocketDevice::Description TuningDevice::describe(Mode) const {
    // The product hears only the input reports that begin on the top-level page.
    return describeFirmware(DescriptorBuilder(m_quirks.usagePage, 3)
                                .value(Input, Pipe, 0x02, 8)
                                .value(Input, Version, 0x03, 8)
                                .buttons(Input, 0x14, {0xF2})
                                .page(0xFFA0)
                                .value(Input, Pipe, 0x30, 8, kPipeBytes - 2)
                                .value(Output, Pipe, 0x30, 8, kPipeBytes - 1)
                                .value(Input, Version, 0xAA, 16)
                                .buttons(Output, Version, {0xF2})
                                .buttons(Output, Link, {0xA1})
                                .value(Feature, Link, 0xA5, 8)
                                .buttons(Feature, Sensing, {0xD7})
                                .value(Feature, Bandwidth, 0xA2, 8)
                                .build());
}

bool TuningDevice::hasItsAudioSettings() const {
    const std::lock_guard lock(m_mutex);
    return !m_isLinkUp && m_sensing == 1 && m_bandwidth == 0x04;
}

TuningDevice::Status TuningDevice::handle(Request request, Bytes& report) {
    const uint8_t id = report.at(0);
    uint8_t& setting = id == Sensing ? m_sensing : m_bandwidth;
    if (request == HidSocketDevice::GetFeature) {
        if (id != Link && ++m_settingReads == m_quirks.refusedSetting) return HidSocketDevice::Failed;
        report = {id, id == Link ? static_cast<uint8_t>(m_isLinkUp ? 2 : 0) : setting};
        return HidSocketDevice::Done;
    }
    if (report.size() < 2) return HidSocketDevice::Failed;
    if (id == Sensing || id == Bandwidth) setting = report[1];
    if (id == Link) m_isLinkUp = report[1] & 1;
    if (id == Version && report[1] & 1) sendInput({Version, 0, m_quirks.headsetType, 0});
    if (id == Pipe && m_isLinkUp && report.size() == kPipeBytes) pipe(report);
    return HidSocketDevice::Done;
}

void TuningDevice::pipe(Bytes message) {
    const int address = message[2] << 8 | message[3];
    const uint8_t command = message[1];
    if ((command != Write && command != Read) || 5u + message[4] > message.size()) return;
    for (int index = 0; index < message[4]; ++index) {
        uint8_t& cell = m_eeprom[address + index];
        if (command == Write && address + index != m_quirks.badAddress) cell = message[5 + index];
        message[5 + index] = cell;
    }
    if (command == Read)
        return work(++m_reads == m_quirks.slowRead ? m_quirks.slowTime : m_quirks.workTime,
                    [this, message] { sendInput(message); });
    m_image.clear();
    if (address != kVersionAddress) return;
    for (const auto& cell : m_eeprom)
        m_image.push_back(cell.second);
}
