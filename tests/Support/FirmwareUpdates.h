#pragma once

#include "Api/Firmware/IUpdateRequester.h"
#include "tests/Support/ManagedDevices.h"
#include "tools/virtual-headset/UpdatableDevice.h"

#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>
#include <string>
#include <vector>

class IFWUpdate;
class UpdateRequesterImp;

/// The content of an update archive.
struct UpdateArchive {
    /// An archive whose components each have a file of their own and the version "9999".
    struct Component {
        std::string type; ///< as in the rules file, such as "usb"
        std::string content;
        std::string moreKeys = {}; ///< such as `"shouldReplug": true`; they replace keys of the same name
        std::string extension = ".bin";
    };
    static UpdateArchive of(PID_T pid, const std::vector<Component>& components);

    /// A copy with a check file that lists all its files.
    UpdateArchive withCheckFile() const;

    /// Writes it under a new name into the temporary folder, and returns its path.
    std::string write() const;

    std::map<std::string, std::string> files;
};

/// Writes a file under a new name into the temporary folder, and returns its path.
std::wstring firmwareFile(const std::string& content);

/// A file of the recovery store, such as "AD03.xml".
std::filesystem::path recoveryFile(const std::string& name);

/// What a simulated device needs for the test's `VirtualBus`.
PlayOptions onTheVirtualBus(uint16_t productId);

/// Plugs the device in as soon as somebody listens on the bus.
void plugWhenPossible(PlayedDevice& device);

/// Puts a library where `CsrHidDFU` looks for "CsrHidDfu.so". Pass CSR_HID_DFU_STAND_IN.
void installCsrHidLibrary(const std::filesystem::path& library);

/// Runs a handler by itself and releases it. Returns its reports: "started", the percentages, and the texts
/// of all others.
std::vector<std::string> runHandler(IFWUpdate* handler);

/// Writes down an update as its observer and its user see it: "started AD03 0", the percentages as "50" (or
/// "100 replug" in that phase), "asked", and "done" or "failed 0".
class UpdateRecorder final : public IDFUObserver, public IDFU_UI_Handler {
public:
    void DFUstarted(const PID_T& pid, const DFUFileType& type) override;
    void DFUprogress(const ProgressArg& progress) override;
    void DFUfailed(const DFUPhase& phase) override;
    void DFUdone() override { note("done"); }
    void AskToPlugIn(PID_T, IDFU_UI_EventReceiver*) override { note("asked to plug in"); }
    void AskToRePlug(IDFU_UI_EventReceiver* asking) override;

    std::vector<std::string> events() const;
    /// Waits for the end, returns the events up to it and forgets them.
    std::vector<std::string> takeRun();

    /// Given at once. With null the question stays open, for the test to answer through `receiver`.
    void (IDFU_UI_EventReceiver::*answer)() = &IDFU_UI_EventReceiver::RePlugged;
    std::atomic<IDFU_UI_EventReceiver*> receiver = nullptr;

private:
    void note(std::string event);

    mutable std::mutex m_mutex;
    std::vector<std::string> m_events;
};

/// The requester with the built-in handlers, over `ManagedDevices`, in the test's own process.
class FirmwareUpdates {
public:
    struct Request {
        std::vector<BTDeviceSettingParams> settings = {};
        int nextComponent = 0;
        size_t maxAttempts = 1;
        uint32_t options = 0;
    };

    explicit FirmwareUpdates(int clockFactor = 10);
    ~FirmwareUpdates();

    /// `recorder` observes it.
    IUpdateRequester::ReqResult request(PID_T pid, const std::string& archive, const Request& how);
    IUpdateRequester::ReqResult request(PID_T pid, const UpdateArchive& archive);
    /// Plugs the device in, and waits until the device manager lists the product or its bootloader.
    void plug(PlayedDevice& device, PID_T pid);

    ManagedDevices devices;
    UpdateRecorder recorder;
    UpdateRequesterImp& requester;
};

constexpr IUpdateRequester::ReqResult kUpdateStarted{IUpdateRequester::Accepted, DFU_START_FAILED};
constexpr IUpdateRequester::ReqResult kUpToDate{IUpdateRequester::Accepted, DFU_START_UP_TO_DATE};
