#pragma once

#include "Firmware/Handlers/Dect/FwuContext.h"

#include <deque>
#include <optional>

namespace Dect {

// clang-format off
/// The first two bytes of a mail.
enum Primitive : uint16_t {
    API_FWU_CVX_MSG            = 0x047F,
    API_FP_RESET_IND           = 0x4001,
    API_FWU_ENABLE_REQ         = 0x4F00,
    API_FWU_ENABLE_CFM         = 0x4F01,
    API_FWU_DEVICE_NOTIFY_IND  = 0x4F02,
    API_FWU_UPDATE_REQ         = 0x4F03,
    API_FWU_UPDATE_CFM         = 0x4F04,
    API_FWU_UPDATE_IND         = 0x4F05,
    API_FWU_UPDATE_RES         = 0x4F06,
    API_FWU_GET_BLOCK_IND      = 0x4F07,
    API_FWU_GET_BLOCK_RES      = 0x4F08,
    API_FWU_GET_CRC_IND        = 0x4F09,
    API_FWU_GET_CRC_RES        = 0x4F0A,
    API_FWU_COMPLETE_IND       = 0x4F0B,
    API_FWU_STATUS_IND         = 0x4F0C,
    API_FWU_MULTI_CRC_IND      = 0x4F0D,
    API_FWU_MULTI_CRC_RES      = 0x4F0E,
    API_FWU_CVX_IND            = 0x4F13,
    API_FWU_CRC32_IND          = 0x4F14,
    API_FWU_CRC32_RES          = 0x4F15,
    API_FWU_PROGRESS_IND       = 0x4F16,
    API_FWS_INIT_REQ           = 0x4F80,
    API_FWS_INIT_CFM           = 0x4F81,
    API_FWS_TERMINATE_REQ      = 0x4F82,
    API_FWS_TERMINATE_CFM      = 0x4F83,
    API_FWS_STATUS_IND         = 0x4F84,
    API_FWS_INFO_IND           = 0x4F85,
    API_FWS_WRITE_EXT_DATA_REQ = 0x4F88,
    API_FWS_WRITE_EXT_DATA_CFM = 0x4F89,
    RTX_EAP_TARGET_RESET_IND   = 0xF0F4,
};
// clang-format on

/// Writes a mail field by field, little-endian.
struct Mail {
    explicit Mail(Primitive id) { number(id, 2); }

    Mail& number(size_t value, size_t width);
    Mail& u8(size_t value) { return number(value, 1); }
    Mail& u32(size_t value) { return number(value, 4); }
    Mail& data(ByteView more);

    Bytes bytes;
};

/// Writes a mail that is sent or received to the engine's log, unless its id is unknown.
void LogMail(ByteView mail);

/// Cuts mails into HID reports, and joins reports into mails. Only one thread may use it at a time.
class ReportFraming {
public:
    static constexpr size_t kLongestMail = 255;

    /// `size` includes the report id and is limited to 255. A size that leaves no room for data switches
    /// framing off.
    void setReport(uint8_t id, unsigned size);
    bool isOn() const { return m_size != 0; }

    /// Queues the reports of a mail of at most `kLongestMail` bytes.
    void TxFragments(ByteView mail);
    std::optional<Bytes> takeFragment();
    void TxFlush() { m_fragments.clear(); }

    /// Takes an input report with its id. Returns the mail if this report completes one.
    std::optional<Bytes> RxReport(ByteView report);

private:
    uint8_t m_id = 0;
    size_t m_size = 0;
    std::deque<Bytes> m_fragments;
    std::optional<Bytes> m_received;
    size_t m_expected = 0;
};

} // namespace Dect
