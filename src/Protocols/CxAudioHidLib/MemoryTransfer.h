#pragma once

#include "Protocols/CxAudioHidLib/ChipTables.h"
#include "Protocols/CxAudioHidLib/ICxAudioHidDev.h"

#include <span>
#include <vector>

namespace CxAudio {

/// The wire format of one read or write of a chip's memory, exchange by exchange.
class MemoryTransfer {
public:
    struct Request {
        Operation operation;
        uint32_t options;
        uint32_t address;
        uint32_t count;
        std::span<uint8_t> buffer; ///< not empty; a write repeats it
    };

    /// The feedback is a fresh one, and is kept up to date. All references must outlive the transfer.
    MemoryTransfer(ICxAudioHidDev& device, const _CXHID_AUDIO_DEVINFO& family,
                   const _CXHID_MEMORY_INFO& memory, const _HID_DEV_INFO& collection, const Request& request,
                   _MEMOP_FEEDBACK& feedback);

    bool isDone() const { return m_feedback.BytesRemaining == 0; }
    /// Moves as many bytes as one report carries. Returns InvalidConfiguration when the device's reports are
    /// too short.
    Status exchange();

private:
    bool isWrite() const { return m_request.operation == CXHID_OPERATION_WRITE; }
    bool isReadBack() const { return isWrite() && (m_request.options & kReadBack); }
    bool needsData() const { return !isWrite() || isReadBack(); }
    uint32_t address() const { return m_request.address + m_feedback.BytesDone; }

    void putHeader(uint32_t size);
    Status send(uint32_t size);
    Status talk(uint32_t size);
    void compare(uint32_t size);

    ICxAudioHidDev& m_device;
    const _CXHID_AUDIO_DEVINFO& m_family;
    const _CXHID_MEMORY_INFO& m_memory;
    const Request m_request;
    _MEMOP_FEEDBACK& m_feedback;
    std::vector<uint8_t> m_output;
    std::vector<uint8_t> m_input;
};

} // namespace CxAudio
