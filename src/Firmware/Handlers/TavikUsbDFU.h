#pragma once

#include "DeviceManager/HID/IReportReader.h"
#include "Firmware/Handlers/CommonDFU.h"
#include "Firmware/Handlers/HexImage.h"

#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

/// Updates the Tavik family and the KVA6xx adapter from an Intel HEX file. It switches the device into its
/// bootloader, the "vendor device", and writes one record at a time; every command is answered by an input
/// report. A device that is found in its bootloader is written at once.
class TavikUsbDFU final : public CommonDFU, private IReportReaderCallback {
public:
    /// Only the firmware of the KVA6xx may go to an adapter that a peripheral hides.
    TavikUsbDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager,
                bool isForKVA6xx = false);

private:
    using Report = std::vector<uint8_t>;

    void RunUpdate() override;
    bool corrupt_device() override;
    void stopThreads() override;
    void OnReportDataReceived(const ReportDataEventArgs& args) override;

    /// Returns the error's text, or null after a success.
    const wchar_t* update();
    bool findHostKVA6xx();
    bool find_vendor_device();
    bool find_vendor_device_wait();
    /// Replies do not tell their command. A bootloader that may still owe one to a run that was cut gets the
    /// time to send it before the first command.
    const wchar_t* update_device(const HexImage& image, bool mayOweReply);
    bool load_hexfile(const HexImage& image);
    void progress(size_t percentage);

    /// Returns 0 when there is no device.
    size_t get_output_report_length() const;
    bool send(Report report);
    bool read_start();
    /// Sends the command, waits for the reply and returns whether the bootloader has accepted it.
    bool exchange(Report command);
    void setReply(std::optional<bool> isAccepted);

    const bool m_isForKVA6xx;
    size_t m_lastPercentage = 0;
    std::shared_ptr<IReportReader> m_reader;
    std::mutex m_replyMutex;
    std::condition_variable m_replied;
    std::optional<bool> m_isAccepted; ///< empty while the reply is awaited
};
