#include "Api/Devices/IDevice.h"
#include "Api/Devices/ISilence.h"
#include "Api/Devices/InterfaceOf.h"
#include "Base/Trace.h"
#include "DeviceManager/HID/HidAccess.h"
#include "DeviceManager/SecondGeneration/Session/WQChannel.h"
#include "DeviceManager/SecondGeneration/Session/WQController.h"
#include "DeviceManager/SecondGeneration/Session/WQSession.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

using std::chrono::milliseconds;

namespace {

constexpr milliseconds kSlice{WQSession::RESPONSE_TIMEOUT};
constexpr uint16_t kAnyTuningTag = 0x00FF;
constexpr uint16_t kFileOutcomeMask = 0xF000;
constexpr uint16_t kFileSuccess = 0x8000;
constexpr uint16_t kFileFailure = 0x4000;

constexpr char kRequestDisabled[] = "Request: WQ Device disabled.";
constexpr char kResponseDisabled[] = "Response: WQ Device disabled.";

thread_local int t_reportDepth = 0;

bool refusedInsideReport() {
    if (t_reportDepth > 0) LOG_ERROR("A WQ exchange cannot run on the thread that delivers input reports.");
    return t_reportDepth > 0;
}

DMResult send(const WQSession& session, const WQPacket& packet) {
    wq_deque bytes;
    packet.serialize(bytes);
    return session.setData(CUSTOM_DATA_WQ_SEND, bytes);
}

bool isMessage(const WQPacket& packet, WQMessageType type) {
    return packet.getPacketType() != WQ_PACKET_FILE_TRANSFER && packet.getMessageType() == type;
}

/// What a received packet means for a request.
enum class Verdict { Unrelated, Success, Refusal, FailedFileStep };

Verdict judgeById(const WQPacket& request, const WQPacket& packet, WQMessageType success,
                  WQMessageType refusal) {
    if (packet.getId() != request.getId()) return Verdict::Unrelated;
    if (isMessage(packet, success)) return Verdict::Success;
    return isMessage(packet, refusal) ? Verdict::Refusal : Verdict::Unrelated;
}

Verdict judgeSetting(const WQPacket& request, const WQPacket& packet) {
    return judgeById(request, packet, WQ_SETTING_SUCCESS, WQ_SETTING_EXCEPTION);
}

Verdict judgeCommand(const WQPacket& request, const WQPacket& packet) {
    return judgeById(request, packet, WQ_COMMAND_SUCCESS, WQ_COMMAND_EXCEPTION);
}

std::optional<uint16_t> tuningTag(const WQPacket& packet) {
    const std::vector<uint8_t> bytes = WQConvert::getBArrayValue(packet.getPayloadElement(1));
    if (bytes.size() < 2) return std::nullopt;
    return static_cast<uint16_t>(bytes[0] | bytes[1] << 8);
}

Verdict judgeTuning(const WQPacket& request, const WQPacket& packet) {
    const Verdict verdict = judgeCommand(request, packet);
    if (verdict != Verdict::Success) return verdict;
    const std::optional<uint16_t> tag = tuningTag(packet);
    return tag == tuningTag(request) || tag == kAnyTuningTag ? Verdict::Success : Verdict::Unrelated;
}

Verdict judgeFileStep(const WQPacket& request, const WQPacket& packet) {
    if (packet.getPacketType() != WQ_PACKET_FILE_TRANSFER)
        return isMessage(request, WQ_GET_SETTING) ? judgeSetting(request, packet) : Verdict::Unrelated;
    if (packet.getId() == kFileSuccess + request.getId()) return Verdict::Success;
    return (packet.getId() & kFileOutcomeMask) == kFileFailure ? Verdict::FailedFileStep : Verdict::Unrelated;
}

WQPacket offerTo(const std::shared_ptr<WQAddress>& address) {
    WQPacket offer(address);
    offer.setMessageType(WQ_HOST_PROTOCOL_VERSION);
    for (const uint8_t value : {WQSession::MIN_PROTOCOL_VERSION, WQSession::MAX_PROTOCOL_VERSION, uint8_t{0}})
        offer.addPayloadElement(pWQUInt8(value));
    return offer;
}

std::optional<WQPacket> awaitVersion(WQChannel::Inbox& inbox) {
    const auto answer = inbox.take(kSlice, [](const WQPacket& packet) {
        return isMessage(packet, WQ_DEVICE_PROTOCOL_VERSION) || isMessage(packet, WQ_PROTOCOL_REJECTION);
    });
    if (!answer) LOG_ERROR("Init: Protocol response not received. for root address ");
    return answer;
}

/// What an exchange logs. `childSilent` is for a child that has sent nothing, and `childUnrelated` for one
/// that has sent nothing that fits.
struct ExchangeTexts {
    const char* disabled;
    const char* waited;
    const char* childSilent;
    const char* childUnrelated;
};

constexpr ExchangeTexts kRequestTexts = {
    kRequestDisabled,
    "Request back from timed wait.",
    "RequestX: vector not found in receivedPacketForAddress",
    "RequestX: Response not received in receivedPacketForAddress So far...waiting",
};

constexpr ExchangeTexts responseTexts(const char* childSilent) {
    return {kResponseDisabled, "Response back from timed wait.", childSilent,
            "ResponseX: Response not received in receivedPacketForAddress So far...waiting"};
}

} // namespace

