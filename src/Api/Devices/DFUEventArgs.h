#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// What a firmware-update report of a device means.
enum DFUEventType : int32_t {
    DFU_EVENT_NONE = 0,
    DFU_EVENT_ACK = 1,       ///< the device acknowledged; the event carries no report
    DFU_EVENT_ACK_DATA = 2,  ///< acknowledgement with status and state in the report
    DFU_EVENT_READ_BACK = 3, ///< answer to a read-back request
};

/// A firmware-update report as the event decoders hand it on; owns a copy of the input report.
class DFUEventArgs {
public:
    DFUEventArgs() = default;
    explicit DFUEventArgs(DFUEventType type) : m_type(type) {}
    DFUEventArgs(DFUEventType type, const uint8_t* data, size_t length)
        : m_type(type), m_report(data, data + length) {}

    DFUEventType getEventType() const { return m_type; }
    /// These return the report's status byte and its state byte, or 0 when the report is too short to hold
    /// that byte.
    uint32_t getEventStatus() const { return byteAt(2); }
    uint32_t getEventState() const { return byteAt(6); }
    std::vector<uint8_t> getReport() const { return m_report; }

private:
    uint32_t byteAt(size_t index) const { return index < m_report.size() ? m_report[index] : 0; }

    DFUEventType m_type = DFU_EVENT_NONE;
    std::vector<uint8_t> m_report;
};
