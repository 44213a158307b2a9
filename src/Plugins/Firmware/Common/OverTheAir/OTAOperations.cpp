#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceCallback.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IWQCommandInternal.h"
#include "Api/Devices/IWQSettings.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/Usages.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Firmware/Common/OverTheAir/IOTADFUOperations.h"
#include "Plugins/Firmware/Common/OverTheAir/OTAFamily.h"
#include "Portico/Clock.h"
#include "Protocols/WQEncoder/WQPacket.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cwchar>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace {

template <typename Object>
using Owned = std::unique_ptr<Object, IDisposableDeleter>;

/// Picks the refusals of a file transfer out of a device's input reports.
class NAKWatcher final : public IDeviceCallback {
public:
    void watch(IDevice& device) {
        uint8_t id = 0;
        IDeviceAttributes* attributes = nullptr;
        if (device.getDeviceAttributes(&attributes) == DM_RESULT_SUCCESS && attributes)
            if (const Owned<IDeviceUsage> usage{attributes->GetDeviceUsage(ReportTypeInput)})
                usage->GetReportID(kSecondGenerationPage, SecondGenerationUsage::kWQData, id);
        m_reportId = id;
        device.registerCallback(this);
    }

    void onDataReceived(const ReportDataEventArgs& report) override {
        const size_t length = std::min<size_t>(report.length, std::size(report.data));
        const bool isOnlyFragment = length > kFragmentHeader && report.data[1] == 1 && report.data[2] == 1;
        if (!isOnlyFragment || report.data[0] != m_reportId) return;
        wq_deque bytes(report.data + kFragmentHeader, report.data + length);
        WQPacket packet;
        packet.deserialize(bytes);
        if (packet.getPacketType() != WQ_PACKET_FILE_TRANSFER) return;

        const uint16_t code = packet.getId();
        if (code != kWriteRefused && code != kWriteNoAckRefused) {
            if (code & kRefusalBit) LOG_INFO("NAK is received. Nak code is: %d", code);
            return;
        }
        const WQElementPtr element = packet.getPayloadElement(2);
        const uint32_t* const offset = WQConvert::find<uint32_t>(element);
        if (!offset) return;
        LOG_ERROR("Write error NAK received. NAK code = %d offset = %u", code, *offset);
        const std::lock_guard lock(m_nakLock);
        if (!m_nakOffset) m_nakOffset = *offset;
        m_nakCame.notify_all();
    }

    void waitBriefly() {
        std::unique_lock lock(m_nakLock);
        Platform::waitFor(m_nakCame, lock, std::chrono::seconds(1),
                          [this] { return m_nakOffset.has_value(); });
    }

    std::optional<uint32_t> offset() const {
        const std::lock_guard lock(m_nakLock);
        return m_nakOffset;
    }

    void clear() {
        const std::lock_guard lock(m_nakLock);
        m_nakOffset.reset();
    }

private:
    static constexpr size_t kFragmentHeader = 3; ///< the report id, the fragment's index and their count
    static constexpr uint16_t kRefusalBit = 0x4000;
    static constexpr uint16_t kWriteRefused = 0x4006;
    static constexpr uint16_t kWriteNoAckRefused = 0x4009;

    std::atomic<uint8_t> m_reportId = 0;
    mutable std::mutex m_nakLock;
    std::condition_variable m_nakCame;
    std::optional<uint32_t> m_nakOffset;
};

/// What the operations by cable and over the air share. The two kinds of `Settings` have no common base, but
/// the same operations.
template <typename Settings>
class Operations : public IOTADFUOperations {
public:
    Operations(IDeviceManager* manager, const OTAFamily& family)
        : m_deviceManager(manager), m_family(family) {}