/// What differs between the kinds of exchange.
struct WQSession::ExchangeRules {
    /// Checks that the target lists the request's id. It is null for ids that the metadata never lists.
    bool (WQSession::*isListed)(const Target&, uint16_t) const;
    Verdict (*judge)(const WQPacket& request, const WQPacket& packet);
    milliseconds timeout;
    milliseconds slice; ///< a line is logged after each
    ExchangeTexts texts;

    std::optional<WQPacket> await(WQChannel::Inbox& inbox, const WQPacket& request, const Target& child,
                                  Platform::Duration limit) const {
        const auto answers = [&](const WQPacket& packet) {
            return judge(request, packet) != Verdict::Unrelated;
        };
        const Platform::Duration step = std::min<Platform::Duration>(slice, limit);
        const Platform::Duration realSlice = Platform::realDuration(step);
        Platform::Duration left = Platform::realDuration(limit);
        do {
            auto answer = inbox.take(step, answers);
            LOG_INFO("%s%d", texts.waited, answer.has_value());
            if (answer) return answer;
            if (child) LOG_ERROR(inbox.isEmpty() ? texts.childSilent : texts.childUnrelated);
            left -= realSlice;
        } while (left > realSlice / 2 && !hidal_is_hurried() && !(child && *child->hasLeft));
        return std::nullopt;
    }
};

WQSession::ReportScope::ReportScope() {
    ++t_reportDepth;
}

WQSession::ReportScope::~ReportScope() {
    --t_reportDepth;
}

bool WQSession::ReportScope::isActive() {
    return t_reportDepth > 0;
}

WQSession::Listening::Listening(IDevice& device)
    : m_device(device), m_attached(!device.isAttached() && device.attach()) {}

WQSession::Listening::~Listening() {
    if (m_attached) m_device.detach();
}

// --- Whose turn it is, and who is silent -------------------------------------------------------------------

std::unique_lock<std::recursive_mutex> WQSession::takeTurn() const {
    return std::unique_lock(m_turn->mutex);
}

Platform::Duration WQSession::patience(const std::shared_ptr<WQAddress>& target,
                                       Platform::Duration full) const {
    const auto controller = m_controller.lock();
    const Platform::Duration limit =
        controller ? controller->patience(m_devicePath, routeOf(target), full) : full;
    if (limit == Platform::Duration()) LOG_INFO("The device is silent: it is not asked now.");
    return limit;
}

void WQSession::noteUnanswered(const std::shared_ptr<WQAddress>& target) const {
    if (const auto controller = m_controller.lock()) controller->unanswered(m_devicePath, routeOf(target));
}

bool WQSession::isSilent(const Target& data) const {
    if (auto* const attached = interfaceOf<ISilence>(m_device); attached && attached->isSilent()) return true;
    const auto controller = m_controller.lock();
    return controller && controller->isSilent(m_devicePath, routeOf(addressOf(data)));
}

