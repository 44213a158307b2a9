#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

/// The records and codes of firmware updates. Update plug-ins are built apart from the framework, so the
/// values and the order of the fields are fixed.

using PID_T = uint16_t; ///< USB product id

struct HID_VIDPID {
    uint16_t vid = 0;
    uint16_t pid = 0;

    bool operator==(const HID_VIDPID&) const = default;
};

/// What one component of an update is for.
enum DFUFileType : int32_t {
    DFU_FILE_USB = 0, ///< the main firmware
    DFU_FILE_BLUETOOTH = 1,
    DFU_FILE_BASE = 2,
    DFU_FILE_HEADSET = 3,
    DFU_FILE_BC5 = 4,
    DFU_FILE_TUNING = 5,
    DFU_FILE_LANGUAGE = 6,
    DFU_FILE_HEADSET_LANGUAGE = 7,
    DFU_FILE_HEADSET_OTA = 8,  ///< headset firmware by file transfer
    DFU_FILE_LANGUAGE_OTA = 9, ///< a language by file transfer
    DFU_FILE_PIC = 10,
};

/// The stage of an update that a report belongs to.
enum DFUPhase : int32_t {
    /// The phase of reports that only carry a status. Progress in this phase does not reach the run's
    /// observers.
    DFU_PHASE_NONE = 0,
    DFU_PHASE_WRITING = 2,
    DFU_PHASE_VERIFYING = 4,
    DFU_PHASE_REPLUG = 5, ///< a component is written, and the user must re-plug the device
    DFU_PHASE_FATAL = 6,  ///< a failure in this phase ends the run without a further attempt
    DFU_PHASE_ABSENT = 7, ///< so does one in this phase: the device that the component is for is away
};

/// What a handler reports. `isCompleted` and `isFailure` tell which values end its component.
enum FWUpdateStatus : int32_t {
    FWU_STATUS_UNKNOWN = 0,
    FWU_STATUS_STARTED = 1,
    FWU_STATUS_IN_PROGRESS = 2,
    FWU_STATUS_COMPLETED = 3,
    FWU_STATUS_ERROR = 4,
    FWU_STATUS_USB_COMPLETED = 5,
    FWU_STATUS_BASE_STARTED = 6,
    FWU_STATUS_BASE_COMPLETED = 7,
    FWU_STATUS_HEADSET_STARTED = 8,
    FWU_STATUS_HEADSET_COMPLETED = 9,
    FWU_STATUS_RETRY = 10,
    FWU_STATUS_COMMUNICATION_LOST = 11,
};

bool isStarted(FWUpdateStatus status);
bool isCompleted(FWUpdateStatus status);
bool isFailure(FWUpdateStatus status);
/// Returns the name for the log, or `otherwise` for a value that has none.
const char* GetFWUStatusStr(FWUpdateStatus status, const char* otherwise = "unknown");

/// Why an update did or did not start.
enum DFUStartStatus : int32_t {
    DFU_START_IN_PROGRESS = 0,
    DFU_START_MORE_THAN_ONE_DEVICE = 1,
    DFU_START_NO_SUCH_DEVICE = 2,
    DFU_START_PERIPHERAL_DEVICE = 3,
    DFU_START_NOT_SUPPORTED = 4,
    DFU_START_LOW_BATTERY = 5,
    DFU_START_HEADSET_NOT_FOUND = 6,
    DFU_START_INTERNAL_ERROR = 7,
    /// It is also the status of every `RequestResult` that needs no reason.
    DFU_START_FAILED = 8,
    DFU_START_OK = 9,
    DFU_START_NO_DEVICES = 10,
    DFU_START_UP_TO_DATE = 11,
};

const char* DFUStartStatusToStr(DFUStartStatus status);

/// Fills a text field of a record: cuts the text to fit, and terminates it.
template <typename Char, size_t Size>
void setTextField(Char (&field)[Size], std::type_identity_t<std::basic_string_view<Char>> text) {
    field[text.copy(field, Size - 1)] = Char();
}

/// One report of a handler.
struct FWUEventArgs {
    static constexpr size_t kTextSize = 256;

    FWUpdateStatus status = FWU_STATUS_UNKNOWN;
    DFUPhase phase = DFU_PHASE_NONE;
    uint32_t percentage = 0; ///< of the running component
    int32_t pid = 0;
    int32_t vid = 0;      ///< some handlers put a report number of their own here
    int32_t reserved = 0; ///< 2 in the error reports of some handlers; nobody reads it
    /// Three terminated texts, `kTextSize` apart: the message, the product name and the firmware file's name.
    wchar_t message[3 * kTextSize] = {};

    /// Fills the three texts of `message`. Texts that are too long are cut.
    void setTexts(std::wstring_view text, std::wstring_view productName = {},
                  std::wstring_view fileName = {});
    const wchar_t* productName() const { return message + kTextSize; }
    const wchar_t* fileName() const { return message + 2 * kTextSize; }
};

/// Makes a report with FWU_STATUS_IN_PROGRESS. `percentage` is 100 at most.
FWUEventArgs makeFWUEventArgs(int32_t percentage, const wchar_t* message, DFUPhase phase);

/// One component of an update, as the archive's rules file describes it. A plan is a vector of them.
struct DFUFileDescriptor {
    DFUFileType type = DFU_FILE_USB;
    std::string file; ///< path of the unpacked file; empty for a component without one
    uint16_t pid = 0;
    int32_t headsetId = 0; ///< 0 when it is for every headset
    bool shouldReplug = false;
    std::string language;
    std::string version;
    int32_t languageId = 0;
    int32_t full = 1; ///< 0 for a partial image
    uint32_t csrVersion = 0;
    uint32_t csrReverseCrc32 = 0;
    std::string kind; ///< the "type" as the rules file spells it
};

/// What a handler is told about its component when it is made.
struct AdditionalFWParams {
    wchar_t version[20] = {};
    int32_t languageId = 0;
    uint16_t pid = 0;
    int32_t csrReverseCrc32 = 0;
    int32_t csrVersion = 0;
    int32_t fileType = 0; ///< a `DFUFileType`
    wchar_t kind[31] = {};
};
