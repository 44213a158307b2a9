#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/DeviceEnums.h"
#include "DeviceManager/SecondGeneration/Session/WQConnectedDeviceData.h"
#include "Portico/Clock.h"
#include "Protocols/WQEncoder/WQPacket.h"

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

class IDevice;
class WQChannel;
class WQController;

/// The WQ conversation of one device object with its device and with the devices behind it: it opens the
/// session, knows the supported ids, and turns packets into calls that wait for their answer.
///
/// **What is shared.** Every device object has a session of its own, fed by its own decoder. Whether the
/// session is open or disabled, whose turn it is, who is silent, and the attached device's ids are shared by
/// the device's path.
///
/// **Threads.** All operations may be called from any thread. The owner keeps the session and its device
/// alive until they have returned. Exchanges with one attached device, and with those behind it, run one at a
/// time, so one may wait a minute for another: never start one under a lock that calls or a report thread
/// need. The receive path does not wait for them.
///
/// **An exchange** attaches a device object that is not attached, for its own duration, and opens the session
/// if that is closed. Only a packet that its target sends after the request can answer it. A target that
/// stays silent makes later exchanges with it fail at once; see `WQSilence`. It returns
/// - DM_RESULT_FAIL when the device refuses or stays silent, the packet is too long or cannot be written, WQ
///   is disabled, the device manager has ended, or the calling thread is inside a `ReportScope`;
/// - DM_RESULT_NOT_SUPPORTED, with nothing sent, for a setting or command that the target does not list;
/// - the result of `InitDevice` when the session cannot be opened.
class WQSession {
public:
    /// The target of an operation: a device behind the attached one, or the attached one when it is empty.
    using Target = std::shared_ptr<WQConnectedDeviceData>;
    /// The bytes of an adjusted address.
    using Route = std::vector<uint8_t>;
    using ChildHandler = std::function<void(const Route& child, const std::optional<WQCapabilities>& ids)>;

    static constexpr uint8_t MIN_PROTOCOL_VERSION = 1;
    static constexpr uint8_t MAX_PROTOCOL_VERSION = 2;
    /// The time-outs in milliseconds: for each step of the opening, for a setting or command, and for a file
    /// step.
    static constexpr uint32_t RESPONSE_TIMEOUT = 500;
    static constexpr uint32_t WQ_RESPONSE_TIMEOUT = 5000;
    static constexpr uint32_t WQ_FILE_TRANSFER_RESPONSE_TIMEOUT = 60000;

    /// Marks the calling thread as delivering an input report. A decoder's `setInputReport` begins with
    /// `const WQSession::ReportScope scope;`. While it lives, an exchange on that thread, with whatever
    /// device, logs an error and fails at once, since it might wait for a report that only this thread can
    /// bring.
    class ReportScope {
    public:
        ReportScope();
        ~ReportScope();
        ReportScope(const ReportScope&) = delete;
        ReportScope& operator=(const ReportScope&) = delete;

        static bool isActive();
    };

    /// Lets a device object that nobody has attached hear the answers while it lives.
    class Listening {
    public:
        explicit Listening(IDevice& device);
        ~Listening();
        Listening(const Listening&) = delete;
        Listening& operator=(const Listening&) = delete;

    private:
        IDevice& m_device;
        const bool m_attached;
    };

    /// The device is borrowed and must not be null. Nothing is sent, here or at the session's end.
    explicit WQSession(IDevice* device);
    virtual ~WQSession();
    WQSession(const WQSession&) = delete;
    WQSession& operator=(const WQSession&) = delete;

    IDevice* device() const { return m_device; }
    /// The attached device's address, 00 00 00 00.
    static std::shared_ptr<WQAddress> rootAddress();
    /// The address for a request to this target.
    static std::shared_ptr<WQAddress> addressOf(const Target& data);
    static bool IsPacketFromRootAddress(const WQPacket& packet);

    // --- Opening and closing ------------------------------------------------------------------------------

    /// Whether any report of the device has the WQ usage.
    bool isWQSupported() const;
    /// Opens the attached device's session unless it is open. Returns DM_RESULT_NOT_SUPPORTED without the WQ
    /// usage, DM_RESULT_FAIL while disabled, and otherwise what the negotiation returns.
    DMResult InitDevice() const;
    /// Counts the session as closed and sends nothing. Returns DM_RESULT_FAIL when it is closed or disabled.
    DMResult ExitDevice();
    /// While disabled, every exchange with this device fails, through whatever device object.
    void WQEnable(bool on);

