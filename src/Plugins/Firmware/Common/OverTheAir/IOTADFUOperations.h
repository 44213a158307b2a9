#pragma once

#include "Api/Devices/DMResult.h"

#include <cstdint>
#include <memory>
#include <string>

class IConnectedDevice;
class IConnectedDeviceAddress;
class IDeviceManager;
struct OTAFamily;

/// The headset behind a base or an adapter that a handler updates. The handler's first connection finds it,
/// by its product unless the serial number is known before. All later ones take no other, because a second
/// headset of the family may be there.
struct OTAHeadset {
    int productId = 0; ///< as the component names it
    // These are of the headset that was found. Without a serial number its address decides.
    std::wstring serialNumber;
    std::shared_ptr<IConnectedDeviceAddress> address;
};

/// Every access of an over-the-air update to its headset, whichever way that is reached. One thread calls
/// all operations, and never from a callback of a device. Before a successful `Prepare` those that ask the
/// headset return DM_RESULT_FAIL. Nothing is retried here.
class IOTADFUOperations {
public:
    /// Releases what an earlier call opened, and opens the attached device at this path. Over the air it then
    /// waits up to `timeout` milliseconds for the handler's headset behind that device. It stays with that
    /// headset until `Release`, and sends no more blocks once the headset has left.
    virtual DMResult Prepare(const wchar_t* devicePath, unsigned int timeout) = 0;
    /// Always succeeds. The destructor calls it.
    virtual DMResult Release() = 0;

    // These pass a request on to the headset's settings, and return their result.
    virtual DMResult getDevicePowerState(const uint8_t& selector, uint16_t& state) = 0;
    virtual DMResult setDevicePowerState(const uint8_t& state) = 0;
    virtual DMResult getOTADFUReady(bool& ready) = 0;
    virtual DMResult removePartition(const uint16_t& content) = 0;
    virtual DMResult getPartitionInfo(uint16_t& index, uint16_t& content, uint16_t& version,
                                      uint16_t& number) = 0;
    virtual DMResult setTargetPartition(const uint16_t& number) = 0;
    virtual DMResult getStackVersion(uint8_t& type, uint16_t& major, uint16_t& minor) = 0;
    virtual DMResult ResetFileSystem() = 0;
    virtual DMResult mountPartition(const uint16_t& number, const uint16_t& language,
                                    const uint16_t& version) = 0;
    virtual DMResult setLanguage(uint16_t language) = 0;
    virtual DMResult getLanguage(uint16_t& language) = 0;
    virtual DMResult OpenFileForWrite(char* name, uint32_t first, uint32_t second, uint32_t& handle) = 0;
    virtual DMResult OpenUloFileForWrite(char* name, uint32_t first, uint32_t second, uint32_t& handle) = 0;
    virtual DMResult OpenUloFileForRead(char* name, uint32_t first, uint32_t second, uint32_t& handle) = 0;
    virtual DMResult WriteNextBlock(uint32_t handle, uint32_t offset, uint8_t* data, uint32_t length) = 0;
    virtual DMResult WriteNextUloBlock(uint32_t handle, uint32_t offset, uint8_t* data, uint32_t length) = 0;
    virtual DMResult WriteNextBlockNoAck(uint32_t handle, uint32_t offset, uint8_t* data,
                                         uint32_t length) = 0;
    virtual DMResult ChecksumFile(uint32_t handle, uint32_t& checksum) = 0;
    virtual DMResult CloseFile(uint32_t handle) = 0;
    virtual DMResult CloseUloFile(uint32_t handle) = 0;
    virtual DMResult CloseFileWithCRC(uint32_t handle, uint32_t crc) = 0;
    virtual DMResult SetSetIdWriteMode(bool enable) = 0;
    virtual DMResult SetSetId(uint16_t first, uint16_t second, uint16_t third, uint16_t fourth) = 0;

    /// Gives the offset of the first write error that the device has reported since `ClearNAK`. Returns
    /// DM_RESULT_NOT_FOUND when there was none.
    virtual DMResult GetNAKOffset(uint32_t& offset) = 0;
    virtual void ClearNAK() = 0;
    /// Waits up to a second for a write error, unless there is one already.
    virtual void waitForNAK() = 0;

    /// The headset's firmware version. By cable it throws DevMgrExc when the device gives no host command.
    virtual DMResult getVersion(int& version) = 0;
    /// Gives the USB serial number by cable, and 32 hexadecimal digits over the air.
    virtual DMResult GetSerialNumber(std::wstring& serial) = 0;
    /// Keeps the base from taking another headset. By cable it does nothing and succeeds.
    virtual DMResult SetSingleRemoteLock(const bool& lock) = 0;
    /// By cable it succeeds and leaves `pid` as it is.
    virtual DMResult GetConnectedDevicePid(int& pid) = 0;
    /// Over the air it waits up to `timeout` milliseconds until the headset that `Prepare` found has left,
    /// and returns whether it has, even if it is back. By cable it returns false at once.
    virtual bool waitForDeparture(unsigned int timeout) = 0;

    virtual ~IOTADFUOperations() = default;
};

/// These make the operations for a headset on a cable (USB) and for one behind a base or an adapter (BT).
/// Neither contacts a device. The manager, which may be null, and the other arguments must outlive the
/// result.
std::unique_ptr<IOTADFUOperations> makeUSBOperations(IDeviceManager* manager, const OTAFamily& family);
std::unique_ptr<IOTADFUOperations> makeBTOperations(IDeviceManager* manager, const OTAFamily& family,
                                                    OTAHeadset& headset);

/// Returns the headset's serial number in 32 hexadecimal digits, or an empty text when it tells none.
std::wstring serialNumberOf(IConnectedDevice& headset);

/// Reads the decimal number at the start of a text. Returns false and leaves `number` as it is when there is
/// none.
bool readDecimal(const wchar_t* text, int& number);
