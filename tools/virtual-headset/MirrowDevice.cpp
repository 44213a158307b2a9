#include "tools/virtual-headset/MirrowDevice.h"

#include "tools/virtual-headset/DescriptorBuilder.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace {

using enum DescriptorBuilder::Kind;

constexpr uint8_t kCommandReport = 0x20;
constexpr size_t kReportBytes = 25;
enum Framing : uint8_t { Start = 0x01, End = 0x04, Escape = 0x10 };

/// The frame that answers a record.
std::vector<uint8_t> recordResponse(uint8_t code) {
    // The body begins with 0, which leaves the CRC at 0.
    auto crc = static_cast<uint16_t>(code << 8);
    for (int bit = 0; bit < 8; ++bit)
        crc = static_cast<uint16_t>(crc << 1 ^ (crc & 0x8000 ? 0x1021 : 0));
    std::vector<uint8_t> report{0, Start, 0};
    for (const uint8_t byte : {code, static_cast<uint8_t>(crc), static_cast<uint8_t>(crc >> 8)}) {
        if (byte == Start || byte == End || byte == Escape) report.push_back(Escape);
        report.push_back(byte);
    }
    report.push_back(End);
    return report;
}

} // namespace

MirrowDevice::MirrowDevice(PlayOptions options, Quirks quirks)
    : UpdatableDevice(std::move(options)), m_quirks(quirks), m_ticker([this](const std::stop_token& stop) {
          while (!stop.stop_requested()) {
              std::this_thread::sleep_for(100ms);
              tick();
          }
      }) {}

MirrowDevice::~MirrowDevice() {
    m_ticker = {};
    powerOff();
}

HidSocketDevice::Description MirrowDevice::describe(Mode mode) const {
    const bool isLoader = mode == Mode::Loader;
    const uint8_t id = isLoader ? 0 : kCommandReport;
    DescriptorBuilder descriptor(isLoader ? 0xFF00 : 0xFFA0, 3);
    descriptor.value(Input, id, 0x01, 8, kReportBytes - 1).value(Output, id, 0x02, 8, kReportBytes - 1);
    if (isLoader) return describeLoader(0xFF75, descriptor.build());
    return describeFirmware(descriptor.buttons(Feature, 0x21, {0x08}).build()); // it can be updated
}

MirrowDevice::Status MirrowDevice::handle(Request request, Bytes& report) {
    if (request != HidSocketDevice::OutputReport || report.size() != kReportBytes)
        return HidSocketDevice::Failed;
    if (mode() == Mode::Firmware)
        obey(report[1]);
    else if (!m_transfer.isGreeted)
        m_transfer.isGreeted = report[1] == 0xF2;
    else
        std::for_each(report.begin() + 1, report.end(), [this](uint8_t byte) { receive(byte); });
    return HidSocketDevice::Done;
}

void MirrowDevice::obey(uint8_t command) {
    if (command == 0x51) return restartIn(Mode::Loader);
    Bytes answer{kCommandReport, command, 0, 0};
    if (command == 0x83) std::ranges::copy(std::to_string(m_version), std::back_inserter(answer));
    reply(answer);
}

void MirrowDevice::receive(uint8_t byte) {
    Transfer& transfer = m_transfer;
    if (!transfer.isInFrame) {
        transfer.isInFrame = byte == Start;
    } else if (std::exchange(transfer.isEscaped, false) || (byte != Escape && byte != End)) {
        transfer.body.push_back(byte);
    } else if (byte == Escape) {
        transfer.isEscaped = true;
    } else {
        transfer.isInFrame = false;
        if (++transfer.records == m_quirks.fatalRecord) return restartIn(Mode::Firmware);
        const bool isSlow = transfer.records == m_quirks.slowRecord;
        work(isSlow ? m_quirks.slowTime : m_quirks.workTime,
             [this, body = std::exchange(transfer.body, {})] { takeRecord(body); });
    }
}

void MirrowDevice::takeRecord(const Bytes& body) {
    constexpr uint8_t kHeaderError = 4;
    const uint8_t kind = body.empty() ? 0 : body.front();
    m_image.clear();
    if (kind == 'D') m_transfer.data.insert(m_transfer.data.end(), body.begin() + 1, body.end());
    reply(recordResponse(kind == 'D' || kind == 'E' ? 0 : kHeaderError));
    if (kind != 'E') return;
    const bool isGood = install(m_transfer.data);
    reply({0, 0xF3, isGood ? uint8_t{0} : uint8_t{1}});
    restartIn(isGood ? Mode::Firmware : Mode::Loader);
}

void MirrowDevice::tick() {
    const std::lock_guard lock(m_mutex);
    if (mode() == Mode::Loader && !m_transfer.isGreeted) reply({0, 0xF1});
}

void MirrowDevice::reply(Bytes report) {
    report.resize(kReportBytes);
    sendInput(report);
}