    DMResult getDevicePowerState(const uint8_t& selector, uint16_t& state) override {
        return forward(&Settings::getDevicePowerState, selector, state);
    }
    DMResult setDevicePowerState(const uint8_t& state) override {
        return forward(&Settings::setDevicePowerState, state);
    }
    DMResult getOTADFUReady(bool& ready) override { return forward(&Settings::getOTADFUReady, ready); }
    DMResult removePartition(const uint16_t& content) override {
        return forward(&Settings::removePartition, content);
    }
    DMResult getPartitionInfo(uint16_t& index, uint16_t& content, uint16_t& version,
                              uint16_t& number) override {
        return forward(&Settings::getPartitionInfo, index, content, version, number);
    }
    DMResult setTargetPartition(const uint16_t& number) override {
        return forward(&Settings::setTargetPartition, number);
    }
    DMResult getStackVersion(uint8_t& type, uint16_t& major, uint16_t& minor) override {
        return forward(&Settings::getStackVersion, type, major, minor);
    }
    DMResult ResetFileSystem() override { return forward(&Settings::ResetFileSystem); }
    DMResult mountPartition(const uint16_t& number, const uint16_t& language,
                            const uint16_t& version) override {
        return forward(&Settings::mountPartition, number, language, version);
    }
    DMResult setLanguage(uint16_t language) override { return forward(&Settings::setLanguage, language); }
    DMResult getLanguage(uint16_t& language) override { return forward(&Settings::getLanguage, language); }
    DMResult OpenFileForWrite(char* name, uint32_t first, uint32_t second, uint32_t& handle) override {
        return forward(&Settings::OpenFileForWrite, name, first, second, handle);
    }
    DMResult OpenUloFileForWrite(char* name, uint32_t first, uint32_t second, uint32_t& handle) override {
        return forward(&Settings::OpenUloFileForWrite, name, first, second, handle);
    }
    DMResult OpenUloFileForRead(char* name, uint32_t first, uint32_t second, uint32_t& handle) override {
        return forward(&Settings::OpenUloFileForRead, name, first, second, handle);
    }
    DMResult WriteNextBlock(uint32_t handle, uint32_t offset, uint8_t* data, uint32_t length) override {
        return takesBlocks() ? withNAK(forward(&Settings::WriteNextBlock, handle, offset, data, length))
                             : DM_RESULT_FAIL;
    }
    DMResult WriteNextUloBlock(uint32_t handle, uint32_t offset, uint8_t* data, uint32_t length) override {
        return takesBlocks() ? withNAK(forward(&Settings::WriteNextUloBlock, handle, offset, data, length))
                             : DM_RESULT_FAIL;
    }
    DMResult WriteNextBlockNoAck(uint32_t handle, uint32_t offset, uint8_t* data, uint32_t length) override {
        return takesBlocks() ? forward(&Settings::WriteNextBlockNoAck, handle, offset, data, length)
                             : DM_RESULT_FAIL;
    }
    DMResult ChecksumFile(uint32_t handle, uint32_t& checksum) override {
        return forward(&Settings::ChecksumFile, handle, checksum);
    }
    DMResult CloseFile(uint32_t handle) override { return forward(&Settings::CloseFile, handle); }
    DMResult CloseUloFile(uint32_t handle) override { return forward(&Settings::CloseUloFile, handle); }
    DMResult CloseFileWithCRC(uint32_t handle, uint32_t crc) override {
        return forward(&Settings::CloseFileWithCRC, handle, crc);
    }
    DMResult SetSetIdWriteMode(bool enable) override { return forward(&Settings::setSetIDWriteMode, enable); }
    DMResult SetSetId(uint16_t first, uint16_t second, uint16_t third, uint16_t fourth) override {
        return forward(&Settings::setSetID, first, second, third, fourth);
    }

    DMResult GetNAKOffset(uint32_t& offset) override {
        const std::optional<uint32_t> recorded = m_naks.offset();
        if (recorded) offset = *recorded;
        return recorded ? DM_RESULT_SUCCESS : DM_RESULT_NOT_FOUND;
    }
    void ClearNAK() override { m_naks.clear(); }
    void waitForNAK() override { m_naks.waitBriefly(); }

protected:
    virtual bool takesBlocks() const { return true; }

