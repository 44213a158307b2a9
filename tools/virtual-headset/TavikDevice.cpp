#include "tools/virtual-headset/TavikDevice.h"

#include "tools/virtual-headset/DescriptorBuilder.h"

#include <numeric>
#include <thread>
#include <vector>

namespace {

constexpr uint16_t kLoaderProductId = 0xAD02;
constexpr uint8_t kReportId = 0x61;
constexpr size_t kReportBytes = 64;

uint32_t numberAt(const std::vector<uint8_t>& report, size_t at) {
    return report[at] | report[at + 1] << 8 | report[at + 2] << 16 | uint32_t{report[at + 3]} << 24;
}

uint32_t sumOf(const std::vector<uint8_t>& bytes, size_t from, size_t to) {
    return std::accumulate(bytes.data() + from, bytes.data() + to, uint32_t{0});
}

} // namespace

HidSocketDevice::Description TavikDevice::describe(Mode mode) const {
    const bool isLoader = mode == Mode::Loader;
    const Bytes descriptor = DescriptorBuilder(isLoader ? 0xFF00 : 0xFFA0, 3)
                                 .value(DescriptorBuilder::Input, kReportId, 0x01, 8, kReportBytes - 1)
                                 .value(DescriptorBuilder::Output, kReportId, 0x02, 8, kReportBytes - 1)
                                 .build();
    return isLoader ? describeLoader(kLoaderProductId, descriptor) : describeFirmware(descriptor);
}

TavikDevice::Status TavikDevice::handle(Request request, Bytes& report) {
    if (request != HidSocketDevice::OutputReport || report.size() != kReportBytes || report[0] != kReportId)
        return HidSocketDevice::Failed;
    const uint8_t command = report[1];
    if (mode() == Mode::Firmware) {
        if (command == '0') restartIn(Mode::Loader);
        return HidSocketDevice::Done;
    }
    const bool isAccepted = (command == '1' && begin(report)) || (command == '2' && write(report)) ||
                            (command == '3' && finish(report));
    Bytes reply{kReportId, command, isAccepted ? uint8_t{0} : uint8_t{1}};
    reply.resize(kReportBytes);
    sendInput(reply);
    return HidSocketDevice::Done;
}

bool TavikDevice::begin(const Bytes& report) {
    say("it erases its firmware");
    m_image.clear();
    m_transfer = {true, numberAt(report, 2), numberAt(report, 6), 0, {}};
    return true;
}

bool TavikDevice::write(const Bytes& report) {
    const size_t length = report[3];
    const bool isNext = m_transfer.hasBegun && report[2] == m_transfer.lines &&
                        numberAt(report, 4) == m_transfer.startAddress + m_transfer.data.size();
    if (!isNext || 8 + length > report.size()) return false;
    std::this_thread::sleep_for(m_lineTime);
    m_transfer.data.insert(m_transfer.data.end(), report.data() + 8, report.data() + 8 + length);
    ++m_transfer.lines;
    return true;
}

bool TavikDevice::finish(const Bytes& report) {
    const Bytes& data = m_transfer.data;
    const bool isWhole = data.size() >= 2 && report[2] == m_transfer.lines && report[3] == 20 &&
                         m_transfer.endAddress == m_transfer.startAddress + data.size() - 1 &&
                         numberAt(report, 4) == 0xCAFEBABE &&
                         numberAt(report, 8) == sumOf(report, 4, 8) + sumOf(report, 12, 24) &&
                         numberAt(report, 12) == m_transfer.startAddress &&
                         numberAt(report, 16) == data.size() &&
                         numberAt(report, 20) == sumOf(data, 0, data.size());
    if (!isWhole) return false;
    install(data);
    restartIn(Mode::Firmware);
    return true;
}