// --- Opening and closing ----------------------------------------------------------------------------------

bool WQSession::isOpen() const {
    const auto controller = m_controller.lock();
    return controller && controller->isDeviceInited(m_devicePath.c_str());
}

bool WQSession::mayTalk(const char* disabledText) const {
    const auto controller = m_controller.lock();
    if (controller && controller->isWQEnabled(m_devicePath.c_str())) return true;
    LOG_INFO(controller ? disabledText : "No WQ traffic without a device manager.");
    return false;
}

void WQSession::WQEnable(bool on) {
    FUNCLOG;
    const auto controller = m_controller.lock();
    if (!controller) return;
    if (on)
        controller->enableWQCommunication(m_devicePath.c_str());
    else
        controller->disableWQCommunication(m_devicePath.c_str());
}

DMResult WQSession::InitDevice() const {
    FUNCLOG;
    // Signing on to an open session must not wait for a running exchange.
    std::unique_lock<std::recursive_mutex> turn;
    if (!isOpen() && isWQSupported()) {
        if (refusedInsideReport()) return DM_RESULT_FAIL;
        turn = takeTurn();
    }
    if (isOpen()) {
        LOG_INFO("Init: WQ Device already inited.");
        return DM_RESULT_SUCCESS;
    }
    if (!mayTalk("Init: WQ Device disabled.")) return DM_RESULT_FAIL;
    LOG_INFO("Init: WQ Device needs init.");
    if (!isWQSupported()) return DM_RESULT_NOT_SUPPORTED;
    int version = 0; // unused, because the host speaks all versions in the same way
    return WQHostVersionNegotiation(version);
}

DMResult WQSession::ExitDevice() {
    FUNCLOG;
    if (!mayTalk("Exit: WQ Device disabled.")) return DM_RESULT_FAIL;
    if (!isOpen()) {
        LOG_WARN("Closing a closed device");
        return DM_RESULT_FAIL;
    }
    if (const auto controller = m_controller.lock()) controller->onDeviceClose(m_devicePath.c_str());
    return DM_RESULT_SUCCESS;
}

int WQSession::protocolVersionToUse(uint8_t hostMin, uint8_t hostMax, uint8_t deviceMin, uint8_t deviceMax) {
    return hostMax < deviceMin || deviceMax < hostMin ? -1 : std::min(hostMax, deviceMax);
}

DMResult WQSession::invite(const Route& child) const {
    if (!mayTalk("Invite: WQ Device disabled.")) return DM_RESULT_FAIL;
    return send(*this, offerTo(std::make_shared<WQType1Address>(child)));
}

DMResult WQSession::WQHostVersionNegotiation(int& version) const {
    FUNCLOG;
    if (refusedInsideReport() || m_controller.expired()) return DM_RESULT_FAIL;
    const auto turn = takeTurn();
    if (patience(rootAddress(), kSlice) == Platform::Duration()) return DM_RESULT_DATA_NOT_AVAILABLE;
    // It must outlive the inbox, because detaching waits for the report thread, which may be waiting for
    // `responseMutex`.
    const Listening listening(*m_device);
    WQChannel::Inbox inbox(*m_channel, rootAddress());
    const auto answer =
        send(*this, offerTo(nullptr)) == DM_RESULT_SUCCESS ? awaitVersion(inbox) : std::nullopt;
    if (!answer) {
        noteUnanswered(rootAddress());
        return DM_RESULT_DATA_NOT_AVAILABLE;
    }
    if (isMessage(*answer, WQ_PROTOCOL_REJECTION)) return DM_RESULT_DATA_NOT_AVAILABLE;

    version = protocolVersionToUse(MIN_PROTOCOL_VERSION, MAX_PROTOCOL_VERSION,
                                   WQConvert::getUint8Value(answer->getPayloadElement(0)),
                                   WQConvert::getUint8Value(answer->getPayloadElement(1)));
    if (version < 0) return DM_RESULT_NOT_SUPPORTED;
    if (inbox.take(kSlice, [](const WQPacket& packet) { return isMessage(packet, WQ_METADATA); }))
        return DM_RESULT_SUCCESS;
    LOG_ERROR("Init: Metadata not received.");
    return DM_RESULT_FAIL;
}