    bool openDevice(const wchar_t* path) {
        Release();
        IDevice* found = nullptr;
        if (!m_deviceManager || m_deviceManager->getDevice(path, &found) != DM_RESULT_SUCCESS || !found)
            return false;
        m_device.reset(found);
        m_naks.watch(*m_device);
        if (!m_device->isAttached()) m_device->attach();
        return true;
    }

    void closeDevice() {
        if (!m_device) return;
        if (m_device->isAttached()) m_device->detach();
        m_device->unregisterCallback(&m_naks);
        m_device.reset();
    }

    /// Returns null unless the attached device is of the second generation.
    IWQSettings* attachedSettings() const {
        IHostCommand* command = nullptr;
        if (m_device) m_device->getHostCommand(&command);
        auto* const wqCommand = interfaceOf<IWQCommandInternal>(command);
        return wqCommand ? wqCommand->getWQSettings() : nullptr;
    }

    /// `source` is a host command or a connected device.
    template <typename Source>
    DMResult readVersion(int& version, Source* source, VersionType kind) const {
        FUNCLOG;
        if (!source || (m_family.versionNeedsUsage && !m_device->isSupported(VendorUsage::kBaseVersion)))
            return DM_RESULT_FAIL;
        wchar_t text[256] = {};
        if (const DMResult result = source->getVersion(kind, text, std::size(text))) return result;
        return readDecimal(text, version) ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
    }

    IDeviceManager* const m_deviceManager;
    const OTAFamily& m_family;
    OwnedDevice m_device;
    Settings* m_settings = nullptr; ///< null unless prepared

private:
    template <typename Operation, typename... Arguments>
    DMResult forward(Operation operation, Arguments&... arguments) {
        return m_settings ? (m_settings->*operation)(arguments...) : DM_RESULT_FAIL;
    }

    /// Waits briefly for the NAK after a failed write. A NAK ends the write first, and reaches the listeners
    /// of raw reports only a moment later.
    DMResult withNAK(DMResult written) {
        if (written != DM_RESULT_SUCCESS && m_settings) m_naks.waitBriefly();
        return written;
    }

    NAKWatcher m_naks;
};

class USBFTOperations final : public Operations<IWQSettings> {
public:
    using Operations::Operations;
    ~USBFTOperations() override { Release(); }

    DMResult Prepare(const wchar_t* devicePath, unsigned int) override {
        FUNCLOG;
        if (openDevice(devicePath)) m_settings = attachedSettings();
        return whenPrepared();
    }

    DMResult Release() override {
        FUNCLOG;
        m_settings = nullptr;
        closeDevice();
        return DM_RESULT_SUCCESS;
    }

    DMResult GetSerialNumber(std::wstring& serial) override {
        FUNCLOG;
        wchar_t text[512] = {};
        if (!m_device || m_device->getSerialNumber(text, std::size(text)) != DM_RESULT_SUCCESS)
            return DM_RESULT_FAIL;
        serial = text;
        return DM_RESULT_SUCCESS;
    }

    DMResult getVersion(int& version) override {
        IHostCommand* const command = m_device ? DeviceDecorator(m_device.get()).getHostCommand() : nullptr;
        return readVersion(version, command, VERSION_TYPE_BASE);
    }
    DMResult SetSingleRemoteLock(const bool&) override { return whenPrepared(); }
    DMResult GetConnectedDevicePid(int&) override { return whenPrepared(); }
    bool waitForDeparture(unsigned int) override { return false; }

private:
    DMResult whenPrepared() const { return m_settings ? DM_RESULT_SUCCESS : DM_RESULT_FAIL; }
};

class BTFTOperations final : public Operations<IConnectedDeviceSettings>, private IConnectedDeviceCallback {
public:
    BTFTOperations(IDeviceManager* manager, const OTAFamily& family, OTAHeadset& headset)
        : Operations(manager, family), m_headset(headset) {}
    ~BTFTOperations() override { Release(); }

