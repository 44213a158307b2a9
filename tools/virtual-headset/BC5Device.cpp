#include "tools/virtual-headset/BC5Device.h"

#include "tools/virtual-headset/DescriptorBuilder.h"

#include <utility>

namespace {

constexpr uint8_t kPipeReport = 3;
constexpr size_t kReportBytes = 33;
enum Message : uint8_t { Ack = 0x20, Begin = 0x58, Finish = 0x59, Block = 0x5A, Abort = 0x5B, Retry = 0x5C };
enum Verdict : uint8_t { Good = 0, FailsVerification = 2, CannotWrite = 3, Unexpected = 15 };

} // namespace

HidSocketDevice::Description BC5Device::describe(Mode) const {
    return describeFirmware(DescriptorBuilder(0xFFA0, 3)
                                .value(DescriptorBuilder::Input, kPipeReport, 0x30, 8, kReportBytes - 1)
                                .value(DescriptorBuilder::Output, kPipeReport, 0x30, 8, kReportBytes - 1)
                                .build());
}

BC5Device::Status BC5Device::handle(Request request, Bytes& report) {
    if (request != HidSocketDevice::OutputReport || report.size() != kReportBytes)
        return HidSocketDevice::Failed;
    const bool isRepeated =
        report[1] == Block && m_blocks + 1 == m_quirks.repeatedBlock && !std::exchange(m_hasTimedOut, true);
    work(timeFor(report), [this, report] { obey(report); });
    return isRepeated ? HidSocketDevice::NoAnswer : HidSocketDevice::Done;
}

std::chrono::milliseconds BC5Device::timeFor(const Bytes& report) const {
    const bool isSlow = report[1] == Block && m_blocks + 1 == m_quirks.slowBlock;
    return isSlow ? m_quirks.slowTime : m_quirks.workTime;
}

void BC5Device::obey(const Bytes& report) {
    switch (report[1]) {
    case Begin:
        m_image.clear();
        m_transfer.emplace();
        m_blocks = 0;
        acknowledge(Ack, Good);
        break;
    case Block:
        write(report);
        break;
    case Finish:
        if (m_quirks.diesOfImage) return restartIn(Mode::Firmware);
        if (m_quirks.refusesImage) return acknowledge(Ack, FailsVerification);
        if (m_transfer) m_image = *m_transfer;
        acknowledge(Ack, m_transfer ? Good : Unexpected);
        break;
    case Retry:
        acknowledge(Retry, m_transfer ? m_status : uint8_t{Unexpected});
        break;
    case Abort:
        forgetTransfer();
        break;
    }
}

void BC5Device::write(const Bytes& report) {
    if (!m_transfer || 3u + report[2] > report.size()) return acknowledge(Ack, Unexpected);
    if (++m_blocks == m_quirks.badBlock) return acknowledge(Ack, CannotWrite);
    m_transfer->insert(m_transfer->end(), report.data() + 3, report.data() + 3 + report[2]);
    if (m_blocks != m_quirks.mutedBlock) acknowledge(Ack, Good);
}

void BC5Device::acknowledge(uint8_t message, uint8_t status) {
    m_status = status;
    Bytes report{kPipeReport, message, status};
    report.resize(kReportBytes);
    sendInput(report);
}
