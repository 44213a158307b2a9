#pragma once

#include "Protocols/UsbDfu/DfuTypes.h"

#include <cstdio>
#include <string>
#include <vector>

namespace xj {

/// The checksum of a DFU suffix: CRC-32 without the inversion at the end.
class CRC32 {
public:
    void update(uint8_t byte) { update(&byte, 1); }
    void update(const uint8_t* bytes, size_t length);
    uint32_t accumulator() const { return m_accumulator; }

private:
    uint32_t m_accumulator = 0xFFFFFFFF;
};

/// A firmware file in memory: the data that goes to the device, and what its DFU suffix tells. Only one
/// thread may use it at a time.
class DfuFirmware {
public:
    /// As vendor, product or release it matches every device.
    static constexpr uint16_t kAnyId = 0xFFFF;
    static constexpr size_t kMaxSize = 1 << 30;

    /// With `trailerOnly` it reads only the suffix, and checks no CRC. A failure leaves the object cleared:
    /// kDfuResultErrorIo for a file that cannot be read, kDfuResultErrorInvalidFile for one that is damaged.
    DfuResult load(const std::string& path, bool trailerOnly = false);
    /// After kDfuResultErrorIo a partly written file may remain.
    DfuResult save(const std::string& path) const;

    bool equals(const DfuFirmware& other) const { return *this == other; }
    bool operator==(const DfuFirmware&) const = default;
    void clear() { *this = {}; }
    /// Frees only the data.
    void erase() { m_data = std::vector<uint8_t>(); }

    /// New bytes are zero, whatever `zeroFill` says.
    size_t resize(size_t newSize, bool zeroFill = true);
    void append(const void* bytes, size_t length);
    void setData(const void* bytes, size_t length);
    /// Length 0 changes nothing. More than 239 bytes, or null, give kDfuResultErrorBadArgument.
    DfuResult setAuxData(const void* bytes, size_t length);

    uint8_t* data() { return m_data.data(); }
    const uint8_t* data() const { return m_data.data(); }
    size_t size() const { return m_data.size(); }
    const uint8_t* auxData() const { return m_auxData.data(); }
    size_t auxSize() const { return m_auxData.size(); }

    uint16_t version() const { return m_version; }
    uint16_t vendorId() const { return m_vendorId; }
    uint16_t productId() const { return m_productId; }
    uint16_t deviceRelease() const { return m_deviceRelease; }
    void setVersion(uint16_t version) { m_version = version; }
    void setVendorId(uint16_t id) { m_vendorId = id; }
    void setProductId(uint16_t id) { m_productId = id; }
    void setDeviceRelease(uint16_t release) { m_deviceRelease = release; }

    /// Whether the data begins with the header "CSR-dfu", at least up to its length field.
    bool hasCsrHeader() const;
    /// Returns the length of the whole data as that header gives it, or 0 when there is no such header.
    uint32_t csrLength() const;

    /// Prints the suffix, the first `maxRows` rows of the data and the CSR header in readable form.
    void printDescription(FILE* stream, const char* label, unsigned maxRows, unsigned bytesPerRow) const;

private:
    uint16_t m_version = 0x0100;
    uint16_t m_vendorId = kAnyId;
    uint16_t m_productId = kAnyId;
    uint16_t m_deviceRelease = kAnyId;
    std::vector<uint8_t> m_data;
    std::vector<uint8_t> m_auxData;
};

} // namespace xj