    DMResult Prepare(const wchar_t* devicePath, unsigned int timeout) override {
        FUNCLOG;
        if (!openDevice(devicePath)) return DM_RESULT_FAIL;
        m_extension = interfaceOf<IDeviceExt>(m_deviceManager->getDeviceExtension(m_device.get(), true));
        if (m_extension) {
            m_extension->registerCallback(this);
            m_extension->getAllConnectedDevices();
        }
        const auto deadline = Platform::deadlineAfter(std::chrono::milliseconds(timeout));
        while (!takeHeadset()) {
            if (Platform::now() >= deadline) {
                LOG_ERROR("No connected device found");
                return DM_RESULT_FAIL;
            }
            std::unique_lock lock(m_connectLock);
            Platform::waitFor(m_connectSignal, lock, kNextLook, [this] { return m_hasNews; });
            m_hasNews = false;
        }
        return m_child->getDeviceSettings(&m_settings) == DM_RESULT_SUCCESS ? DM_RESULT_SUCCESS
                                                                            : DM_RESULT_FAIL;
    }

    DMResult Release() override {
        FUNCLOG;
        if (m_settings) std::exchange(m_settings, nullptr)->Release();
        if (m_extension) m_extension->unregisterCallback(this);
        {
            const std::scoped_lock lock(m_announcing, m_connectLock);
            m_extension = nullptr;
            m_present.clear();
            m_child = nullptr;
            m_address.reset();
            m_isConnected = false;
        }
        closeDevice();
        return DM_RESULT_SUCCESS;
    }

    DMResult GetSerialNumber(std::wstring& serial) override {
        FUNCLOG;
        const std::wstring told = m_child ? serialNumberOf(*m_child) : L"";
        if (told.empty()) return DM_RESULT_FAIL;
        serial = told;
        return DM_RESULT_SUCCESS;
    }

    DMResult getVersion(int& version) override { return readVersion(version, m_child, VERSION_TYPE_REMOTE); }

    DMResult SetSingleRemoteLock(const bool& lock) override {
        FUNCLOG;
        IWQSettings* const base = attachedSettings();
        return base ? base->setSingleRemoteLock(lock) : DM_RESULT_FAIL;
    }

    DMResult GetConnectedDevicePid(int& pid) override {
        FUNCLOG;
        if (m_child) pid = m_child->getProductID();
        return m_child ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
    }

    bool waitForDeparture(unsigned int timeout) override {
        FUNCLOG;
        std::unique_lock lock(m_connectLock);
        return Platform::waitFor(m_connectSignal, lock, std::chrono::milliseconds(timeout),
                                 [this] { return !m_isConnected; });
    }

private:
    struct Present {
        IConnectedDevice* child;
        std::shared_ptr<IConnectedDeviceAddress> address;
    };

    /// A headset that has just returned may not tell its product id and its serial number at once.
    static constexpr auto kNextLook = std::chrono::seconds(1);

    bool takesBlocks() const override {
        const std::lock_guard lock(m_connectLock);
        return m_isConnected;
    }

    /// Returns whether the handler's headset is there. The headsets are asked without a lock.
    bool takeHeadset() {
        std::unique_lock lock(m_connectLock);
        const std::vector<Present> present = m_present;
        lock.unlock();
        const auto found =
            std::ranges::find_if(present, [this](const Present& each) { return isOurs(each); });
        if (found == present.end()) return false;
        lock.lock();
        m_isConnected = std::ranges::count(m_present, found->address, &Present::address) != 0;
        m_child = m_isConnected ? found->child : nullptr;
        m_address = found->address;
        return m_isConnected;
    }

