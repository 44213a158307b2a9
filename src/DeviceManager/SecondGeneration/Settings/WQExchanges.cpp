#include "DeviceManager/SecondGeneration/Settings/WQExchanges.h"

#include "Api/Devices/IDevice.h"

namespace WQAccessors {
namespace {

/// What the log calls an identity.
struct IdentityName {
    uint16_t id;
    const char* onSuccess;
    const char* onFailure;
};

// clang-format off
constexpr IdentityName kIdentityNames[] = {
    {0x0A01, "Tattoo Serial Number",         "Serial Number"},
    {0x0A03, "Tattoo Build Code",            "Tattoo Build Code"},
    {0x0A15, "Headset Quell Serial Number",  "Headset Quell Serial Number"},
    {0x0A17, "Headset Tattoo Serial Number", "Headset Tattoo Serial Number"},
    {0x0A19, "Headset Tattoo Build Code",    "Headset Tattoo Build Code"},
    {0x0A1E, "Quell Serial Number",          "Quell Serial Number"},
};
// clang-format on

IdentityName nameOf(uint16_t id) {
    for (const IdentityName& name : kIdentityNames)
        if (name.id == id) return name;
    return {id, "Identity", "Identity"};
}

} // namespace

WQPacket Link::packet(WQMessageType type, uint16_t id, const Elements& elements) const {
    WQPacket packet(WQSession::addressOf(target), type, id);
    for (const WQElementPtr& element : elements)
        packet.addPayloadElement(element);
    return packet;
}

DMResult Link::command(uint16_t id, const Elements& elements) const {
    return session.RequestX(packet(WQ_PERFORM_COMMAND, id, elements), target);
}

void logIdentityFailure(const char* name, int32_t productId, DMResult result) {
    TESSEL_LOG(result == DM_RESULT_NOT_SUPPORTED ? LogLevelInfo : LogLevelError,
               "Failed to read %s for device with PID: %x. Error code: %s", name, productId,
               DMResultName(result));
}

DMResult readIdentity(const Link& link, uint16_t id, uint8_t* buffer, int32_t& length) {
    const IdentityName name = nameOf(id);
    const int32_t productId = link.session.device()->getProductID();
    WQPacket packet = link.packet(WQ_GET_SETTING, id);
    if (const DMResult result = link.ask(packet); result != DM_RESULT_SUCCESS) {
        logIdentityFailure(name.onFailure, productId, result);
        return result;
    }
    const DMResult result = decode<Bytes<>>(packet, buffer, length);
    if (result == DM_RESULT_SUCCESS)
        LOG_INFO("Successfully read %s for device with PID: %x. %s [%s]", name.onSuccess, productId,
                 name.onSuccess, printableBytes(buffer, static_cast<size_t>(length)).c_str());
    return result;
}

DMResult Tuning::run(const Link& link, const uint8_t* request, uint32_t requestLength, uint8_t* answer,
                     uint32_t& answerLength, uint32_t timeoutMs) {
    constexpr uint32_t kTagLength = 2;
    if (!request || requestLength < kTagLength || requestLength > WQPacket::kMaxLength) return DM_RESULT_FAIL;
    if (link.target) return DM_RESULT_NOT_SUPPORTED;
    WQPacket packet =
        link.packet(WQ_PERFORM_COMMAND, kId, {pWQBArray(ByteArray(request, request + requestLength))});
    const DMResult result = link.session.TuningRequest(packet, timeoutMs);
    return result == DM_RESULT_SUCCESS ? decode<Bytes<>>(packet, answer, answerLength) : result;
}

} // namespace WQAccessors
