#include "Plugins/Firmware/Common/OverTheAir/BlockTransfer.h"

#include "Base/Trace.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>

namespace {

constexpr int kPauseSeconds = 5;
constexpr int kMostPauseSeconds = 30;
constexpr int kMostRecoveries = 10;

} // namespace

bool BlockTransfer::run(const std::function<void(uint32_t)>& progress) {
    LOG_INFO("%s: Total size %u", m_form.logName, size());
    while (m_offset < size()) {
        const uint32_t length = std::min(size() - m_offset, m_form.blockSize);
        if (!sendBlock(length)) return false;
        m_offset += length;
        m_sent = std::max(m_sent, m_offset);
        // No acknowledgement follows the last blocks, so one of them may yet be refused.
        if (m_offset == size() && m_sinceAck != 0) m_operations.waitForNAK();
        if (!recover(length)) return false;
        progress(static_cast<uint32_t>(uint64_t{m_offset} * 100 / size()));
    }
    return true;
}

std::optional<uint32_t> BlockTransfer::pendingNAK() const {
    uint32_t offset = 0;
    return m_operations.GetNAKOffset(offset) == DM_RESULT_SUCCESS ? std::optional(offset) : std::nullopt;
}

DMResult BlockTransfer::writeWithAck(uint32_t length) {
    return (m_operations.*m_form.writeWithAck)(m_form.handle, m_offset, &m_image[m_offset], length);
}

bool BlockTransfer::sendBlock(uint32_t length) {
    if (++m_sinceAck < m_form.ackEvery) {
        if (m_operations.WriteNextBlockNoAck(m_form.handle, m_offset, &m_image[m_offset], length)) {
            LOG_ERROR(
                "Write file with no ack failed. This indicates that device is disconnected. Position =  %u",
                m_offset);
            return false;
        }
        LOG_INFO("%s: Writing bytes at address %u", m_form.logName, m_offset);
        return true;
    }
    m_sinceAck = 0;
    const DMResult result = writeWithAck(length);
    LOG_INFO("%s: Writing bytes with ack at address %u", m_form.logName, m_offset);
    if (result == DM_RESULT_SUCCESS) return true;
    LOG_ERROR("Acked packet at address %ufailed to be written.", m_offset);
    return pendingNAK().has_value();
}

/// After a NAK, goes back to the offset that the device asks for and resends that block until it is accepted.
/// This only probes the device: the transfer then goes on with the same block once more.
bool BlockTransfer::recover(uint32_t length) {
    bool hasRetryFailed = false;
    for (int paused = kPauseSeconds;; paused += kPauseSeconds) {
        const std::optional<uint32_t> asked = pendingNAK();
        if (!asked && !hasRetryFailed) return true;
        if (asked && !goBackTo(*asked)) return false;
        Platform::sleepFor(std::chrono::seconds(kPauseSeconds));
        m_operations.ClearNAK();
        hasRetryFailed = writeWithAck(std::min(length, size() - m_offset)) != DM_RESULT_SUCCESS;
        if (!hasRetryFailed) {
            LOG_INFO("Retry of writing at %usuccess. Total pause was = %d", m_offset, paused);
            continue;
        }
        LOG_ERROR("Retry of writing at %ufailed. Total wait time = %d", m_offset, paused);
        if (paused > kMostPauseSeconds) {
            LOG_ERROR("Waiting more than we should%d", paused);
            return false;
        }
    }
}

bool BlockTransfer::goBackTo(uint32_t offset) {
    if (offset >= size() || offset > m_sent) {
        LOG_ERROR("The device asks for offset %u, but %u of %u bytes were sent", offset, m_sent, size());
        return false;
    }
    if (offset > m_furthestNAK) m_recoveries = 0;
    m_furthestNAK = std::max(m_furthestNAK, offset);
    if (++m_recoveries > kMostRecoveries) {
        LOG_ERROR("%d recoveries have not brought the transfer past offset %u", kMostRecoveries,
                  m_furthestNAK);
        return false;
    }
    m_offset = offset;
    return true;
}
