#pragma once

#include "Firmware/Handlers/PipeDFU.h"

#include <chrono>
#include <string>
#include <vector>

/// Updates the Bluetooth chip inside a Marivo base, in blocks that the base acknowledges one by one. After a
/// missing or negative acknowledge it asks the base to retry, and aborts when that does not help. The verdict
/// on the whole image is asked for once. An abort is reported twice: as "Terminating", and then with its
/// reason.
class MarivoBC5DFU final : public PipeDFU {
public:
    MarivoBC5DFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager);

private:
    using Report = std::vector<uint8_t>;

    void RunUpdate() override;

    /// Returns the error's text, or null after a success.
    const wchar_t* update();
    bool update_firmware(std::span<const uint8_t> image);
    /// Sends the command, and returns whether it or a retry of it was acknowledged.
    bool exchange(Report command, std::chrono::milliseconds timeout);
    bool finalize();
    /// Waits until all reports but `lost` are acknowledged, and returns whether the last acknowledge was
    /// good.
    bool isAcknowledged(std::chrono::milliseconds timeout, int lost);
    bool write(Report command);
    void dfu_abort();

    uint32_t m_status = 0; ///< of the last acknowledge; 0 when it was good or did not come
    int m_unanswered = 0;  ///< the reports whose acknowledge has not come yet
    int m_lostAnswers = 0; ///< those of them for which the blocks no longer wait
};
