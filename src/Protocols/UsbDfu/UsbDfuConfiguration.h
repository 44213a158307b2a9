#pragma once

#include "Protocols/UsbDfu/UsbDevice.h"

namespace xj {

/// What the descriptors of a device tell of its DFU interface. Loading opens nothing.
class UsbDfuConfiguration {
public:
    /// `defaultConfiguration` is read when the device is not configured. A device without a DFU interface
    /// loads too, and is in neither mode. A failure leaves everything 0.
    IOReturn load(const UsbDevice& device, uint8_t defaultConfiguration);
    IOReturn load(uint32_t locationId, uint8_t defaultConfiguration);
    IOReturn load(const UsbIdentifier& id, uint8_t defaultConfiguration);
    /// Takes the first DFU interface that has a functional descriptor; false when there is none.
    bool parseConfig(const uint8_t* bytes, size_t length);
    void invalidate() { *this = {}; }

    bool isValid() const { return m_valid; }
    uint16_t idVendor() const { return m_idVendor; }
    uint16_t idProduct() const { return m_idProduct; }
    uint16_t bcdDevice() const { return m_bcdDevice; }
    bool isDfuCapable() const { return m_dfuCapable; }
    bool isDfuMode() const { return m_dfuMode; }
    bool isRunMode() const { return m_dfuCapable && !m_dfuMode; }
    bool isDownloadCapable() const { return m_bmAttributes & 1; }
    bool isUploadCapable() const { return m_bmAttributes & 2; }
    bool isManifestationTolerant() const { return m_bmAttributes & 4; }
    uint16_t wDetachTimeOut() const { return m_wDetachTimeOut; }
    uint16_t transferSize() const { return m_wTransferSize; }
    uint8_t bInterfaceNumber() const { return m_bInterfaceNumber; }

private:
    bool m_valid = false;
    bool m_dfuCapable = false;
    bool m_dfuMode = false;
    uint16_t m_idVendor = 0;
    uint16_t m_idProduct = 0;
    uint16_t m_bcdDevice = 0;
    uint16_t m_bcdDFUVersion = 0;
    uint8_t m_bInterfaceNumber = 0;
    uint8_t m_bInterfaceProtocol = 0;
    uint8_t m_bmAttributes = 0;
    uint16_t m_wDetachTimeOut = 0;
    uint16_t m_wTransferSize = 0;
};

} // namespace xj
