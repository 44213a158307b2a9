#include "Firmware/Handlers/Dect/FwuMails.h"

#include "Firmware/Handlers/Dect/FwuLog.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace Dect {

namespace {

constexpr uint8_t kFirstFragment = 0x20;
constexpr uint8_t kContinuation = 0x80;

// clang-format off
constexpr const char* kStatusNames[] = {
    "SUCCESS", "NOT_SUPPORTED", "BAD_ARGUMENTS", "BAD_ADDRESS", "BAD_FUNCTION", "BAD_HANDLE", "BAD_DATA",
    "BAD_LENGTH", "NO_MEMORY", "NO_DEVICE", "NO_DATA", "RETRY", "NOT_READY", "IO", "CRC", "CANCELLED", "RESET",
    "PENDING", "BUSY", "TIMEOUT", "OVERFLOW", "NOT_FOUND", "STALLED", "DENIED", "REJECTED", "AMBIGUOUS",
    "NO_RESOURCE", "NOT_CONNECTED", "OFFLINE", "REMOTE_ERROR", "NO_CAPABILITY", "FILE_ACCESS", "DUPLICATE",
    "LOGGED_OUT", "ABNORMAL_TERMINATION", "FAILED", "UNKNOWN", "BLOCKED", "NOT_AUTHORIZED", "PROXY_CONNECT",
    "INVALID_PASSWORD", "FORBIDDEN", "MISSING_PARAMETER", "SPARE_2B", "SPARE_2C", "SPARE_2D", "SPARE_2E",
    "SPARE_2F", "UNAVAILABLE", "NETWORK", "NO_CREDITS", "LOW_CREDITS",
};
constexpr const char* kProgressNames[] = {"None", "Checking", "Erasing", "Writing", "Verifying", "Resetting", "Done"};
/// The first name belongs to state -1.
constexpr const char* kStreamStateNames[] = {
    "Invalid", "Idle", "Resume", "Erasing", "Writing", "Checking", "Booting", "Done", "Failed",
};

/// A field is written as its kind and its offset in braces; `fieldText` knows the kinds.
constexpr std::pair<Primitive, std::string_view> kLogLines[] = {
    {API_FWU_CVX_MSG,            "API_FWU_CVX_MSG DeviceNr={b2} Ctx={d4} Id={w8} Len={w10}"},
    {API_FP_RESET_IND,           "API_FP_RESET_IND Status={b2}={s2}"},
    {API_FWU_ENABLE_REQ,         "API_FWU_ENABLE_REQ Enable={b2}"},
    {API_FWU_ENABLE_CFM,         "  API_FWU_ENABLE_CFM [4f01] Status={b2}={s2}"},
    {API_FWU_DEVICE_NOTIFY_IND,  "  API_FWU_DEVICE_NOTIFY_IND [4f02] Present={b2} DeviceNr={b3} ID={i4}"},
    {API_FWU_UPDATE_REQ,         "API_FWU_UPDATE_REQ DeviceNr={b2} Mode={b3}={m3}"},
    {API_FWU_UPDATE_CFM,         "  API_FWU_UPDATE_CFM [4f04] DeviceNr={b2} Status={b3}={s3}"},
    {API_FWU_UPDATE_IND,         "  API_FWU_UPDATE_IND [4f05] DeviceNr={b2} ID={i3} "},
    {API_FWU_UPDATE_RES,         "API_FWU_UPDATE_RES DeviceNr={b2} Ctx={d8} Ranges={d12}"},
    {API_FWU_GET_BLOCK_IND,      "API_FWU_GET_BLOCK_IND DeviceNr={b2} Ctx={d3} Adr={d7} Size={d11}"},
    {API_FWU_GET_BLOCK_RES,      "API_FWU_GET_BLOCK_RES DeviceNr={b2} Ctx={d3} Adr={d7} Size={d11}"},
    {API_FWU_GET_CRC_IND,        "API_FWU_GET_CRC_IND DeviceNr={b2} Ctx={d3} Adr={d7} Size={d11}"},
    {API_FWU_GET_CRC_RES,        "API_FWU_GET_CRC_RES DeviceNr={b2} Ctx={d3} Adr={d7} Size={d11} Crc={w15}"},
    {API_FWU_COMPLETE_IND,       "  API_FWU_COMPLETE_IND [4f0b] Ctx={d2}"},
    {API_FWU_STATUS_IND,         "  API_FWU_STATUS_IND [4f0c] Busy={b2}:  [0:{l4}]={s4} [1:{l5}]={s5}"},
    {API_FWU_MULTI_CRC_IND,      "API_FWU_MULTI_CRC_IND DeviceNr={b2} Ctx={d3} Adr={d7} Count={b11}"},
    {API_FWU_MULTI_CRC_RES,      "API_FWU_MULTI_CRC_RES DeviceNr={b2} Ctx={d3} Adr={d7} Count={b11}"},
    {API_FWU_CVX_IND,            "API_FWU_CVX_IND DeviceNr={b2} Ctx={d3} Adr={d7} Len={d11}"},
    {API_FWU_CRC32_IND,          "API_FWU_CRC32_IND DeviceNr={b2} Ctx={d3} Adr={d7} Count={b11}"},
    {API_FWU_CRC32_RES,          "API_FWU_CRC32_RES DeviceNr={b2} Ctx={d3} Adr={d7} Count={b11}"},
    {API_FWU_PROGRESS_IND,       "API_FWU_PROGRESS_IND DeviceNr={b2} Progress={b3}={p3} Ctx={d4} Adr={d8}"},
    {API_FWS_INIT_REQ,           "API_FWS_INIT_REQ ResetWhenDone={b2}"},
    {API_FWS_INIT_CFM,           "API_FWS_INIT_CFM Status={b2}={s2} MaxMsgSize={w3}"},
    {API_FWS_TERMINATE_REQ,      "API_FWS_TERMINATE_REQ Boot={b2}"},
    {API_FWS_TERMINATE_CFM,      "API_FWS_TERMINATE_CFM Status={b2}={s2}"},
    {API_FWS_STATUS_IND,         "API_FWS_STATUS_IND FwsStatus={b2}={f2} Progress={d3}"},
    {API_FWS_INFO_IND,           "API_FWS_INFO_IND Number={d18}"},
    {API_FWS_WRITE_EXT_DATA_REQ, "API_FWS_WRITE_EXT_DATA_REQ Offset={d2} Size={b6}"},
    {API_FWS_WRITE_EXT_DATA_CFM, "API_FWS_WRITE_EXT_DATA_CFM Status={b2}={s2}"},
    {RTX_EAP_TARGET_RESET_IND,   "RTX_EAP_TARGET_RESET_IND"},
};
// clang-format on

std::string nameIn(std::span<const char* const> names, uint8_t index, const std::string& prefix = "") {
    return index < names.size() ? prefix + names[index] : "<unknown>";
}

std::string modeName(uint8_t mode) {
    if (mode == 0xFF) return "Up-to-date";
    const int target = mode & ~0x30;
    if (target > 1) return "<unknown>";
    return std::string(target == 0 ? "FWU" : "Main") + (mode == target ? "" : ",Aux");
}

std::string fieldText(Fields mail, char kind, size_t at) {
    char digits[9] = {};
    // clang-format off
    switch (kind) {
    case 'b': snprintf(digits, sizeof digits, "%X", mail.u8(at)); break;
    case 'l': snprintf(digits, sizeof digits, "%x", mail.u8(at)); break;
    case 'w': snprintf(digits, sizeof digits, "%X", mail.u16(at)); break;
    case 'd': snprintf(digits, sizeof digits, "%X", mail.u32(at)); break;
    case 'i': snprintf(digits, sizeof digits, "%08X", mail.u32(at)); break;
    case 's': return nameIn(kStatusNames, mail.u8(at), "RSS_");
    case 'p': return nameIn(kProgressNames, mail.u8(at));
    case 'f': return nameIn(kStreamStateNames, static_cast<uint8_t>(mail.u8(at) + 1));
    case 'm': return modeName(mail.u8(at));
    }
    // clang-format on
    return digits;
}

} // namespace

