#pragma once

#include "Api/Devices/IDevice.h"
#include "Api/Devices/ReportDataEventArgs.h"
#include "Base/ManualResetEvent.h"

#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

/// The update protocol of a TI chip, spoken over the HID pipe: each output report is a request, and the input
/// report of the same usage is its answer. Both must have the same report id.
///
/// `onDataReceived` runs on the device's report thread, all else on one other thread. A failure is logged and
/// returns false; nothing is repeated.
class UpdatePipe {
public:
    using Image = std::span<const uint8_t>;
    /// Called after each block with the number of bytes that are done.
    using Progress = std::function<void(size_t done)>;

    /// Finds the pipe and puts the device into update mode. The device is borrowed for the other operations;
    /// it must be attached, and its reports must reach `onDataReceived`.
    bool switch_to_dfu(IDevice& device);
    /// Sends the image from address 0, in blocks of even length.
    bool write_firmware(Image image, const Progress& progress);
    /// Reads the image back and compares it.
    bool verify_firmware(Image image, const Progress& progress);
    /// The device does not answer, and may be gone before the write has returned.
    void reset_device();

    void onDataReceived(const ReportDataEventArgs& report);

private:
    using Bytes = std::vector<uint8_t>;
    enum Command : uint8_t {
        Enter = 0x91,
        Exit = 0x92,
        Init = 0x94,
        Reset = 0x97,
        Write = 0x99,
        Read = 0x9A
    };

    bool open(IDevice& device);
    bool send_command(Command command);
    /// Calls `step` with the address and the bytes of each block, until it fails.
    bool forEachBlock(Image image, const Progress& progress, const std::function<bool(size_t, Image)>& step);
    void init_output_report(Command command, size_t address = 0, size_t length = 0);
    bool exchange(int milliseconds, bool comparesSequence = true);
    bool write_output_report();
    bool read_input_report(int milliseconds);
    bool verify_input_report(bool comparesSequence) const;

    IDevice* m_device = nullptr;
    uint8_t m_outputReportId = 0;
    uint8_t m_sequence = 0;
    size_t m_capacity = 0; ///< the image bytes of one request
    Bytes m_request;
    Bytes m_answer;

    std::mutex m_mutex; ///< guards m_inputReportId and m_received
    std::optional<uint8_t> m_inputReportId;
    Bytes m_received; ///< the last answer, until it is taken
    Corvex::ManualResetEvent m_answered{false};
};
