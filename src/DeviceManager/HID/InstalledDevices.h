#pragma once

#include "Api/Devices/DMResult.h"

#include <boost/shared_ptr.hpp>

#include <string>
#include <vector>

/// The installed-devices file, "CorvexDevices.xml" in the framework's resources: which classes drive a
/// product and which libraries update its firmware. It ships with the product and the program never writes
/// it.
///
/// It is an XML archive of Boost.Serialization. Every element must be there, in the order of the tables in
/// InstalledDevices.cpp, but its text may be empty; the attributes that Boost writes are optional. Product
/// ids and pages are hexadecimal. Where a product id occurs twice, the first entry counts.

struct DeviceConfig {
    std::wstring Name; ///< the device's internal name
    std::wstring ProductId;
    std::wstring UsagePage; ///< the page of the interface that serves the product
    std::wstring Assembly;  ///< library that holds the classes; empty when they are part of the framework
    std::wstring DeviceEventHandler;
    std::wstring HostCommandHandler;
    std::wstring DeviceListenerHandler;
    std::wstring HostCommandDelay; ///< milliseconds after every report, decimal; empty for none
};

/// The library that updates each kind of firmware component; empty where the framework does it itself.
struct DFUConfig {
    std::wstring ProductID;
    std::wstring USBDFUHandler;
    std::wstring BaseDFUHandler;
    std::wstring HeadsetDFUHandler;
    std::wstring LanguageDFUHandler;
    std::wstring HSLanguageDFUHandler;
    std::wstring BC5DFUHandler;
    std::wstring TuningDFUHandler;
    std::wstring HSOTADFUHandler;
    std::wstring LanguageOTADFUHandler;
    std::wstring PICDFUHandler;

    const wchar_t* getUSBDFUHandler() const { return USBDFUHandler.c_str(); }
    const wchar_t* getBaseDFUHandler() const { return BaseDFUHandler.c_str(); }
    const wchar_t* getHeadsetDFUHandler() const { return HeadsetDFUHandler.c_str(); }
    const wchar_t* getBC5DFUHandler() const { return BC5DFUHandler.c_str(); }
    const wchar_t* getTuningDFUHandler() const { return TuningDFUHandler.c_str(); }
    const wchar_t* getLanguageDFUHandler() const { return LanguageDFUHandler.c_str(); }
    const wchar_t* getHSLanguageDFUHandler() const { return HSLanguageDFUHandler.c_str(); }
    const wchar_t* getHSOTADFUHandler() const { return HSOTADFUHandler.c_str(); }
    const wchar_t* getLanguageOTADFUHandler() const { return LanguageOTADFUHandler.c_str(); }
    const wchar_t* getPICDFUHandler() const { return PICDFUHandler.c_str(); }
    /// Stands in for the library's name when the file names none for a kind of component.
    const wchar_t* getnullptr() const { return nullptr; }
};

/// The entries are shared with the cache: read them only. None is null.
struct InstalledDevices {
    std::vector<boost::shared_ptr<DeviceConfig>> devices;
    std::vector<boost::shared_ptr<DFUConfig>> dfu;
};

/// Reads the file, or returns the cached entries while it is unchanged. Returns DM_RESULT_FAIL when it is
/// missing or broken; `out` then holds the entries before the fault. Any thread may call it.
DMResult GetInstalledDevices(InstalledDevices& out);

/// Finds the first entry of this product. When there is none, it returns DM_RESULT_NOT_FOUND and leaves
/// `entry` untouched.
DMResult GetDeviceHandler(int productId, boost::shared_ptr<DeviceConfig>& entry);

namespace Corvex {

template <typename T, bool Cached>
class Serializer;

/// Parses a file again only when its modification time has changed.
template <>
class Serializer<InstalledDevices, true> {
public:
    explicit Serializer(std::wstring path) : m_path(std::move(path)) {}
    bool Deserialize(InstalledDevices& out) const;

private:
    const std::wstring m_path;
};

} // namespace Corvex