    /// Agrees on a version with the attached device and waits for its metadata.
    /// - DM_RESULT_DATA_NOT_AVAILABLE: a rejection, or the device is silent for RESPONSE_TIMEOUT.
    /// - DM_RESULT_NOT_SUPPORTED: no common version; `version` is -1.
    /// - DM_RESULT_FAIL: no metadata within RESPONSE_TIMEOUT; it still counts when it comes later.
    DMResult WQHostVersionNegotiation(int& version) const;
    /// Returns the highest common version, or -1.
    static int protocolVersionToUse(uint8_t hostMin, uint8_t hostMax, uint8_t deviceMin, uint8_t deviceMax);
    /// Tells the target that its session is over. It waits for nothing and returns the result of sending.
    DMResult WQCloseSession(const Target& data) const;

    /// Offers a session to a device behind the attached one. It takes no turn and waits for no answer, which
    /// goes to the child handler.
    DMResult invite(const Route& child) const;
    /// Names who gets the metadata of the devices behind the attached one, or no ids when one of them rejects
    /// the session. It runs on the report thread under no lock. Set it before the device is attached.
    void setChildHandler(ChildHandler handler) { m_childHandler = std::move(handler); }

    // --- Supported ids ------------------------------------------------------------------------------------

    /// These say what the attached device's last metadata listed. As long as no device at all has sent
    /// metadata, `isSettingSupported` waits for it, once, for up to 9 seconds. It does not wait for a device
    /// without the WQ usage, or inside a `ReportScope`.
    bool isSettingSupported(uint16_t id) const;
    bool isCommandSupported(uint16_t id) const;
    bool isEventSupported(uint16_t id) const;
    /// These say what a target's metadata lists. When the attached device has never sent its metadata, they
    /// open its session first.
    bool isSettingInMetadata(const Target& data, uint16_t id) const;
    bool isCommandInMetadata(const Target& data, uint16_t id) const;
    /// Whether the host knows the id.
    static bool SettingExists(uint16_t id);
    static bool CommandExists(uint16_t id);
    static bool EventExists(uint16_t id);

    // --- Exchanges. The request must be addressed to `addressOf(data)`. -----------------------------------

    /// Whether the target has left the last questions unanswered and sent nothing since, or the attached
    /// device takes no reports.
    bool isSilent(const Target& data) const;

    /// Performs a command.
    DMResult RequestX(WQPacket request, const Target& data) const;
    /// Reads a setting. On success the answer replaces the request.
    DMResult ResponseX(WQPacket& request, const Target& data) const;
    /// Performs a command of the attached device whose element 1 is a byte array that begins with a two-byte
    /// tag; without one it fails. The answer that has this tag, or FF 00, replaces the request.
    DMResult TuningRequest(WQPacket& request, uint32_t timeoutMs) const;
    /// Runs one file step. The answer replaces the request, also when it tells a failure.
    DMResult FileTransferResponseX(WQPacket& request, const Target& data) const;
    /// Sends the request and awaits no answer. Once the session is open, it waits for no other exchange.
    DMResult FileTransferNoResponseX(WQPacket& request, const Target& data) const;

    DMResult Request(WQPacket request) const { return RequestX(std::move(request), {}); }
    DMResult Response(WQPacket& request) const { return ResponseX(request, {}); }
    DMResult FileTransferResponse(WQPacket& request) const { return FileTransferResponseX(request, {}); }
    DMResult FileTransferNoResponse(WQPacket& request) const { return FileTransferNoResponseX(request, {}); }

    // --- Bytes --------------------------------------------------------------------------------------------

    /// CUSTOM_DATA_WQ_RECEIVED is the receive path: the decoder hands over the joined fragments of one
    /// packet, padding included. It succeeds also when the packet is dropped. CUSTOM_DATA_WQ_SEND writes one
    /// packet as output reports and returns the first failure. Other kinds do nothing. Returns
    /// DM_RESULT_ILLEGAL_ARGUMENT for a negative length, and for null bytes with a length above 0.
    DMResult setWQData(CustomData kind, const uint8_t* bytes, int32_t length) const;
    DMResult setData(CustomData kind, const wq_deque& bytes) const;
    /// Makes a waiting exchange look for its answer again.
    void responseIsReceived() const;
    /// Whether an exchange of this session waits for its answer.
    bool DeviceWaitingforWQResponse() const;

    // --- Ports --------------------------------------------------------------------------------------------