Mail& Mail::number(size_t value, size_t width) {
    for (; width > 0; --width, value >>= 8)
        bytes.push_back(static_cast<uint8_t>(value));
    return *this;
}

Mail& Mail::data(ByteView more) {
    bytes.insert(bytes.end(), more.begin(), more.end());
    return *this;
}

void LogMail(ByteView bytes) {
    const Fields mail{bytes};
    const auto row =
        std::ranges::find_if(kLogLines, [&](const auto& line) { return line.first == mail.u16(0); });
    if (bytes.size() < 2 || row == std::end(kLogLines)) return;
    std::string line(row->second);
    for (size_t open; (open = line.find('{')) != std::string::npos;)
        line.replace(open, line.find('}') + 1 - open,
                     fieldText(mail, line[open + 1], strtoul(&line[open + 2], nullptr, 10)));
    logPrintf(kProtocolLog, "%s\n", line.c_str());

    if (row->first == API_FWU_STATUS_IND)
        for (unsigned device = 0; device < mail.u8(3) && 4 + device < bytes.size(); ++device)
            logPrintf(kProtocolLog, "  DeviceStatus[%u] %X=%s\n", device, mail.u8(4 + device),
                      fieldText(mail, 's', 4 + device).c_str());
    if (row->first == API_FWU_COMPLETE_IND) {
        cvxStopWatchSet(CvxFwuDfuTimer::Complete);
        cvxStopWatchSet(CvxFwuDfuTimer::DFUend);
        flushLog();
    }
}

void ReportFraming::setReport(uint8_t id, unsigned size) {
    m_id = id;
    m_size = size <= 3 ? 0 : std::min(size, 255U);
}

void ReportFraming::TxFragments(ByteView mail) {
    Bytes report{m_id, kFirstFragment, static_cast<uint8_t>(mail.size())};
    do {
        const ByteView part = mail.first(std::min(m_size - report.size(), mail.size()));
        report.insert(report.end(), part.begin(), part.end());
        report.resize(m_size);
        m_fragments.push_back(std::exchange(report, {m_id, kContinuation}));
        mail = mail.subspan(part.size());
    } while (!mail.empty());
}

std::optional<Bytes> ReportFraming::takeFragment() {
    if (m_fragments.empty()) return {};
    Bytes fragment = std::move(m_fragments.front());
    m_fragments.pop_front();
    return fragment;
}

std::optional<Bytes> ReportFraming::RxReport(ByteView report) {
    if (report.size() < 3) return {};
    if (report[1] == kFirstFragment) {
        // A mail that fits into one report may come between the fragments of another.
        if (const ByteView rest = report.subspan(3); rest.size() >= report[2])
            return Bytes(rest.begin(), rest.begin() + report[2]);
        m_received.emplace();
        m_expected = report[2];
    } else if (report[1] != kContinuation) {
        m_received.reset();
    }
    if (!m_received) return {};
    ByteView part = report.subspan(report[1] == kFirstFragment ? 3 : 2);
    part = part.first(std::min(part.size(), m_expected - m_received->size()));
    m_received->insert(m_received->end(), part.begin(), part.end());
    if (m_received->size() < m_expected) return {};
    return std::exchange(m_received, std::nullopt);
}

} // namespace Dect