    /// The product counts only for the first choice, because an update may change it.
    bool isOurs(const Present& headset) {
        const std::wstring serial = serialNumberOf(*headset.child);
        const bool isSame = !m_headset.serialNumber.empty() ? serial == m_headset.serialNumber
                            : m_headset.address
                                ? m_headset.address->isEqual(headset.address.get())
                                : mayBeFor(m_headset.productId, headset.child->getProductID());
        if (!isSame) return false;
        m_headset.serialNumber = serial;
        m_headset.address = headset.address;
        return true;
    }

    void onConnected(IConnectedDeviceAddress* const& address) override {
        FUNCLOG;
        const std::lock_guard announcing(m_announcing);
        IConnectedDevice* child = nullptr;
        if (!m_extension || !address || address->getOriginDevice() != m_device.get()) return;
        if (m_extension->getConnectedDevice(address, &child) != DM_RESULT_SUCCESS || !child) return;
        const int productId = child->getProductID();
        if (productId != 0 && !isIn(m_family.headsets, productId)) {
            LOG_ERROR(m_family.foreignChildText);
            return;
        }
        const std::lock_guard lock(m_connectLock);
        forget(address);
        m_present.push_back({child, {address->clone(), IDisposableDeleter()}});
        m_hasNews = true;
        m_connectSignal.notify_all();
    }

    /// Returns whether a component for the product `wanted` may be written into a headset that shows this id.
    /// A component may also name the base.
    bool mayBeFor(int wanted, int productId) const {
        if (!isIn(m_family.headsets, productId)) return false;
        return productId == wanted || !isIn(m_family.headsets, wanted);
    }

    /// Forgets the headset at this address, or all when it is null.
    void forget(IConnectedDeviceAddress* address) {
        std::erase_if(m_present,
                      [=](const Present& each) { return !address || each.address->isEqual(address); });
    }

    void onDisconnected(IConnectedDeviceAddress* const& address) override {
        FUNCLOG;
        const std::lock_guard lock(m_connectLock);
        forget(address);
        if (!address || (m_address && m_address->isEqual(address))) m_isConnected = false;
        m_connectSignal.notify_all();
    }

    void onHeadsetStateChanged(const HeadsetStateEventArgs&) override {}
    void onBaseEventReceived(const BaseEventArgs&) override {}
    void onBatteryLevelChanged(const BatteryLevelEventArgs&) override {}
    void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs&) override {}

    OTAHeadset& m_headset;
    IDeviceExt* m_extension = nullptr;
    /// Held throughout `onConnected` and taken by `Release`. A silent child can keep `onConnected` busy for
    /// longer than unregistering waits for it.
    std::mutex m_announcing;

    mutable std::mutex m_connectLock; ///< guards what follows
    std::condition_variable m_connectSignal;
    std::vector<Present> m_present; ///< without those that are known to be of another family
    bool m_hasNews = false;
    /// Only the caller's thread writes it, so that thread may read it without the lock.
    IConnectedDevice* m_child = nullptr;
    std::shared_ptr<IConnectedDeviceAddress> m_address;
    bool m_isConnected = false;
};

} // namespace

std::unique_ptr<IOTADFUOperations> makeUSBOperations(IDeviceManager* manager, const OTAFamily& family) {
    return std::make_unique<USBFTOperations>(manager, family);
}

std::unique_ptr<IOTADFUOperations> makeBTOperations(IDeviceManager* manager, const OTAFamily& family,
                                                    OTAHeadset& headset) {
    return std::make_unique<BTFTOperations>(manager, family, headset);
}

std::wstring serialNumberOf(IConnectedDevice& headset) {
    unsigned char bytes[16] = {};
    const bool isTold = headset.getSerialNumber(bytes, sizeof bytes) == DM_RESULT_SUCCESS;
    return isTold ? bcdtowstr(bytes, 2 * sizeof bytes) : L"";
}

bool readDecimal(const wchar_t* text, int& number) {
    wchar_t* end = nullptr;
    const long long value = std::wcstoll(text, &end, 10);
    if (end == text || !std::in_range<int>(value)) return false;
    number = static_cast<int>(value);
    return true;
}
