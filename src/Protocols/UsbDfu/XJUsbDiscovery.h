#pragma once

#include "Protocols/UsbDfu/RunLoop.h"
#include "Protocols/UsbDfu/UsbDiscovery.h"

#include <algorithm>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <variant>
#include <vector>

/// A device by named values. A discovery gives the texts "DeviceName", "ManufacturerString", "ProductString"
/// and "SerialNumberString", and the numbers "LocationID", "VendorID", "ProductID", "DeviceRelease",
/// "DeviceClass", "DeviceSubClass" and "DeviceProtocol".
using XJUsbDictionary = std::map<std::string, std::variant<uint64_t, std::string>>;

/// Returns nothing when the value is missing or is a text.
std::optional<uint64_t> xj_UsbDictionaryNumber(const XJUsbDictionary& device, const std::string& key);
/// Reads "VendorID", "ProductID" and "LocationID", and returns true when all three are numbers. A value that
/// is no number is read as 0.
bool xj_UsbDictionaryToUsbIdentifiers(uint16_t& vendor, uint16_t& product, uint32_t& location,
                                      const XJUsbDictionary& device);

/// A filter whose ranges also have a text form.
struct XJUsbFilter {
    /// An inclusive range, which matches everything at first.
    template <typename Number>
    struct Range {
        Number low = 0;
        Number high = static_cast<Number>(-1);

        void set(Number value) { set(value, value); }
        void set(Number a, Number b) { *this = {std::min(a, b), std::max(a, b)}; }
        /// Takes one decimal number ("1133"), or two with any one character between them ("1000-2000"). A
        /// text that begins with no number sets the range to the single value 0.
        void setString(const std::string& text);
        std::string string() const;
    };

    XJUsbFilter() = default;
    explicit XJUsbFilter(uint16_t vendor) { vendorId.set(vendor); }
    XJUsbFilter(uint16_t vendor, uint16_t product) : XJUsbFilter(vendor) { productId.set(product); }

    void clear() { *this = {}; }
    xj::UsbFilter getUsbFilter() const;
    bool matches(uint16_t vendor, uint16_t product, uint16_t release, uint32_t location) const {
        return getUsbFilter().matches(vendor, product, release, location);
    }

    Range<uint16_t> vendorId;
    Range<uint16_t> productId;
    Range<uint16_t> deviceRelease;
    Range<uint32_t> locationId;
};

/// A discovery that hands out its devices as dictionaries, and tells a delegate on the owner's queue that
/// they have changed. Any thread may call, the delegate too.
class XJUsbDiscovery {
public:
    using Delegate = std::function<void(XJUsbDiscovery&)>;
    /// When a dictionary serves as a filter, only its numbers "VendorID", "ProductID" and "LocationID" are
    /// used.
    using Filter = std::variant<XJUsbFilter, XJUsbDictionary>;

    /// `runLoop` must outlive the object.
    explicit XJUsbDiscovery(Platform::SerialQueue& runLoop);
    /// Waits for a delegate that runs on another thread; no further call begins.
    ~XJUsbDiscovery() { m_calls.end(); }

    void setDelegate(Delegate delegate);
    void setFilter(const std::vector<Filter>& filters);
    void clearFilter() { m_discovery.clearFilter(); }

    bool start() { return m_discovery.start(); }
    void stop() { m_discovery.stop(); }
    bool isActive() const { return m_discovery.isActive(); }
    /// Returns the devices in the order of their arrival.
    std::vector<XJUsbDictionary> knownDevices() const;

private:
    void sendDelegateNotification();

    std::mutex m_mutex;
    Delegate m_delegate;
    xj::PostedCalls m_calls;
    xj::UsbDiscovery m_discovery; ///< last, so that its thread ends first
};
