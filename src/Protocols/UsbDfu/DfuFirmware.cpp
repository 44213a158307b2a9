#include "Protocols/UsbDfu/DfuFirmware.h"

#include "Protocols/UsbDfu/Endian.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <span>
#include <string_view>
#include <zlib.h>

namespace xj {
namespace {

using Bytes = std::span<const uint8_t>;

/// Offsets in the last 16 bytes of a file.
enum Suffix {
    kRelease = 0,
    kProduct = 2,
    kVendor = 4,
    kVersion = 6,
    kSignature = 8,
    kLength = 11,
    kCrc = 12
};
constexpr size_t kMinTrailerLength = 16;
constexpr size_t kMaxTrailerLength = 255;
constexpr uint16_t kOldestVersion = 0x0100;
constexpr std::string_view kSignatureText = "UFD";

/// Offsets in the header of CSR's images.
enum CsrHeader { kCsrVersion = 8, kCsrFileLength = 10, kCsrHeaderLength = 14, kCsrDescription = 16 };
constexpr std::string_view kCsrId = "CSR-dfu";

bool hasValidSuffix(Bytes bytes, bool checksCrc) {
    const uint8_t* const suffix = bytes.last(kMinTrailerLength).data();
    if (suffix[kLength] < kMinTrailerLength || suffix[kLength] > bytes.size() ||
        std::memcmp(suffix + kSignature, kSignatureText.data(), kSignatureText.size()) != 0 ||
        xj_EndianReadLittleU16(suffix, kVersion) < kOldestVersion)
        return false;
    if (!checksCrc) return true;
    CRC32 crc;
    crc.update(bytes.data(), bytes.size() - sizeof(uint32_t));
    return crc.accumulator() == xj_EndianReadLittleU32(suffix, kCrc);
}

std::string printable(Bytes bytes) {
    std::string text;
    for (const uint8_t byte : bytes)
        text += byte >= ' ' && byte <= '~' ? static_cast<char>(byte) : '.';
    return text;
}

void dump(FILE* stream, const char* name, Bytes bytes, unsigned maxRows, unsigned bytesPerRow) {
    if (bytes.empty() || maxRows == 0 || bytesPerRow == 0) return;
    const bool isCompact = bytes.size() / bytesPerRow <= 16;
    std::fprintf(stream, "    %s%s", name, isCompact ? "" : "\n");
    size_t shown = 0;
    for (unsigned rows = 0; rows < maxRows && shown < bytes.size(); ++rows) {
        const Bytes row = bytes.subspan(shown, std::min<size_t>(bytesPerRow, bytes.size() - shown));
        if (!isCompact) std::fprintf(stream, "        %08zx", shown);
        std::fputs(": ", stream);
        for (const uint8_t byte : row)
            std::fprintf(stream, " %02x", byte);
        const std::string filler(isCompact ? 0 : 3 * (bytesPerRow - row.size()), ' ');
        std::fprintf(stream, "%s : %s\n", filler.c_str(), printable(row).c_str());
        shown += row.size();
    }
    if (shown < bytes.size())
        std::fprintf(stream, "        (%zu of %zu bytes not shown)\n", bytes.size() - shown, bytes.size());
}

} // namespace

void CRC32::update(const uint8_t* bytes, size_t length) {
    // zlib inverts the value on the way in and out, and starts anew when it is given null.
    if (length > 0) m_accumulator = ~static_cast<uint32_t>(crc32_z(~m_accumulator, bytes, length));
}

DfuResult DfuFirmware::load(const std::string& path, bool trailerOnly) {
    clear();
    std::error_code error;
    const size_t fileSize = std::filesystem::file_size(path, error);
    if (error) return kDfuResultErrorIo;
    std::ifstream file(path, std::ios::binary);
    if (!file) return kDfuResultErrorIo;
    if (fileSize < kMinTrailerLength || fileSize > kMaxSize) return kDfuResultErrorInvalidFile;

    std::vector<uint8_t> bytes(trailerOnly ? std::min(fileSize, kMaxTrailerLength) : fileSize);
    file.seekg(static_cast<std::streamoff>(fileSize - bytes.size()));
    if (!file.read(reinterpret_cast<char*>(bytes.data()), std::ssize(bytes))) return kDfuResultErrorIo;
    if (!hasValidSuffix(bytes, !trailerOnly)) return kDfuResultErrorInvalidFile;

    const uint8_t* const suffix = &bytes[bytes.size() - kMinTrailerLength];
    m_version = xj_EndianReadLittleU16(suffix, kVersion);
    m_vendorId = xj_EndianReadLittleU16(suffix, kVendor);
    m_productId = xj_EndianReadLittleU16(suffix, kProduct);
    m_deviceRelease = xj_EndianReadLittleU16(suffix, kRelease);
    const size_t dataSize = bytes.size() - suffix[kLength];
    m_auxData.assign(bytes.end() - suffix[kLength], bytes.end() - kMinTrailerLength);
    bytes.resize(trailerOnly ? 0 : dataSize);
    m_data = std::move(bytes);
    return kDfuResultOk;
}

DfuResult DfuFirmware::save(const std::string& path) const {
    uint8_t suffix[kMinTrailerLength];
    xj_EndianWriteLittleU16(suffix, kRelease, m_deviceRelease);
    xj_EndianWriteLittleU16(suffix, kProduct, m_productId);
    xj_EndianWriteLittleU16(suffix, kVendor, m_vendorId);
    xj_EndianWriteLittleU16(suffix, kVersion, m_version);
    std::ranges::copy(kSignatureText, suffix + kSignature);
    suffix[kLength] = static_cast<uint8_t>(auxSize() + kMinTrailerLength);

    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    CRC32 crc;
    const auto write = [&](Bytes bytes) {
        file.write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
        crc.update(bytes.data(), bytes.size());
    };
    write(m_data);
    write(m_auxData);
    write(Bytes(suffix).first(kCrc));
    xj_EndianWriteLittleU32(suffix, kCrc, crc.accumulator());
    write(Bytes(suffix).subspan(kCrc));
    file.close();
    return file ? kDfuResultOk : kDfuResultErrorIo;
}

size_t DfuFirmware::resize(size_t newSize, bool) {
    m_data.resize(newSize);
    return newSize;
}

void DfuFirmware::append(const void* bytes, size_t length) {
    const auto* const first = static_cast<const uint8_t*>(bytes);
    m_data.insert(m_data.end(), first, first + length);
}

void DfuFirmware::setData(const void* bytes, size_t length) {
    m_data.clear();
    append(bytes, length);
}

DfuResult DfuFirmware::setAuxData(const void* bytes, size_t length) {
    if (length == 0) return kDfuResultOk;
    if (!bytes || length > kMaxTrailerLength - kMinTrailerLength) return kDfuResultErrorBadArgument;
    const auto* const first = static_cast<const uint8_t*>(bytes);
    m_auxData.assign(first, first + length);
    return kDfuResultOk;
}

bool DfuFirmware::hasCsrHeader() const {
    return size() >= kCsrHeaderLength && std::memcmp(data(), kCsrId.data(), kCsrId.size()) == 0;
}

uint32_t DfuFirmware::csrLength() const {
    return hasCsrHeader() ? xj_EndianReadLittleU32(data(), kCsrFileLength) : 0;
}

void DfuFirmware::printDescription(FILE* stream, const char* label, unsigned maxRows,
                                   unsigned bytesPerRow) const {
    std::fprintf(stream, "Firmware object @ %p: %s\n", static_cast<const void*>(this), label);
    std::fprintf(stream, "  VendorID:        0x%04x\n", m_vendorId);
    std::fprintf(stream, "  ProductID:       0x%04x\n", m_productId);
    std::fprintf(stream, "  DeviceRelease:   0x%04x\n", m_deviceRelease);
    std::fprintf(stream, "  Aux data size:   %zu bytes\n", auxSize());
    dump(stream, "AuxData", m_auxData, 32, bytesPerRow);
    std::fprintf(stream, "  Firmware size:   %zu bytes\n", size());
    dump(stream, "Firmware", m_data, maxRows, bytesPerRow);

    constexpr size_t kCSRHdrLen = 100;
    if (size() < kCSRHdrLen || !hasCsrHeader()) return;
    std::fprintf(stream, "  CSR file id:     %s\n", printable({data(), kCsrVersion}).c_str());
    std::fprintf(stream, "  CSR file vers:   0x%04x\n", xj_EndianReadLittleU16(data(), kCsrVersion));
    std::fprintf(stream, "  CSR file len:    0x%04x%s\n", csrLength(),
                 csrLength() == size() ? "" : " Note: does not match firmware data size");
    std::fprintf(stream, "  CSR hdr len:     0x%04x\n", xj_EndianReadLittleU16(data(), kCsrHeaderLength));
    std::fprintf(stream, "  CSR file desc:   %s\n", printable({data() + kCsrDescription, 64}).c_str());
}

} // namespace xj
