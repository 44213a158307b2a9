#pragma once

#include <cstdint>
#include <string>

/// What is remembered of a firmware update that was interrupted, so that it can be taken up again. A file of
/// the recovery store holds one, as an XML archive.
class FWUConfig {
public:
    FWUConfig() = default;
    FWUConfig(const wchar_t* productId, const wchar_t* productName, const wchar_t* filename,
              const wchar_t* serialNumber, const wchar_t* updateId, const uint16_t& langId,
              const int& nextComponent, std::wstring lastFirmwareVersion);
    virtual ~FWUConfig() = default;

    const std::wstring& getProductId() const { return ProductID; }
    uint16_t getPID() const; ///< returns `ProductID` as a number
    const std::wstring& getProductName() const { return ProductName; }
    const std::wstring& getFilename() const { return Filename; }
    const std::wstring& getSerialNumber() const { return SerialNumber; }
    const std::wstring& getUpdateID() const { return UpdateID; }
    const std::wstring& getLastFirmwareVersion() const { return LastFirmwareVersion; }

    std::wstring ProductID; ///< hexadecimal digits
    std::wstring ProductName;
    std::wstring Filename; ///< of the kept firmware archive
    std::wstring SerialNumber;
    std::wstring UpdateID;
    std::wstring LastFirmwareVersion;
    uint16_t LangId = 0;
    int32_t nextComponent = 0; ///< index of the component at which the update resumes

    /// Settings that the update has changed for its time, as the user had them: a truth value and an
    /// `AudioBandwidth`. They are kNothingOwed when there is nothing to write back.
    static constexpr int32_t kNothingOwed = -1;
    int32_t AudioSensing = kNothingOwed;
    int32_t VoipBandwidth = kNothingOwed;

    uint32_t Port = 0; ///< the USB location at which the device was updated; 0 when that is not known
    /// The device still runs its firmware after a cut or a failure, so this is not needed to repair it.
    bool StillWorks = false;

    /// The Bluetooth secure connection was on, and the update has turned it off.
    bool SecureConnection = false;
    /// The serial number or the port of the base that the update has locked to the headset; empty for none.
    std::wstring LockedBase;

    /// Like `VoipBandwidth`.
    int32_t MobileBandwidth = kNothingOwed;
    int32_t PstnBandwidth = kNothingOwed;
};

/// Both functions store the path of the recovery store's folder, which holds the records and the firmware
/// archives, and return 0. They return 1 and leave `path` unchanged when the user's data folder is not
/// available.
class FWUHelper {
public:
    static int getFWUpgradeCfgPath(std::wstring& path);
    static int getFWUpgradeBundlePath(std::wstring& path);
};
