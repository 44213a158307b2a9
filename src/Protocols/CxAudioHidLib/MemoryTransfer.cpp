#include "Protocols/CxAudioHidLib/MemoryTransfer.h"

#include <algorithm>

namespace CxAudio {

using Family = _CXHID_AUDIO_DEVINFO;

MemoryTransfer::MemoryTransfer(ICxAudioHidDev& device, const Family& family, const _CXHID_MEMORY_INFO& memory,
                               const _HID_DEV_INFO& collection, const Request& request,
                               _MEMOP_FEEDBACK& feedback)
    : m_device(device), m_family(family), m_memory(memory), m_request(request), m_feedback(feedback),
      m_output(collection.OutputReportLength), m_input(collection.InputReportLength) {
    feedback.Operation = request.operation;
    feedback.MemoryType = memory.Type;
    feedback.BytesExpected =
        isWrite() ? request.count : std::min<uint32_t>(request.count, request.buffer.size());
    feedback.BytesRemaining = feedback.BytesExpected;
}

Status MemoryTransfer::exchange() {
    const uint32_t size = std::min<uint32_t>(m_memory.MaxPayload, m_feedback.BytesRemaining);
    m_feedback.LastBytes = 0;
    CX_TRY(talk(size));
    if (isReadBack()) compare(size);

    const uint8_t* data = isWrite() ? &m_output[m_memory.OutDataOffset] : &m_input[m_memory.InDataOffset];
    if (!isWrite()) std::copy_n(data, size, &m_request.buffer[m_feedback.BytesDone]);
    std::copy_n(data, std::min(size, _MEMOP_FEEDBACK::kEntries), m_feedback.Data);
    m_feedback.StartAddress = address();
    m_feedback.EndAddress = address() + size - 1;
    m_feedback.LastBytes = size;
    m_feedback.BytesDone += size;
    m_feedback.BytesRemaining -= size;
    return Status::Ok;
}

void MemoryTransfer::putHeader(uint32_t size) {
    m_output[0] = m_memory.OutReportId;
    uint8_t& flags = m_output[1];
    if ((m_family.ReportOptions & Family::kAddressModeMask) == 0) {
        flags = (address() >> 8) & 0x1F;
        m_output[2] = static_cast<uint8_t>(address());
    } else if (m_memory.AccessFlags & _CXHID_MEMORY_INFO::kNoAddress) {
        flags = (m_request.options * 4) & 0x38;
    } else {
        flags = address() >= 0x10000 ? 0x10 : 0;
        m_output[2] = static_cast<uint8_t>(size);
        m_output[3] = static_cast<uint8_t>(address() >> 8);
        m_output[4] = static_cast<uint8_t>(address());
    }
    if (isWrite()) flags |= m_family.WriteFlag;
    if (m_memory.Type == CXHID_MEMTYPE_OTP)
        flags |= m_family.OtpFlag;
    else if (m_memory.Type == CXHID_MEMTYPE_3)
        flags |= m_family.MemType3Flag;
    else if (m_memory.Type == CXHID_MEMTYPE_EEPROM)
        flags |= m_family.EepromFlag;
}

Status MemoryTransfer::send(uint32_t size) {
    if (m_family.ReportOptions & Family::kNeedsChecksum) {
        const uint32_t end = m_memory.OutDataOffset + size;
        m_output[end] = 0;
        for (uint32_t i = 1; i < end; ++i)
            m_output[end] += static_cast<uint8_t>(~m_output[i]);
    }
    return m_device.WriteOutputReport(m_output.data(), m_output.size(), nullptr);
}

Status MemoryTransfer::talk(uint32_t size) {
    const bool answersEveryWrite = m_family.ReportOptions & Family::kAnswersEveryWrite;
    const uint32_t outputNeeded =
        m_memory.OutDataOffset + size + (m_family.ReportOptions & Family::kNeedsChecksum ? 1 : 0);
    const uint32_t inputNeeded = needsData() ? m_memory.InDataOffset + size : 0;
    if (outputNeeded > m_output.size() || inputNeeded > m_input.size()) return Status::InvalidConfiguration;

    putHeader(size);
    for (uint32_t i = 0; isWrite() && i < size; ++i)
        m_output[m_memory.OutDataOffset + i] =
            m_request.buffer[(m_feedback.BytesDone + i) % m_request.buffer.size()];
    CX_TRY(send(size));
    if (isReadBack() && !answersEveryWrite) {
        m_output[1] &= ~m_family.WriteFlag;
        CX_TRY(send(size));
    }
    if (!needsData() && !answersEveryWrite) return Status::Ok;

    uint32_t read = 0;
    CX_TRY(m_device.ReadInputReport(m_memory.InReportId, m_input.data(), m_input.size(), &read));
    return read < inputNeeded ? Status::DeviceReadError : Status::Ok;
}

void MemoryTransfer::compare(uint32_t size) {
    for (uint32_t i = 0; i < size; ++i) {
        const uint8_t expected = m_output[m_memory.OutDataOffset + i],
                      actual = m_input[m_memory.InDataOffset + i];
        const uint32_t mismatch = expected != actual;
        m_feedback.BytesFailed += mismatch;
        m_feedback.RecordBytesFailed += mismatch;
        if (i < _MEMOP_FEEDBACK::kEntries)
            m_feedback.Comparisons[i] = {mismatch, address() + i, expected, actual};
    }
    m_feedback.Verified = 1;
}

} // namespace CxAudio
