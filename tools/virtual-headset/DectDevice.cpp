#include "tools/virtual-headset/DectDevice.h"

#include "tools/virtual-headset/DescriptorBuilder.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

using namespace std::chrono_literals;

namespace {

using Bytes = UpdatableDevice::Bytes;

constexpr uint8_t kAcknowledgeReport = 6;
constexpr size_t kReportBytes = 64;
constexpr uint32_t kPieceBytes = 64;
constexpr uint8_t kChunkBytes = 100;

uint32_t numberAt(const Bytes& bytes, size_t at, size_t width) {
    uint32_t value = 0;
    for (size_t index = 0; index < width && at + index < bytes.size(); ++index)
        value |= uint32_t{bytes[at + index]} << 8 * index;
    return value;
}

Bytes operator+(Bytes bytes, const Bytes& more) {
    bytes.insert(bytes.end(), more.begin(), more.end());
    return bytes;
}

Bytes numbers(std::initializer_list<uint32_t> values) {
    Bytes bytes;
    for (const uint32_t value : values)
        DectDevice::append(bytes, value, 4);
    return bytes;
}

/// Where the record of this type begins, if the stream has it whole.
std::optional<size_t> findRecord(const Bytes& stream, uint32_t type) {
    for (size_t at = 0, length; (length = numberAt(stream, at, 2)) >= 4 && at + length <= stream.size();
         at += length)
        if (numberAt(stream, at + 2, 2) == type) return at;
    return {};
}

} // namespace

DectDevice::DectDevice(PlayOptions options, Kind kind)
    : UpdatableDevice(std::move(options)), m_kind(kind),
      m_announcer([this](const std::stop_token& stop) { announceRestarts(stop); }) {}

void DectDevice::append(Bytes& bytes, size_t value, size_t width) {
    for (size_t index = 0; index < width; ++index)
        bytes.push_back(static_cast<uint8_t>(value >> 8 * index));
}

uint16_t DectDevice::checksumOf(const Bytes& data) {
    uint16_t crc = 0xFFFF;
    for (const uint8_t byte : data) {
        unsigned term = (crc ^ byte) & 0xFF;
        term ^= term >> 4;
        crc = static_cast<uint16_t>(crc >> 8 ^ term << 12 ^ term << 5 ^ term);
    }
    return crc;
}

// --- Reports -----------------------------------------------------------------------------------------------

uint8_t DectDevice::reportId() const {
    return m_kind == Kind::Venlo || m_kind == Kind::VenloInPlace ? 3 : 5;
}

HidSocketDevice::Description DectDevice::describe(Mode mode) const {
    HidSocketDevice::Description description =
        describeFirmware(DescriptorBuilder(0xFFA0, 3)
                             .value(DescriptorBuilder::Input, reportId(), 0x30, 8, kReportBytes - 1)
                             .value(DescriptorBuilder::Output, reportId(), 0x30, 8, kReportBytes - 1)
                             .value(DescriptorBuilder::Input, kAcknowledgeReport, 0x88, 8)
                             .build());
    if (mode == Mode::Loader) {
        description.vendorId = 0x0D9A;
        description.productId = 0x005D;
    }
    return description;
}

DectDevice::Status DectDevice::handle(Request request, Bytes& report) {
    if (request != HidSocketDevice::OutputReport || report.size() != kReportBytes || report[0] != reportId())
        return HidSocketDevice::Failed;
    const bool isFirst = report[1] == 0x20;
    if (!isFirst && (report[1] != 0x80 || m_transfer.mailLength == 0)) return HidSocketDevice::Done;
    Bytes& mail = m_transfer.mail;
    if (isFirst) {
        mail.clear();
        m_transfer.mailLength = report[2];
    }
    mail.insert(mail.end(), report.begin() + (isFirst ? 3 : 2), report.end());
    sendInput({kAcknowledgeReport, 1});
    if (mail.size() >= m_transfer.mailLength) {
        mail.resize(std::exchange(m_transfer.mailLength, 0));
        if (!m_isSilent) takeMail(std::exchange(mail, {}));
    }
    return HidSocketDevice::Done;
}

void DectDevice::sendMail(const Bytes& mail) {
    const std::lock_guard lock(m_mutex);
    Bytes report{reportId(), 0x20, static_cast<uint8_t>(mail.size())};
    for (const uint8_t byte : mail) {
        if (report.size() == kReportBytes) sendInput(std::exchange(report, {reportId(), 0x80}));
        report.push_back(byte);
    }
    report.resize(kReportBytes);
    sendInput(report);
}

void DectDevice::announceRestarts(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        std::this_thread::sleep_for(100ms);
        const std::lock_guard lock(m_mutex);
        if (m_isUnfinished && !m_transfer.isEnabled && !m_isSilent) sendMail({0x01, 0x40, 0});
    }
}

void DectDevice::fallSilent() {
    const std::lock_guard lock(m_mutex);
    m_isSilent = true;
}

void DectDevice::breakFlash() {
    const std::lock_guard lock(m_mutex);
    m_isFlashBroken = true;
}

void DectDevice::forgetTransfer() {
    m_transfer = {};
    m_isSilent = false;
}

void DectDevice::restartAs(Mode mode) {
    const std::lock_guard lock(m_mutex);
    restartIn(mode);
}

// --- Mails -------------------------------------------------------------------------------------------------

