#pragma once

#include "Api/Firmware/BaseDFU.h"
#include "Api/Firmware/ChosenDevice.h"
#include "Plugins/Firmware/Common/OverTheAir/BlockTransfer.h"
#include "Plugins/Firmware/Common/OverTheAir/OTAFamily.h"

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// One partition of a headset's storage.
struct GlimraPartitionInfo {
    static constexpr uint16_t kFree = 0;
    static constexpr uint16_t kFirmware = 0x8002;

    bool holdsLanguage() const { return contentId != kFree && contentId != kFirmware; }

    uint16_t index = 0;
    uint16_t contentId = kFree; ///< kFree, kFirmware, or else the id of a language
    uint16_t version = 0;
    uint16_t partitionNumber = 0; ///< by which it is written and mounted
};

/// The base of the handlers that write a file into a second-generation headset. It frames a run, chooses
/// between cable and air, finds the headset again after a restart, and asks it what the plan filters need to
/// know.
///
/// A run ends with one report, and cannot be cancelled. The filter runs before `Start`, so nothing is locked.
class OTAHandler : public BaseDFU {
public:
    void onDeviceAdded(IDevice* device, const wchar_t*) override;
    void onDeviceRemoved(const wchar_t*) override {}
    void onSystemSuspending() override {}
    void onSystemResuming() override {}
    void setRestoreState(const BTDeviceSettingParams* settings, unsigned long count, int) override;

protected:
    using Operations = std::unique_ptr<IOTADFUOperations>;
    using Plan = std::vector<DFUFileDescriptor>;

    static constexpr uint16_t kUSEnglish = 0x409;
    static constexpr const char* kTransferFailed = "File transfer failed.";

    /// Null arguments count as empty.
    OTAHandler(const OTAFamily& family, const wchar_t* devicePath, const wchar_t* fileName,
               IDeviceManager* deviceManager, const AdditionalFWParams* params);

    // --- The run ---

    /// Returns the message of the completion. The text of an exception becomes the error report.
    virtual const wchar_t* update() = 0;
    /// Ends the run with this text unless the step has succeeded.
    static void require(bool hasSucceeded, const char* failure);
    static void require(DMResult result, const char* failure) {
        require(result == DM_RESULT_SUCCESS, failure);
    }

    /// Converts a version text to the number that a headset uses. Each piece between dots is one hexadecimal
    /// byte, and only the last two count. The empty text gives 0. Returns false for a piece that is not a
    /// number.
    static bool getIntVersion(uint16_t& version, const std::wstring& text);

    void openDevice();
    /// A headset that does not tell counts as ready.
    bool isReady();
    /// Checks that the headset is ready and reads the image, or ends the run. Calls `closeStaleFile` when an
    /// earlier run was cut off with its file open.
    void prepareTransfer(const std::function<void(uint32_t handle)>& closeStaleFile);
    bool sendImage(const BlockTransfer::Form& form);

    // --- Restarts. They replace `m_operations`, and may change `m_devicePath`. ---

    bool waitForDisconnect();
    /// Over the air: waits for the headset to leave for its restart. A base may not report a short absence.
    void waitForDeparture(std::chrono::milliseconds timeout);
    /// Looks once a second for the headset on the bus.
    bool findByCable(int seconds);
    bool findOverTheAir(int seconds);
    bool RebootDeviceWithSingleLock(uint8_t powerState);
    /// Whether the headset that is back has installed an image: it runs the version that the request
    /// installs, or it was seen to leave and does not show its old version.
    bool hasInstalledImage();

    // --- Questions to the headset. Each opens a connection of its own. ---

    /// The language that the request names, or else the headset's, or else US English.
    uint16_t languageInEffect(DFUParam::Settings settings);
    std::optional<uint32_t> GetStackVersion();
    /// Whether the headset runs the stack that the plan was built for. It is false in a recovery.
    bool isSameStack(const Plan& plan, DFUParam::Settings settings);
    bool IsSameVersion(const std::wstring& text);
    bool IsSameLanguage(uint16_t language);
    /// The first partition that holds a language.
    std::optional<GlimraPartitionInfo> GetLanguageIDandVersion();
    static std::vector<GlimraPartitionInfo> readPartitions(IOTADFUOperations& operations);

    const OTAFamily& m_family;
    IDeviceManager* const m_manager; ///< not given to `BaseDFU`, as the handler listens to no arrivals
    const std::wstring m_fileName;
    const AdditionalFWParams m_component;
    std::wstring m_devicePath;
    uint16_t m_versionValue = 0;
    std::vector<uint8_t> m_image;
    std::vector<BTDeviceSettingParams> m_settings; ///< of the request
    std::wstring m_serialNumber; ///< since `prepareTransfer`; empty when the headset tells none
    OTAHeadset m_headset{.productId = m_component.pid};
    Operations m_operations;

private:
    void DoUpdateThread() final;
    void report_error(const std::string& text);
    bool readFile();
    bool isByCable() const;
    static bool runsVersion(IOTADFUOperations& operations, const wchar_t* text);
    /// Returns nothing when the headset does not tell it.
    static std::optional<int> versionOf(IOTADFUOperations& operations);
    Operations getOtaOperationsPtr();
    /// Returns null when the headset cannot be reached.
    Operations preparedOperations();
    std::wstring FindMatchingDevice() const;
    bool RebootDevice(uint8_t powerState);

    std::optional<int> m_formerVersion; ///< before the transfer
    bool m_hasLeft = false;             ///< for its last restart
    ChosenDevice m_chosen;              ///< since its last restart by cable
};
