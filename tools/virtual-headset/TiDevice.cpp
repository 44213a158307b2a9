#include "tools/virtual-headset/TiDevice.h"

#include "tools/virtual-headset/WqIds.h"
#include "tools/virtual-headset/WqReports.h"

#include <algorithm>
#include <optional>
#include <string>

using namespace VirtualWq;

namespace {

constexpr uint8_t kPipeReport = 7;
constexpr size_t kAnswerSize = 65;
constexpr size_t kDataAt = 8;
constexpr size_t kFragmentHeader = 3;
constexpr uint8_t kRefused = 2;
enum PipeCommand : uint8_t {
    Enter = 0x91,
    Leave = 0x92,
    Prepare = 0x94,
    Restart = 0x97,
    Write = 0x99,
    Read = 0x9A
};

constexpr uint16_t kSetId = 0x0A1D;
constexpr uint16_t kSetIdWriteMode = 0x0A21;
constexpr uint16_t kComponentVersion = 0x0A27;

bool isUpdateRequest(const Bytes& report) {
    return report.size() >= kDataAt && report[0] == kPipeReport && report[1] >= Enter && report[1] <= Read;
}

} // namespace

TiDevice::TiDevice(PlayOptions options, Pipe pipe)
    : UpdatableDevice(std::move(options)), m_pipe(pipe),
      m_tuning({1}, [this](const std::string& sentence) { say(sentence); }),
      m_wq([this](const Bytes& report) { sendInput(report); },
           [this](const std::string& sentence) { say(sentence); }) {
    Node node{.commands = {Id::kTuning}};
    node.settings = {{kSetId, Bytes(8), kSetId, "set id"},
                     {kSetIdWriteMode, Bytes{0}, kSetIdWriteMode, "write mode of the set id"},
                     {kComponentVersion, {}}};
    m_wq.add(kRoot, node);
    m_wq.addHook([this](const Packet& request) { return answer(request); });
}

HidSocketDevice::Description TiDevice::describe(Mode) const {
    DescriptorBuilder builder(Usage::kPage, 3);
    builder.value(DescriptorBuilder::Output, kPipeReport, Usage::kPipe, 8, m_pipe.size - 1)
        .value(DescriptorBuilder::Input, m_pipe.inputId, Usage::kPipe, 8, kAnswerSize - 1);
    return describeFirmware(addWqReports(builder).build());
}

void TiDevice::forgetTransfer() {
    m_isInUpdateMode = false;
    m_transfer.reset();
    m_wq.reset();
}

bool TiDevice::isCounted(const Bytes& report) const {
    if (report.size() < kFragmentHeader || report[0] != WqResponder::kReportId)
        return isUpdateRequest(report);
    if (report[1] != 1) return false; // only a first fragment has a header
    const auto packet = Packet::parse({report.begin() + kFragmentHeader, report.end()});
    return packet && TuningDirectory::isStep(*packet);
}

TiDevice::Status TiDevice::handle(Request request, Bytes& report) {
    if (request != HidSocketDevice::OutputReport || report.empty()) return HidSocketDevice::Failed;
    if (report[0] == WqResponder::kReportId) m_wq.take(report);
    if (isUpdateRequest(report)) takePipe(report);
    return HidSocketDevice::Done;
}

void TiDevice::takePipe(const Bytes& request) {
    const uint8_t command = request[1];
    if (command == Restart) {
        if (m_transfer) install(*m_transfer);
        return restartIn(Mode::Firmware);
    }
    Bytes answer = {m_pipe.inputId, command, request[2]};
    answer.resize(kAnswerSize);
    if (command == Enter || command == Leave) {
        m_isInUpdateMode = command == Enter;
        if (command == Leave) answer[2] = 0xFF; // outside update mode it knows no sequence numbers
    } else if (command == Prepare && m_isInUpdateMode) {
        m_transfer.emplace();
    } else {
        answer[3] = takeBlock(request, answer) ? m_pipe.blockStatus : kRefused;
    }
    sendInput(answer);
}

bool TiDevice::takeBlock(const Bytes& request, Bytes& answer) {
    const size_t length = request[3];
    const size_t address = numberAt({request[7], request[6], request[5], request[4]}, 0, 4);
    if (!m_transfer || length % 2 != 0) return false;
    if (request[1] == Write && address == m_transfer->size() && kDataAt + length <= request.size()) {
        std::copy_n(request.begin() + kDataAt, length, std::back_inserter(*m_transfer));
        return true;
    }
    if (request[1] != Read || address + length > m_transfer->size() || kDataAt + length > answer.size())
        return false;
    std::copy_n(m_transfer->data() + address, length, &answer[kDataAt]);
    return true;
}

std::optional<WqResponder::Packets> TiDevice::answer(const Packet& request) {
    if (request.type == GetSetting && request.id() == kComponentVersion)
        return {{WqResponder::success(request, join({request.arguments(), u16(m_version), u16(0)}))}};
    if (request.type == PerformCommand && request.id() == kSetId && m_wq.value(kSetIdWriteMode) != Bytes{1})
        return {{WqResponder::refusal(request)}};
    auto answers = m_tuning.answer(request);
    if (TuningDirectory::isStep(request)) m_image = m_tuning.newestFile();
    return answers;
}
