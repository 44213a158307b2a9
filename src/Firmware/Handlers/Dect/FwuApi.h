#pragma once

#include "Firmware/Handlers/Dect/FwuLog.h"
#include "Firmware/Handlers/Dect/FwuMails.h"
#include "Portico/Clock.h"

#include <array>
#include <list>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace Dect {

/// Which firmware of a device is meant. The two auxiliary values are bits.
enum ApiFwuModeIdType : uint8_t {
    AFM_FWU = 0x00, ///< the device is in its bootloader
    AFM_MAIN = 0x01,
    AFM_AUX = 0x10,
    AFM_AUXPACK = 0x20,
    AFM_UNSPECIFIED = 0xFF,
};

enum DeviceStatusType {
    DCS_UP_TO_DATE,
    DCS_NO_FILES_FOUND,
    DCS_NO_FILES_MATCHING,
    DCS_UPDATE_PENDING,
    DCS_UPDATE_IN_PROGRESS,
    DCS_NO_DEVICE,
    DCS_NO_RESPONSE,
    DCS_UNKNOWN,
    DCS_NO_CAPABILITY,
    DCS_BLOCKED,
    DCS_UPDATE_COMPLETED,
    DCS_MAX,
};

enum DeviceProgressType {
    DPS_IDLE,
    DPS_CHECKING,
    DPS_WRITING,
    DPS_VERIFYING,
    DPS_ERASING,
    DPS_CVX_FLASH,
    DPS_CVX_VALIDATE,
    DPS_MAX,
};

/// These return the enumerator's name. The text is empty for DPS_IDLE and for a mode that is no enumerator.
const char* StatusToString(DeviceStatusType status);
const char* ProgressToString(DeviceProgressType progress);
const char* ModeToString(ApiFwuModeIdType mode);
/// Whether the device needs no update, or no other one.
bool isCompletion(DeviceStatusType status);

/// What the engine needs of its owner. Every call comes from inside a call into the engine. Device 0 is the
/// base; the stream images have the numbers from 16 on.
class FwuEvents {
public:
    virtual ~FwuEvents() = default;

    /// Starts a timer and returns its id, which is never 0. When it expires, the owner passes the id to
    /// `FwuApi::Timeout`. Only the latest timer counts.
    virtual unsigned StartTimer(unsigned milliseconds) = 0;
    virtual void StopTimer(unsigned id) = 0;
    /// Is called only when the status changes.
    virtual void Status(unsigned deviceNr, ApiFwuModeIdType mode, DeviceStatusType status) = 0;
    virtual void Progress(unsigned deviceNr, ApiFwuModeIdType mode, DeviceProgressType kind,
                          unsigned percent) = 0;
    /// Sends a whole mail. The engine calls this in place of `TxReport` while no report size is set.
    virtual void TxMessage(ByteView mail) = 0;
    virtual void TxReport(ByteView report) = 0;
};

/// Updates a DECT base, and the devices registered to it, by answering the base's protocol messages ("mails")
/// with data from image files. It has no lock and no thread: its owner lets one thread in at a time. No mail
/// can make it fail; one that makes no sense gets no answer.
///
/// The owner calls `SetReportInfo`, `SetFile` and `SetMode(true)`, hands over reports, acknowledgements and
/// expiries as they come, and ends with `SetMode(false)`.
class FwuApi {
public:
    /// `events` must outlive it.
    explicit FwuApi(FwuEvents* events) : m_events(*events) {}
    ~FwuApi();

    /// Looks for the images in this folder, and drops all transfers.
    void SetPath(const std::string& directory);
    /// Adds an image file, and stops the search for images in the folder. A name that ends in "s" is a stream
    /// image. An empty path forgets all files that were added.
    void SetFile(const std::string& path);
    void SetMode(bool on);
    /// Sets a pause that is made before each received mail is handled.
    void SetRxSleep(unsigned milliseconds);
    /// Sets whether each fragment of a mail after the first waits for `RxAck`. This is on by default.
    void SetAck(bool on);
    void SetReportInfo(uint8_t reportId, unsigned reportSize);
    static void SetLogPathFile(const std::string& path, int flags) { setLogPathFile(path, flags); }
    static void logWrite(int level, int category, const char* text) {
        logPrintf({level, category}, "%s", text);
    }

    void RxMessage(ByteView mail);
    void RxReport(ByteView report);
    void RxAck() { TxNext(); }
    /// Ignores every id but that of the latest timer.
    void Timeout(unsigned id);

