#pragma once

#include "Firmware/Handlers/PipeDFU.h"

#include <chrono>
#include <string>
#include <vector>

/// Updates the Bluetooth chip inside a Marivo base, in blocks that the base acknowledges one by one. After a
/// missing or negative acknowledge it asks the base to retry, and aborts when that does not help. An abort is
/// reported twice: as "Terminating", and then with its reason.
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
    bool write(Report command);
    void dfu_abort();

    uint32_t m_status = 0; ///< of the last acknowledge; 0 when it was good or did not come
};
