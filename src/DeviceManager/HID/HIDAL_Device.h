#pragma once

#include "Base/FairRecursiveMutex.h"
#include "Base/Timer.h"
#include "DeviceManager/HID/DeviceSilence.h"
#include "DeviceManager/HID/HIDAL_DeviceNotification.h"
#include "DeviceManager/HID/HidAccess.h"
#include "DeviceManager/HID/HidParser.h"
#include "DeviceManager/HID/ReportReader.h"

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

/// The inside of the HID access layer.

/// Leads from the device model's objects to the parser and the device. The parser is replaced when the device
/// comes back, so callers take it once for each operation.
struct HIDAL_Parser {
    std::shared_ptr<const hid_parser> parser() const;
    void replace(std::shared_ptr<const hid_parser> parser);

    std::atomic<HIDAL_Device*> device{nullptr}; ///< null once the device is closed

private:
    mutable std::mutex m_mutex;
    std::shared_ptr<const hid_parser> m_parser;
};

/// One device that is open, shared by all who opened its path.
struct HIDAL_Device {
    HIDAL_Device(std::wstring devicePath, const std::shared_ptr<const hid_parser>& reportParser);

    /// Returns null while the device is unplugged and once it is closed.
    std::shared_ptr<Platform::HidDevice> attached() const;
    void attach(std::shared_ptr<Platform::HidDevice> device);
    /// Returns false, and does nothing, when the device is detached already, or when `only` is given and
    /// another platform device is attached.
    bool detach(const Platform::HidDevice* only = nullptr);
    /// Closes the device for good, after waiting for a running request.
    void close();

    using Write = int (Platform::HidDevice::*)(const uint8_t* report, size_t length);
    using Read = int (Platform::HidDevice::*)(uint8_t* buffer, size_t length, size_t& received);
    /// These send requests to the platform device, one at a time. They return ENODEV when the device has
    /// gone, and DeviceSilence::kSilent while it is silent.
    int write(Write operation, const uint8_t* report, size_t length);
    int read(Read operation, uint8_t* buffer, size_t length, size_t& received);
    /// Returns the `DeviceSilence` of the present or the last attachment. It is never null.
    std::shared_ptr<DeviceSilence> silence() const;
    /// To be called after anything that may have begun or ended the silence. While it lasts, the device is
    /// asked now and then, since nobody else may have a request for it.
    void noteSilence();
    /// Set it before the first request. It runs when a silent device has answered or sent anything, on the
    /// thread that noticed, and within a second after the device has refused a request. It must not wait for
    /// the device.
    std::function<void()> onAnswersAgain;

    void keepReport(const std::vector<uint8_t>& report);
    /// Returns no bytes when no report with that id has come yet.
    std::vector<uint8_t> lastReport(uint8_t reportId) const;

    const std::wstring path;
    const std::shared_ptr<HIDAL_Parser> parser;
    std::atomic<bool> valid{true};

    // The layer's `openDevicesLocker` guards `openCount` and `reportReader`.
    int openCount = 0; ///< one for each caller that holds the device, and one while it is attached
    std::shared_ptr<HIDAL_ReportReader> reportReader;

private:
    using Request = std::function<int(Platform::HidDevice& device, DeviceSilence::Report& report)>;
    enum class Refused { Read, Write };
    using RefusedReport = std::pair<Refused, uint8_t>; ///< with the report's id

    int run(const Request& request, DeviceSilence::Report& report);
    void noteRefusal(const RefusedReport& report, int error);
    void watch(); ///< runs `lookAfter` each second
    void lookAfter();
    void askWhetherItAnswers();

    std::atomic<bool> m_wasSilent = false;
    std::atomic<bool> m_hasRefused = false;
    /// Runs from the first silence or refusal on, until the device is closed.
    Corvex::Timer m_questions{"HID_Questions"};
    /// Held for a whole request. Fair, so that a firmware update lets others' requests through.
    FairRecursiveMutex m_requestMutex;
    mutable std::mutex m_mutex;
    std::shared_ptr<Platform::HidDevice> m_attached;
    std::shared_ptr<DeviceSilence> m_silence = std::make_shared<DeviceSilence>();
    std::map<uint8_t, std::vector<uint8_t>> m_lastReports;
    std::map<RefusedReport, int> m_refusals; ///< since the last such request that succeeded
};

namespace hidal {

/// Returns the open device behind a caller's pointer, or null when there is none, so that a pointer that was
/// closed once too often does no harm.
std::shared_ptr<HIDAL_Device> find(const HIDAL_Device* device);

/// Logs one info line with the prefix, the bytes and a full stop.
void dump(const char* prefix, const uint8_t* report, size_t length);

/// Whether the device's input reports are read with requests instead of waiting for them.
bool isPnxDevice(const std::wstring& path);

} // namespace hidal