    /// Whether the base announces itself under this number, for its firmware or for its stream image.
    static constexpr bool isBase(unsigned deviceNr) { return deviceNr == 0 || deviceNr == kFirstStream; }
    /// Whether a device has been found outdated or has fetched an image, and has not said since then that its
    /// image is complete.
    bool isAnyOutdated() const;
    /// Whether devices have been updated, and each has said that its image is complete.
    bool isUpdateComplete() const { return !m_updates.empty() && !isAnyOutdated(); }
    /// Whether an outdated device, other than `except`, has asked for its image a moment ago or may do so
    /// now.
    bool isServing(std::optional<unsigned> except = {}) const;
    /// From now on the only statuses are those of the announcements, which compare dates, and no update is
    /// granted.
    void expectResult() { m_isCheckingResult = true; }
    /// Asks a base that has returned from its update to announce itself again.
    void checkResult() { onReset(); }

private:
    enum State { Off, Enabling, Enabled, Updating, Verified, Restarting };
    static constexpr uint8_t kDevices = 32;
    static constexpr uint8_t kFirstStream = 16;
    static constexpr size_t kDefaultChunk = 128;

    struct DeviceDataType {
        uint32_t id = 0;
        std::string auxiliaryName;
        ApiFwuModeIdType mode = AFM_UNSPECIFIED;
        DeviceStatusType mainStatus = DCS_NO_DEVICE;
        DeviceStatusType auxiliaryStatus = DCS_UNKNOWN;

        DeviceStatusType& statusOf(ApiFwuModeIdType which);
    };

    /// The update of a device that was found outdated or was granted an image.
    struct Update {
        bool isComplete = false; ///< as the device says
        Platform::TimePoint lastSign = Platform::now();
    };

    /// An image on its way to one device.
    struct Transfer {
        uint32_t id = 0; ///< "Ctx" in the mails
        uint8_t deviceNr = 0;
        bool isStream = false;
        bool isChecked = false; ///< of a stream: the device has checked the whole of it
        FwuContext image = {};
        FwuAreaInfoType area = {};
        DeviceProgressType kind = DPS_IDLE;
        uint32_t position = 0;
        uint32_t total = 0;
        std::optional<unsigned> lastPercent = {};

        void enter(DeviceProgressType next);
        void restart(DeviceProgressType next, uint32_t at);
    };

    // FwuApi.cpp: states, sending and reporting
    void enable(bool on);
    void enterState(State state, unsigned timeoutMilliseconds);
    void startTimer(unsigned milliseconds);
    void stopTimer();
    bool takesAnnouncement(bool isOfBase);
    void onEnabled();
    void onReset();
    void onStatus(Fields mail);
    void DeliverMail(const Mail& mail);
    void TxNext();
    size_t longestMail() const;
    void reportStatus(uint8_t deviceNr, ApiFwuModeIdType mode, DeviceStatusType status);
    void reportStatusOfBase(uint8_t deviceNr, DeviceStatusType status);
    void reportProgress(Transfer& transfer) { reportProgress(transfer, transfer.position); }
    void reportProgress(Transfer& transfer, uint32_t position);
    void search(std::vector<std::string>& files, const char* pattern);

    // FwuApiImages.cpp: firmware images
    Transfer* findTransfer(uint32_t id);
    Transfer* findImage(uint32_t id);
    bool findFile(Transfer& transfer, const FwuAreaInfoType& target);
    void onDeviceNotify(Fields mail);
    void onUpdate(Fields mail);
    void onGetBlock(Fields mail);
    void onGetCrc(Fields mail);
    void onMultiCrc(Fields mail, Primitive answer);
    void reportChecked(Transfer& transfer, uint32_t requested, uint32_t position, size_t length);
    void onProgress(Fields mail);
    void onMakerMessage(Fields mail);
    bool onMakerProgress(uint32_t id, bool isValidating, uint32_t position, uint32_t total);
    void onComplete(Fields mail);
    void completeUpdate(uint8_t deviceNr);

    // FwuApiImages.cpp: stream images
    Transfer* activeStream();
    DeviceStatusType findStreamFile(Transfer& transfer, Fields info);
    void onStreamInfo(Fields mail);
    void onStreamStatus(Fields mail);
    void onChunkTaken();
    void sendChunk(Transfer& stream);

    FwuEvents& m_events;
    State m_state = Off;
    bool m_isEnabling = false; ///< what the last API_FWU_ENABLE_REQ said
    bool m_isCheckingResult = false;
    unsigned m_timer = 0;
    std::array<DeviceDataType, kDevices> m_devices;
    std::map<uint8_t, Update> m_updates; ///< by device number
    std::list<Transfer> m_transfers;
    uint32_t m_nextTransferId = 1;
    size_t m_chunkLimit = kDefaultChunk;

    bool m_hasExplicitFiles = false;
    std::string m_directory;
    std::vector<std::string> m_firmwareFiles;
    std::vector<std::string> m_streamFiles;

    ReportFraming m_framing;
    bool m_waitsForAck = true;
    unsigned m_rxSleep = 0;
};

} // namespace Dect