void DectDevice::takeMail(const Bytes& mail) {
    // clang-format off
    switch (numberAt(mail, 0, 2)) {
    case 0x4F00: return enable(numberAt(mail, 2, 1) == 1);
    case 0x4F03: return numberAt(mail, 2, 2) == 0x0100 ? askForUpdate() : void();
    case 0x4F06: return takeRanges(mail);
    case 0x4F08: return takeBlock(mail);
    case 0x4F0A: return takeChecksum(mail);
    case 0x4F80: return offerStream();
    case 0x4F88: return takeChunk(mail);
    }
    // clang-format on
}

Bytes DectDevice::identity() const {
    return numbers({kDeviceId, 0}) + Bytes{mode() == Mode::Firmware} + m_date +
           numbers({kFlashStart, kFlashSize});
}

void DectDevice::enable(bool isOn) {
    m_transfer = {};
    m_transfer.isEnabled = isOn;
    sendMail({0x01, 0x4F, 0});
    if (isOn && m_kind != Kind::StreamBase) sendMail(Bytes{0x02, 0x4F, 1, 0} + identity());
}

void DectDevice::askForUpdate() {
    if (std::exchange(m_transfer.hasAsked, true)) return;
    m_isUnfinished = true;
    sendMail({0x04, 0x4F, 0, 0});
    if (m_kind == Kind::Venlo && mode() == Mode::Firmware) return restartIn(Mode::Loader);
    sendMail(Bytes{0x05, 0x4F, 0} + identity());
}

void DectDevice::takeRanges(const Bytes& mail) {
    const bool isForAnother = numberAt(mail, 2, 1) != 0;
    if (isForAnother || mail.size() < 16 || mail.size() != 16 + 8 * size_t{numberAt(mail, 12, 4)}) return;
    m_transfer.date.assign(mail.begin() + 3, mail.begin() + 8);
    m_transfer.context = numberAt(mail, 8, 4);
    size_t offset = 0;
    for (size_t at = 16; at < mail.size(); at += 8)
        for (uint32_t done = 0, size = numberAt(mail, at + 4, 4); done < size; done += kPieceBytes) {
            m_transfer.pieces.push_back(
                {numberAt(mail, at, 4) + done, std::min(size - done, kPieceBytes), offset});
            offset += m_transfer.pieces.back().size;
        }
    if (m_transfer.pieces.empty()) return;
    say("it erases its firmware");
    m_image.clear();
    askForNext();
}

void DectDevice::askForNext() {
    const auto& [address, size, offset] =
        m_transfer
            .pieces[m_transfer.written < m_transfer.pieces.size() ? m_transfer.written : m_transfer.verified];
    const uint8_t request = offset == m_transfer.data.size() ? 0x07 : 0x09;
    sendMail(Bytes{request, 0x4F, 0} + numbers({m_transfer.context, address, size}));
}

void DectDevice::takeBlock(const Bytes& mail) {
    if (m_transfer.written == m_transfer.pieces.size()) return;
    const Piece& piece = m_transfer.pieces[m_transfer.written];
    if (numberAt(mail, 7, 4) != piece.address || mail.size() != 15 + piece.size) return;
    m_transfer.data.insert(m_transfer.data.end(), mail.begin() + 15, mail.end());
    if (++m_transfer.written == m_transfer.pieces.size()) m_image = m_transfer.data;
    askForNext();
}

void DectDevice::takeChecksum(const Bytes& mail) {
    if (m_transfer.written != m_transfer.pieces.size() || m_transfer.verified == m_transfer.written) return;
    const Piece& piece = m_transfer.pieces[m_transfer.verified];
    const uint8_t* const first = m_transfer.data.data() + piece.offset;
    if (numberAt(mail, 15, 2) != checksumOf({first, first + piece.size}))
        return sendMail({0x0C, 0x4F, 0, 1, 12});
    if (++m_transfer.verified < m_transfer.pieces.size()) return askForNext();
    if (m_isFlashBroken) return failVerification();

    say("it has its new firmware");
    m_date = m_transfer.date;
    m_isUnfinished = false;
    sendMail(Bytes{0x0B, 0x4F} + numbers({m_transfer.context}));
    if (m_kind != Kind::Base) return restartIn(Mode::Firmware);
    sendMail({0x0C, 0x4F, 0, 1, 0});
}

void DectDevice::failVerification() {
    m_image.back() ^= 1;
    if (m_kind != Kind::Base) return restartIn(Mode::Firmware);
    m_transfer.data.clear();
    m_transfer.written = m_transfer.verified = 0;
    askForNext();
}

void DectDevice::offerStream() {
    sendMail({0x81, 0x4F, 0, kChunkBytes, 0});
    if (m_kind != Kind::StreamBase) return;
    sendMail(Bytes{0x85, 0x4F} + Bytes(16, kGuidByte) + numbers({0}) + m_date + Bytes{0});
    sendMail(Bytes{0x84, 0x4F, 0} + numbers({0})); // idle
}

void DectDevice::takeChunk(const Bytes& mail) {
    Bytes& stream = m_transfer.data;
    const size_t size = numberAt(mail, 6, 1);
    if (numberAt(mail, 2, 4) != stream.size() || size > kChunkBytes || mail.size() != 7 + size) return;
    stream.insert(stream.end(), mail.begin() + 7, mail.end());
    const bool isWhole = findRecord(stream, 9).has_value();
    m_image = isWhole ? stream : Bytes();
    sendMail(Bytes{0x84, 0x4F, 3} + numbers({static_cast<uint32_t>(stream.size())})); // writing
    sendMail({0x89, 0x4F, 0});
    if (isWhole) sendMail(Bytes{0x84, 0x4F, 6} + numbers({0})); // done
}
