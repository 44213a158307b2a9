// Runs one firmware update without the rest of the product, for trying it and for tests that kill it. It
// waits for the device, and finishes an interrupted update when it finds the device in its bootloader.
#include "Api/Firmware/IUpdateRequester.h"
#include "Api/TesselRuntime.h"
#include "Portico/Clock.h"
#include "Portico/PatientWaits.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <future>
#include <iostream>
#include <optional>
#include <string>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr const char* kUsage = R"(Usage: update-driver [--language ID] PRODUCT ARCHIVE [CLOCK_FACTOR]

PRODUCT is the product id in hexadecimal. ID chooses the language of the voice prompts, such as 0x407 for German.
The exit code is 0 when the device has the archive's firmware, 1 when the update has failed and 2 when it has not
started.
)";

constexpr uint32_t kMostRecords = 10;

enum ExitCode { Done = 0, Failed = 1, NotStarted = 2 };

class Printer final : public IDFUObserver, public IDFU_UI_Handler {
public:
    void DFUstarted(const PID_T&, const DFUFileType&) override { std::cout << "started" << std::endl; }
    void DFUprogress(const ProgressArg& progress) override {
        std::cout << progress.percentage << " %" << std::endl;
    }
    void DFUfailed(const DFUPhase&) override { finish("failed", Failed); }
    void DFUdone() override { finish("done", Done); }
    void AskToPlugIn(PID_T, IDFU_UI_EventReceiver* receiver) override { receiver->PluggedIn(); }
    void AskToRePlug(IDFU_UI_EventReceiver* receiver) override { receiver->RePlugged(); }

    std::promise<ExitCode> end;

private:
    void finish(const char* word, ExitCode code) {
        std::cout << word << std::endl;
        end.set_value(code);
    }
};

/// Returns when the device is ready, with its latest record when that is in its bootloader, or after 30
/// seconds.
std::optional<IUpdateRequester::DeviceRecoveryData> waitForDevice(IUpdateRequester& requester, PID_T pid) {
    std::vector<IUpdateRequester::DeviceRecoveryData> records(kMostRecords);
    for (const auto deadline = std::chrono::steady_clock::now() + 30s;
         std::chrono::steady_clock::now() < deadline;) {
        uint32_t count = kMostRecords;
        if (requester.GetRecoveriesFromLocalStore(&count, records.data()) == IUpdateRequester::RecoveryFound)
            for (uint32_t index = 0; index < count; ++index)
                if (records[index].pid == pid) return records[index];
        if (requester.CheckPrereq(pid, false).result == IUpdateRequester::Accepted) break;
        std::this_thread::sleep_for(50ms);
    }
    return std::nullopt;
}

ExitCode update(PID_T pid, const char* archive, std::string language, Printer& printer) {
    IUpdateRequester* requester = nullptr;
    getUpdateRequester(&requester);
    requester->RegisterUIHandlerDFU(&printer);
    std::future<ExitCode> end = printer.end.get_future();

    const auto record = waitForDevice(*requester, pid);
    if (record) std::cout << "recovering" << std::endl;
    if (record && language.empty() && record->langId != 0) language = std::to_string(record->langId);
    const BTDeviceSettingParams settings[] = {
        DFUParam::make(DFUParam::kRecovery, record ? L"true" : L"false"),
        DFUParam::make(DFUParam::kLanguageId, std::wstring(language.begin(), language.end())),
    };
    const auto [result, status] = requester->RequestDFU(pid, record ? record->filePath : archive, &printer, 0,
                                                        settings, language.empty() ? 1 : 2, nullptr, nullptr,
                                                        record ? record->nextComponent : 0, 1, nullptr);
    if (result == IUpdateRequester::Accepted && status != DFU_START_UP_TO_DATE) return end.get();
    std::cout << DFUStartStatusToStr(status) << std::endl;
    return result == IUpdateRequester::Accepted ? Done : NotStarted;
}

} // namespace

int main(int count, char** arguments) {
    std::string language;
    if (count > 2 && arguments[1] == std::string("--language")) {
        language = arguments[2];
        arguments += 2;
        count -= 2;
    }
    if (count < 3 || count > 4) {
        std::cerr << kUsage;
        return NotStarted;
    }
    const int clockFactor = count == 4 ? std::max(std::atoi(arguments[3]), 1) : 1;
    const Platform::FasterClock clock(clockFactor);
    const Platform::PatientWaits patience; // a faster clock leaves a device no time to answer
    Printer printer;
    InitTesselUpdateModules();
    const ExitCode code =
        update(static_cast<PID_T>(std::strtoul(arguments[1], nullptr, 16)), arguments[2], language, printer);
    ShutDownTesselRuntime();
    return code;
}