    /// Reads the target's ports and, in the same order, their technologies. Returns DM_RESULT_NOT_SUPPORTED
    /// when the target does not list that setting, and DM_RESULT_FAIL for every other failure.
    DMResult getConnectionTechnologies(std::vector<uint8_t>& ports, std::vector<uint8_t>& technologies,
                                       const Target& data) const;
    /// Reads the attached device's ports and their technologies, and keeps them for `getPortTechnology`.
    DMResult populateConnectionTechnologies();
    /// Looks the port up without an exchange. Stores WQ_PORT_TECHNOLOGY_UNKNOWN and returns DM_RESULT_FAIL
    /// for an unknown port.
    DMResult getPortTechnology(uint8_t port, eWQPortTechnology& technology) const;
    /// Reads the attached device's ports that have a device behind them. On entry, the size of `list` is the
    /// most ports that it may return. Returns DM_RESULT_FAIL for every failure, also when there are more
    /// ports.
    DMResult getConnectedDevices(std::vector<uint8_t>& list) const;

    // --- Files. Each step is one exchange; outputs change only on success. --------------------------------
    // A null name, or null bytes with a length, is DM_RESULT_ILLEGAL_ARGUMENT. The device gives `a` and `b`
    // their meaning. `offset` is the block's position in the file.

    DMResult OpenFileForReadX(const char* name, uint32_t a, uint32_t b, uint32_t& handle,
                              const Target& data) const;
    DMResult OpenFileForWriteX(const char* name, uint32_t a, uint32_t b, uint32_t& handle,
                               const Target& data) const;
    DMResult CloseFileX(uint32_t handle, const Target& data) const;
    DMResult CloseFileWithCRCX(uint32_t handle, uint32_t crc, const Target& data) const;
    /// Performs the read step, but does not return the block's bytes.
    DMResult ReadNextBlockX(uint32_t handle, const Target& data) const;
    DMResult WriteNextBlockX(uint32_t handle, uint32_t offset, const uint8_t* bytes, uint32_t length,
                             const Target& data) const;
    /// Returns as soon as the block is sent, without waiting for an answer.
    DMResult WriteNextBlockNoAckX(uint32_t handle, uint32_t offset, const uint8_t* bytes, uint32_t length,
                                  const Target& data) const;
    DMResult ChecksumFileX(uint32_t handle, uint32_t& checksum, const Target& data) const;
    DMResult ResetFileSystemX(const Target& data) const;

    /// The Ulo form of the file steps, which ignores `name`.
    DMResult OpenUloFileForReadX(const char* name, uint32_t a, uint32_t b, uint32_t& handle,
                                 const Target& data) const;
    DMResult OpenUloFileForWriteX(const char* name, uint32_t a, uint32_t b, uint32_t& handle,
                                  const Target& data) const;
    DMResult CloseUloFileX(uint32_t handle, const Target& data) const;
    DMResult WriteNextUloBlockX(uint32_t handle, uint32_t offset, const uint8_t* bytes, uint32_t length,
                                const Target& data) const;

    DMResult DeleteFileX(const char*, const Target&) const { return DM_RESULT_NOT_SUPPORTED; }
    DMResult MoveRenameFileX(const char*, const char*, const Target&) const {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult GetMaxBlockSizeX(uint32_t&, const Target&) const { return DM_RESULT_NOT_SUPPORTED; }

private:
    struct ExchangeRules;
    /// One for each attached device.
    struct Turn {
        std::recursive_mutex mutex; ///< held for a whole exchange
    };

    static Route routeOf(const std::shared_ptr<WQAddress>& address);
    /// Waits for the running exchange, and keeps others out.
    [[nodiscard]] std::unique_lock<std::recursive_mutex> takeTurn() const;
    bool isOpen() const;
    bool mayTalk(const char* disabledText) const;
    void openIfUnknown() const;
    DMResult exchange(WQPacket& request, const Target& data, const ExchangeRules& rules) const;
    /// Returns how long the target may take to answer, at most `full`, and 0 when it is not to be asked now.
    Platform::Duration patience(const std::shared_ptr<WQAddress>& target, Platform::Duration full) const;
    void noteUnanswered(const std::shared_ptr<WQAddress>& target) const;
    void receive(wq_deque bytes) const;
    void populateMetadata(const WQPacket& metadata) const;

    IDevice* const m_device;
    const std::wstring m_devicePath;
    const std::weak_ptr<WQController> m_controller;
    const std::unique_ptr<WQChannel> m_channel;
    const std::shared_ptr<Turn> m_turn;

    ChildHandler m_childHandler;

    mutable std::mutex m_mutex; ///< guards the map
    std::map<int, eWQPortTechnology> m_portTechnologies;
};
