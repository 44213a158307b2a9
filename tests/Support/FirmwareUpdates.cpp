#include "tests/Support/FirmwareUpdates.h"

#include "Api/Firmware/IFWUpdate.h"
#include "Base/Crypto.h"
#include "Base/ManualResetEvent.h"
#include "Base/TypeConverter.h"
#include "Firmware/DfuBehaviour.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/UpdateRequesterImp.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <stdexcept>
#include <utility>

UpdateArchive UpdateArchive::of(PID_T pid, const std::vector<Component>& components) {
    UpdateArchive archive;
    std::string list;
    for (const Component& component : components) {
        const std::string name = "part" + std::to_string(archive.files.size()) + component.extension;
        archive.files[name] = component.content;
        list += (list.empty() ? R"({"pid": ")" : R"(, {"pid": ")") + longtostr(pid, 16) + R"(", "type": ")" +
                component.type + R"(", "version": "9999", "filename": ")" + name + '"' +
                (component.moreKeys.empty() ? "" : ", " + component.moreKeys) + "}";
    }
    archive.files["rules.json"] = R"({"type": "firmware", "version": "9999", "components": [)" + list + "]}";
    return archive;
}

UpdateArchive UpdateArchive::withCheckFile() const {
    UpdateArchive checked = *this;
    for (const auto& [name, content] : files)
        checked.files["signature.sha512"] +=
            Crypto::sha512(content.data(), content.size()) + "  " + name + "\n";
    return checked;
}

std::string UpdateArchive::write() const {
    std::string folder;
    EXPECT_TRUE(Corvex::PathUtils::getTemporaryPath(folder));
    std::vector<std::string> paths;
    for (const auto& [name, content] : files)
        std::ofstream(paths.emplace_back(folder + "/" + name)) << content;
    Corvex::ArchiveUtils::zipFiles(paths, folder + "/update.zip");
    return folder + "/update.zip";
}

std::wstring firmwareFile(const std::string& content) {
    std::string folder;
    EXPECT_TRUE(Corvex::PathUtils::getTemporaryPath(folder));
    std::ofstream(folder + "/für.bin") << content;
    return wide(folder + "/für.bin");
}

std::filesystem::path recoveryFile(const std::string& name) {
    std::string folder;
    Corvex::PathUtils::getPstorePath(folder);
    return folder + name;
}

PlayOptions onTheVirtualBus(uint16_t productId) {
    return {std::getenv("TESSEL_HID_SOCKET"), productId, {}};
}

void plugWhenPossible(PlayedDevice& device) {
    EXPECT_TRUE(eventually([&] {
        try {
            device.plug();
            return true;
        } catch (const std::runtime_error&) {
            return false;
        }
    }));
}

void installCsrHidLibrary(const std::filesystem::path& library) {
    const std::filesystem::path place = utf8(Corvex::PathUtils::getCsrHidDfuLibraryPath());
    create_directories(place.parent_path());
    copy_file(library, place);
}

std::vector<std::string> runHandler(IFWUpdate* handler) {
    struct : IFWUEventsCallback {
        void onDFUProgress(const FWUEventArgs& report) override {
            reports.push_back(isStarted(report.status)                  ? "started"
                              : report.status == FWU_STATUS_IN_PROGRESS ? std::to_string(report.percentage)
                                                                        : utf8(std::wstring(report.message)));
            if (isCompleted(report.status) || isFailure(report.status)) ended.Set();
        }
        std::vector<std::string> reports;
        Corvex::ManualResetEvent ended{false};
    } observer;
    handler->registerCallback(&observer);
    handler->Start();
    observer.ended.WaitOne(); // `Release` would keep removals from the handler
    handler->Release();
    return observer.reports;
}

void UpdateRecorder::DFUstarted(const PID_T& pid, const DFUFileType& type) {
    note("started " + longtostr(pid, 16) + " " + std::to_string(type));
}

void UpdateRecorder::DFUprogress(const ProgressArg& progress) {
    note(std::to_string(progress.percentage) + (progress.phase == DFU_PHASE_REPLUG ? " replug" : ""));
}

void UpdateRecorder::DFUfailed(const DFUPhase& phase) {
    note("failed " + std::to_string(phase));
}

void UpdateRecorder::AskToRePlug(IDFU_UI_EventReceiver* asking) {
    note("asked");
    if (answer) (asking->*answer)();
    receiver = asking;
}

void UpdateRecorder::note(std::string event) {
    const std::lock_guard lock(m_mutex);
    m_events.push_back(std::move(event));
}

std::vector<std::string> UpdateRecorder::events() const {
    const std::lock_guard lock(m_mutex);
    return m_events;
}

std::vector<std::string> UpdateRecorder::takeRun() {
    const auto isEnd = [](const std::string& event) {
        return event == "done" || event.starts_with("failed");
    };
    EXPECT_TRUE(eventually([&] { return std::ranges::any_of(events(), isEnd); }));
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_events, {});
}

FirmwareUpdates::FirmwareUpdates(int clockFactor)
    : devices(clockFactor), requester(UpdateRequesterImp::instance()) {
    SetupDfuBehaviour(*devices.manager, requester);
    requester.RegisterUIHandlerDFU(&recorder);
}

FirmwareUpdates::~FirmwareUpdates() {
    deleteUpdateRequester();
}

IUpdateRequester::ReqResult FirmwareUpdates::request(PID_T pid, const std::string& archive,
                                                     const Request& how) {
    return requester.RequestDFU(pid, archive.c_str(), &recorder, how.options, how.settings.data(),
                                static_cast<uint32_t>(how.settings.size()), nullptr, "update-1",
                                how.nextComponent, how.maxAttempts, "100");
}

IUpdateRequester::ReqResult FirmwareUpdates::request(PID_T pid, const UpdateArchive& archive) {
    return request(pid, archive.write(), {});
}

void FirmwareUpdates::plug(PlayedDevice& device, PID_T pid) {
    plugWhenPossible(device);
    EXPECT_TRUE(eventually([&] { return !DFUHelper::DFUDevice::detail::GetUsbDevPath(pid).empty(); }));
}