DMResult WQSession::WQCloseSession(const Target& data) const {
    FUNCLOG;
    const std::shared_ptr<WQAddress> address = addressOf(data);
    LOG_INFO("Sending WQ Close session to address.%p", static_cast<void*>(address.get()));
    WQPacket packet(address);
    packet.setMessageType(WQ_CLOSE_SESSION);
    return send(*this, packet);
}

// --- Exchanges --------------------------------------------------------------------------------------------

DMResult WQSession::exchange(WQPacket& request, const Target& data, const ExchangeRules& rules) const {
    if (refusedInsideReport() || !mayTalk(rules.texts.disabled)) return DM_RESULT_FAIL;
    if (!isWQSupported()) return InitDevice();

    const auto turn = takeTurn();
    // A firmware update may have disabled the device while this thread waited for its turn.
    if (!mayTalk(rules.texts.disabled)) return DM_RESULT_FAIL;
    const std::shared_ptr<WQAddress> target = addressOf(data);
    const Platform::Duration limit = patience(target, rules.timeout);
    if (limit == Platform::Duration()) return DM_RESULT_FAIL;
    const Listening listening(*m_device);
    if (const DMResult opened = isOpen() ? DM_RESULT_SUCCESS : InitDevice()) return opened;
    if (rules.isListed && !(this->*rules.isListed)(data, request.getId())) return DM_RESULT_NOT_SUPPORTED;

    WQChannel::Inbox inbox(*m_channel, target);
    if (send(*this, request) != DM_RESULT_SUCCESS) {
        if (!isSilent(data)) LOG_ERROR("setData failed.");
        return DM_RESULT_FAIL;
    }
    const std::optional<WQPacket> answer = rules.await(inbox, request, data, limit);
    if (!answer) {
        noteUnanswered(target);
        return DM_RESULT_FAIL;
    }
    if (answer->getPacketType() == WQ_PACKET_FILE_TRANSFER)
        LOG_INFO("Received some kind of file transfer packet.");
    const Verdict verdict = rules.judge(request, *answer);
    if (verdict != Verdict::Refusal) request = *answer;
    return verdict == Verdict::Success ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

DMResult WQSession::RequestX(WQPacket request, const Target& data) const {
    FUNCLOG;
    return exchange(request, data,
                    {&WQSession::isCommandInMetadata, judgeCommand, milliseconds(WQ_RESPONSE_TIMEOUT), kSlice,
                     kRequestTexts});
}

DMResult WQSession::ResponseX(WQPacket& request, const Target& data) const {
    FUNCLOG;
    constexpr auto texts = responseTexts("ResponseX: Response vector not found in receivedPacketForAddress");
    return exchange(
        request, data,
        {&WQSession::isSettingInMetadata, judgeSetting, milliseconds(WQ_RESPONSE_TIMEOUT), kSlice, texts});
}

DMResult WQSession::TuningRequest(WQPacket& request, uint32_t timeoutMs) const {
    FUNCLOG;
    if (!tuningTag(request)) return DM_RESULT_FAIL;
    const milliseconds timeout(timeoutMs);
    return exchange(request, {},
                    {&WQSession::isCommandInMetadata, judgeTuning, timeout, timeout, kRequestTexts});
}

DMResult WQSession::FileTransferResponseX(WQPacket& request, const Target& data) const {
    FUNCLOG;
    constexpr auto texts =
        responseTexts("FileTransferResponseX: Response vector not found in receivedPacketForAddress");
    constexpr milliseconds timeout(WQ_FILE_TRANSFER_RESPONSE_TIMEOUT);
    return exchange(request, data, {nullptr, judgeFileStep, timeout, timeout, texts});
}

DMResult WQSession::FileTransferNoResponseX(WQPacket& request, const Target&) const {
    FUNCLOG;
    if (refusedInsideReport() || !mayTalk(kResponseDisabled)) return DM_RESULT_FAIL;
    if (const DMResult opened = isOpen() ? DM_RESULT_SUCCESS : InitDevice()) return opened;
    return send(*this, request);
}
