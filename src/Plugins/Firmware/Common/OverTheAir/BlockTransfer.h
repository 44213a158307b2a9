#pragma once

#include "Plugins/Firmware/Common/OverTheAir/IOTADFUOperations.h"

#include <functional>
#include <optional>
#include <span>

/// Sends an image block by block into a file that is open on the device, and goes back to where the device
/// reports a write error.
class BlockTransfer {
public:
    struct Form {
        const char* logName;
        uint32_t handle;
        uint32_t blockSize;
        uint32_t ackEvery; ///< The blocks in between are not acknowledged.
        DMResult (IOTADFUOperations::*writeWithAck)(uint32_t, uint32_t, uint8_t*, uint32_t);
    };

    BlockTransfer(IOTADFUOperations& operations, std::span<uint8_t> image, const Form& form)
        : m_operations(operations), m_image(image), m_form(form) {}

    /// Calls `progress` with the percentage after every block. Returns false, with the reason in the log,
    /// when a write fails without a NAK, when the device asks for what it cannot have been sent, and when
    /// resending gets nowhere.
    bool run(const std::function<void(uint32_t)>& progress);

private:
    uint32_t size() const { return static_cast<uint32_t>(m_image.size()); }
    std::optional<uint32_t> pendingNAK() const;
    DMResult writeWithAck(uint32_t length);
    bool sendBlock(uint32_t length);
    bool recover(uint32_t length);
    bool goBackTo(uint32_t offset);

    IOTADFUOperations& m_operations;
    const std::span<uint8_t> m_image;
    const Form m_form;
    uint32_t m_offset = 0;
    uint32_t m_sent = 0; ///< the end of the furthest block
    uint32_t m_sinceAck = 0;
    uint32_t m_furthestNAK = 0;
    int m_recoveries = 0; ///< since `m_furthestNAK` has last risen
};
