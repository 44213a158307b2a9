// The operations of CxAudioHidDevice that know the EEPROM's layout.

#include "Protocols/CxAudioHidLib/CxAudioHidDevice.h"
#include "Protocols/CxAudioHidLib/EepromFile.h"
#include "Protocols/CxAudioHidLib/Log.h"
#include "Protocols/CxAudioHidLib/MemoryPatch.h"
#include "Protocols/CxAudioHidLib/UsbTransport.h"
#include "Protocols/CxAudioHidLib/Utils.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

namespace CxAudio {
namespace {

constexpr uint32_t kLevel = LogLevel::kConnection;

struct DescriptorHeader {
    static constexpr uint8_t kString = 3;

    uint8_t length = 0; ///< in bytes, including this header
    uint8_t type = 0;
};

template <typename ReadByte>
Status readAsciiString(uint32_t address, char* buffer, uint32_t length, ReadByte readByte) {
    CX_TRY(CheckAndZeroBuffer(buffer, length, 1));
    if (address == 0 || address == 0xFF || address == 0xFFFF) return Status::Ok;
    for (uint32_t i = 0; i + 1 < length; ++i) {
        CX_TRY(readByte(address + i, buffer[i]));
        if (buffer[i] == '\0') break;
    }
    return Status::Ok;
}

} // namespace

// Configuration

Status CxAudioHidDevice::AutoConfigure() {
    const auto logSignature = [this](const std::string& when) {
        LogNumber(kLevel, "Base::AutoConfigure:Eeprom.MagicByte " + when,
                  m_EepromValiditySignature.MagicByte);
        LogNumber(kLevel, "Base::AutoConfigure:Eeprom.EeepromSizeCode " + when,
                  m_EepromValiditySignature.EeepromSizeCode);
    };
    m_Properties[PropEepromDetected] = m_Properties[PropEepromValid] = 0;
    m_EepromSize = m_StorageSize = kUnknown;

    CX_TRY(readEeprom(Eeprom::kMagicByte, m_EepromValiditySignature));
    logSignature("(initial)");
    CX_TRY(probeBlankEeprom());
    logSignature("(final)");
    classifyEeprom();
    if (has(PropEepromValid)) CX_TRY(readEeprom(Eeprom::kHeader, m_EepromHeader));
    CX_TRY(checkPayloadSize());

    _HID_DEV_VERSION patch;
    CX_TRY(DeviceGetPatchVersion(&patch));
    m_Properties[PropPatchPresent] = patch != _HID_DEV_VERSION{};
    readCapabilities();
    return Status::Ok;
}

/// A blank EEPROM reads the same as a missing one, so only a test write tells them apart.
Status CxAudioHidDevice::probeBlankEeprom() {
    constexpr uint8_t kProbe = 0x54;
    const auto [magic, sizeCode] = m_EepromValiditySignature;
    if (magic != 0xFF || sizeCode != 0xFF || !IsMemoryWritable(CXHID_MEMTYPE_EEPROM)) return Status::Ok;

    uint8_t kept = 0, found = 0;
    CX_TRY(readEeprom(Eeprom::kApplicationStatus, kept));
    LogNumber(kLevel, "Base::AutoConfigure:Writing to EEPROM[0]", kProbe);
    CX_TRY(writeEeprom(Eeprom::kApplicationStatus, kProbe));
    const bool isRead = readEeprom(Eeprom::kApplicationStatus, found) == Status::Ok;
    LogNumber(kLevel, "Base::AutoConfigure:Reading from EEPROM[0]", found);
    if (isRead && found == kProbe) {
        m_Properties[PropEepromDetected] = 1;
        LogMessage(kLevel, "EEPROM test succeeded");
    }
    if (isRead && found != kept) {
        LogNumber(kLevel, "Base::AutoConfigure:Writing back to EEPROM[0]", kept);
        writeEeprom(Eeprom::kApplicationStatus, kept);
    }
    return readEeprom(Eeprom::kMagicByte, m_EepromValiditySignature);
}

void CxAudioHidDevice::classifyEeprom() {
    const auto [magic, sizeCode] = m_EepromValiditySignature;
    if (magic == 0 && sizeCode == 0) return LogMessage(kLevel, "No EEPROM: 00 00");
    if (magic == 0xFF && (sizeCode == 0 || sizeCode == 0xFF))
        return LogMessage(kLevel, sizeCode == 0 ? "No EEPROM: FF 00" : "No EEPROM: FF FF");
    m_Properties[PropEepromDetected] = 1;
    LogMessage(kLevel, "EEPROM is detected");
    if (magic != Eeprom::kValid) return;

    LogMessage(kLevel, "EEPROM is valid");
    m_Properties[PropEepromValid] = 1;
    m_EepromSize = EepromSizeCode2Bytes(sizeCode);
    LogNumber(kLevel, "Base::AutoConfigure: EEPROM size", m_EepromSize);
    if (uint16_t size = 0; m_DeviceType == CXHID_DEVTYPE_CX20562) {
        m_StorageSize = 0;
    } else if (readEeprom(Eeprom::kStorageSize, size) == Status::Ok) {
        m_StorageSize = size;
        if (m_StorageSize + 4 < m_EepromSize) m_StorageAddress = m_EepromSize - m_StorageSize - 4;
    }
    LogNumber(kLevel, "Base::AutoConfigure: EEPROM storage size", m_StorageSize);
    LogNumber(kLevel, "Base::AutoConfigure: EEPROM storage address", m_StorageAddress);
}

Status CxAudioHidDevice::checkPayloadSize() {
    if (!has(PropEepromDetected) || m_Properties[PropEepromSizeCodeRegister] == kUnknown) return Status::Ok;
    uint8_t believed = 0;
    CX_TRY(RegisterReadByte(m_Properties[PropEepromSizeCodeRegister], &believed));
    if (believed != m_EepromValiditySignature.EeepromSizeCode) {
        eepromInfo().MaxPayload = 1;
        m_Properties[PropEepromPayloadAccepted] = 0;
        LogMessage(kLevel, "Changing EEPROM payload size to 1 (device is unaware about EEPROM size)");
    }
    return Status::Ok;
}

void CxAudioHidDevice::readCapabilities() {
    constexpr int kMostTokens = 16;
    std::string text, token;
    CxAudioHidLibUSBGetIndexString(kCapabilitiesString, text);
    std::istringstream tokens(text);
    for (int i = 0; i < kMostTokens && std::getline(tokens, token, ';'); ++i)
        m_bIsSoftwareResetSupported |= token == "RESET";
}

Status CxAudioHidDevice::DeviceGetEepromCustomInfo(__CXHID_EEPROM_CUSTOM_INFO* info) {
    if (!info) return Status::InvalidBuffer;
    *info = m_EepromHeader;
    return Status::Ok;
}

// The patch's version and description

uint32_t CxAudioHidDevice::CheckValidEepromPropertyAddress(__CXHID_PROPERTY_TYPE property) {
    for (const uint32_t layout :
         {PropLayoutSignatureAddr, PropSecondLayoutSignatureAddr, PropThirdLayoutSignatureAddr}) {
        uint8_t sign = 0;
        if (readEeprom(m_Properties[layout], sign) != Status::Ok) break;
        if (sign == 'P') return m_Properties[layout + property];
    }
    return m_Properties[property];
}

Status CxAudioHidDevice::DeviceGetPatchVersion(_HID_DEV_VERSION* version) {
    CX_TRY(CheckAndZeroBuffer(version, sizeof *version, 1));
    uint8_t bytes[3];
    CX_TRY(readEeprom(CheckValidEepromPropertyAddress(PropPatchVersionAddr), bytes));
    *version = {bytes[0], bytes[1], bytes[2], 0};
    return Status::Ok;
}

Status CxAudioHidDevice::DeviceGetDescriptionString(char* buffer, uint32_t length) {
    return DeviceGetDescriptionString(CXHID_MEMTYPE_EEPROM, buffer, length);
}

Status CxAudioHidDevice::DeviceGetDescriptionString(MemoryType type, char* buffer, uint32_t length) {
    CX_TRY(CheckAndZeroBuffer(buffer, length, 1));
    uint32_t pointerAddress = m_Properties[PropDescriptionPointerAddr];
    if (!has(PropPatchPresent) || pointerAddress == kUnknown) return Status::Ok;

    uint16_t pointer = 0;
    if (type == CXHID_MEMTYPE_EEPROM) {
        CX_TRY(EepromReadPointer(CheckValidEepromPropertyAddress(PropDescriptionPointerAddr), &pointer));
        return EepromReadAsciiString(pointer, buffer, length);
    }
    if (type != CXHID_MEMTYPE_OTP) return Status::InvalidMemoryType;
    if (uint32_t found = 0; OTPGetDescriptionStringPatchAddr(pointerAddress, found) == Status::Ok)
        pointerAddress = found;
    CX_TRY(OTPReadPointer(pointerAddress, &pointer));
    return OTPReadAsciiString(pointer, buffer, length);
}

Status CxAudioHidDevice::OTPGetDescriptionStringPatchAddr(uint32_t address, uint32_t& found) {
    for (const uint32_t candidate : {address, 0x174u, 0x183u}) {
        found = candidate;
        uint8_t byte = 0;
        CX_TRY(MemoryRead(CXHID_MEMTYPE_OTP, 0, candidate, 1, &byte, 1, nullptr));
        if (byte != 0xFF) return Status::Ok;
    }
    return Status::DeviceReadError;
}

/// The patch's code ends with its description and the letters "CX".
uint32_t CxAudioHidDevice::findPatchCodeEnd() {
    uint16_t pointer = 0;
    char description[100], mark[3];
    if (!has(PropPatchPresent) || !has(PropEepromValid) ||
        EepromReadPointer(m_Properties[PropDescriptionPointerAddr], &pointer) != Status::Ok || pointer == 0 ||
        EepromReadAsciiString(pointer, description, sizeof description) != Status::Ok)
        return kUnknown;
    const auto markAddress = static_cast<uint16_t>(pointer + std::strlen(description) + 1);
    const bool isMarked = readEeprom(markAddress, mark) == Status::Ok && mark[0] == 'C' && mark[1] == 'X';
    return isMarked ? markAddress + 2 : kUnknown;
}

// Strings

Status CxAudioHidDevice::EepromReadPointer(uint32_t address, uint16_t* pointer) {
    return pointer ? readEeprom(address, *pointer) : Status::InvalidBuffer;
}

Status CxAudioHidDevice::OTPReadPointer(uint32_t address, uint16_t* pointer) {
    return MemoryRead(CXHID_MEMTYPE_OTP, 0, address, 2, pointer, 2, nullptr);
}

Status CxAudioHidDevice::EepromReadAsciiString(uint32_t address, char* buffer, uint32_t length) {
    if (buffer && length != 0 && m_EepromSize == kUnknown) return Status::EepromSizeUnknown;
    return readAsciiString(address, buffer, length,
                           [this](uint32_t at, char& c) { return readEeprom(at, c); });
}

Status CxAudioHidDevice::OTPReadAsciiString(uint32_t address, char* buffer, uint32_t length) {
    return readAsciiString(address, buffer, length, [this](uint32_t at, char& c) {
        return MemoryRead(CXHID_MEMTYPE_OTP, 0, at, 1, &c, 1, nullptr);
    });
}

Status CxAudioHidDevice::EepromReadUnicodeString(uint32_t address, void* buffer, uint32_t length) {
    CX_TRY(CxUtilsCheckPreConditions({
        {!buffer, Status::InvalidBuffer},
        {length < 4, Status::InvalidBufferSize},
        {address == 0, Status::InvalidMemoryAddress},
        {m_EepromSize == kUnknown, Status::EepromSizeUnknown},
    }));
    auto* const bytes = static_cast<uint8_t*>(buffer);
    bytes[0] = 0;
    DescriptorHeader header;
    CX_TRY(readEeprom(address, header));
    if (header.type != DescriptorHeader::kString) return Status::InvalidStringDescriptor;
    if (header.length < sizeof header) return Status::InvalidStringLength;
    if (header.length + 2u > length) {
        bytes[0] = static_cast<uint8_t>(header.length + 2);
        return Status::InsufficientBufferSize;
    }
    const uint32_t size = header.length - sizeof header;
    bytes[size] = bytes[size + 1] = 0;
    return size == 0 ? Status::Ok : EepromRead(address + sizeof header, size, bytes, size, nullptr);
}

Status CxAudioHidDevice::EepromReadUnicodeStringViaPointer(uint32_t pointerAddress, void* buffer,
                                                           uint32_t length) {
    CX_TRY(CheckAndZeroBuffer(buffer, length, 1));
    uint16_t pointer = 0;
    CX_TRY(EepromReadPointer(pointerAddress, &pointer));
    return pointer == 0 ? Status::Ok : EepromReadUnicodeString(pointer, buffer, length);
}

Status CxAudioHidDevice::EepromWriteUnicodeStringViaPointer(uint32_t pointerAddress, uint32_t address,
                                                            const char* text) {
    if (pointerAddress == 0) return Status::InvalidMemoryAddress;
    if (!text) return Status::InvalidBuffer;
    const size_t size = std::strlen(text);
    if (size + sizeof(DescriptorHeader) > 0xFF) return Status::InvalidStringLength;
    const DescriptorHeader header{static_cast<uint8_t>(size + sizeof header), DescriptorHeader::kString};
    CX_TRY(EepromWrite(address, sizeof header, &header, sizeof header, nullptr));
    if (size != 0) CX_TRY(EepromWrite(address + sizeof header, size, text, size, nullptr));
    return EepromWrite(pointerAddress, 2, &address, 2, nullptr);
}

// The serial number and the test marks

Status CxAudioHidDevice::checkSerialNumberIsThere() const {
    if (m_EepromSize == kUnknown ||
        !Eeprom::isLayout(m_EepromHeader.LayoutSignature, m_EepromHeader.LayoutVersion))
        return Status::SerialNotSupported;
    return m_EepromHeader.SerialNumberStringAddress == 0 ? Status::SerialNotProgrammed : Status::Ok;
}

Status CxAudioHidDevice::EepromReadSerialNumber(void* buffer, uint32_t length) {
    CX_TRY(checkSerialNumberIsThere());
    return EepromReadUnicodeString(m_EepromHeader.SerialNumberStringAddress, buffer, length);
}

Status CxAudioHidDevice::setApplicationStatus(uint8_t status) {
    if (status != m_EepromHeader.ApplicationStatus) CX_TRY(writeEeprom(Eeprom::kApplicationStatus, status));
    m_EepromHeader.ApplicationStatus = status;
    return Status::Ok;
}

Status CxAudioHidDevice::EepromWriteSerialNumber(const void* serial, uint32_t length,
                                                 const __S37_FILE* file) {
    const auto& image = patchState().s_EepromShadow;
    const uint16_t address =
        file ? file->SerialNumberStringAddress : m_EepromHeader.SerialNumberStringAddress;
    const bool hasLayout = file ? Eeprom::isLayout(file->LayoutSignature, file->LayoutVersion)
                                : checkSerialNumberIsThere() != Status::SerialNotSupported;
    CX_TRY(CxUtilsCheckPreConditions({
        {!serial || length == 0, Status::InvalidSerial},
        {!has(PropEepromDetected) || !has(PropEepromValid), Status::EepromNotDetected},
        {!hasLayout, Status::SerialNotSupported},
        {address == 0, Status::SerialTemplateUndefined},
    }));

    uint8_t templateLength = file ? image[address] : 0;
    if (!file) CX_TRY(readEeprom(address, templateLength));
    const int64_t capacity = templateLength - 2, needed = int64_t{length} - 4;
    CX_TRY(CxUtilsCheckPreConditions({
        {capacity < needed, Status::SerialTooLong},
        {capacity > needed && m_DeviceType != CXHID_DEVTYPE_CX2098x, Status::SerialTooShort},
        {capacity <= 0, Status::SerialTemplateUndefined},
    }));

    const uint8_t blank = 0xFF;
    const uint32_t text = address + sizeof(DescriptorHeader);
    CX_TRY(setApplicationStatus(m_EepromHeader.ApplicationStatus & ~Eeprom::kSerialNumberIsSet));
    CX_TRY(EepromWrite(text, capacity, &blank, 1, nullptr));
    CX_TRY(EepromWrite(text, std::min<uint32_t>(capacity, length), serial, length, nullptr));
    m_EepromHeader.SerialNumberStringAddress = address;
    return setApplicationStatus(m_EepromHeader.ApplicationStatus | Eeprom::kSerialNumberIsSet);
}

/// Returns the places to which the serial number is copied in turn, or none when there is no room. A copy
/// onto itself would be lost when it is cut, so it goes by way of a place that the patch is about to write.
std::vector<uint16_t> CxAudioHidDevice::wayOfSerialNumber(uint16_t from, const __S37_FILE& file) {
    const uint16_t to = file.SerialNumberStringAddress;
    const uint32_t size = file.SerialNumberStringLength;
    if (from == to || from + size <= to || to + size <= from) return {to};
    const std::optional<uint16_t> between = patchState().findRoom(size, from, to);
    return between ? std::vector{*between, to} : std::vector<uint16_t>();
}

Status CxAudioHidDevice::findSerialNumberToKeep(const __CXHID_EEPROM_CUSTOM_INFO& header,
                                                const __S37_FILE& file, std::vector<uint8_t>& serialNumber) {
    serialNumber.clear();
    const uint32_t address = header.SerialNumberStringAddress;
    if (address == 0 || address + sizeof(DescriptorHeader) > eepromEnd() ||
        !Eeprom::isLayout(file.LayoutSignature, file.LayoutVersion) || file.VendorID != m_DevInfo[0].VendorID)
        return Status::Ok;

    // Without a string there, a first patch was interrupted after the pointer.
    DescriptorHeader found;
    CX_TRY(readEeprom(address, found));
    if (found.type != DescriptorHeader::kString || found.length <= sizeof found ||
        address + found.length > eepromEnd())
        return Status::Ok;

    const uint8_t room = file.SerialNumberStringLength;
    if (room == 0 && file.SerialNumberStringAddress != address) return Status::SerialTemplateUndefined;
    if (room != 0 && room < found.length) return Status::SerialTooLong;
    if (wayOfSerialNumber(address, file).empty()) return Status::SerialTemplateUndefined;
    serialNumber.resize(found.length);
    return EepromRead(address, found.length, serialNumber.data(), found.length, nullptr);
}

Status CxAudioHidDevice::keepSerialNumber(const __CXHID_EEPROM_CUSTOM_INFO& header, const __S37_FILE& file,
                                          std::span<const uint8_t> serialNumber, bool writes) {
    patchState().protect(file, serialNumber.empty()
                                   ? 0
                                   : std::max<uint32_t>(serialNumber.size(), file.SerialNumberStringLength));
    const uint16_t from = header.SerialNumberStringAddress;
    if (!writes || serialNumber.empty() || from == file.SerialNumberStringAddress) return Status::Ok;
    for (const uint16_t address : wayOfSerialNumber(from, file)) {
        // The pointer follows the string, so that an interrupted patch still finds one of the two.
        CX_TRY(writeAndCompare(address, serialNumber));
        const uint8_t pointer[] = {static_cast<uint8_t>(address), static_cast<uint8_t>(address >> 8)};
        CX_TRY(writeAndCompare(Eeprom::kSerialNumberPointer, pointer));
    }
    return Status::Ok;
}

Status CxAudioHidDevice::writeAndCompare(uint32_t address, std::span<const uint8_t> data) {
    _MEMOP_FEEDBACK feedback;
    CX_TRY(MemoryWrite(CXHID_MEMTYPE_EEPROM, kReadBack, address, data.size(), data.data(), data.size(),
                       &feedback));
    return feedback.BytesFailed == 0 ? Status::Ok : Status::PatchVerificationFailed;
}

Status CxAudioHidDevice::EepromReadTestMarks(void* buffer, uint32_t count) {
    CX_TRY(checkSerialNumberIsThere());
    return EepromRead(Eeprom::kTestMarks, count, buffer, count, nullptr);
}

Status CxAudioHidDevice::EepromWriteTestMarks(const void* buffer, uint32_t count) {
    if (!has(PropEepromDetected) || !has(PropEepromValid)) return Status::EepromNotDetected;
    return EepromWrite(Eeprom::kTestMarks, count, buffer, count, nullptr);
}

// The storage area and the whole contents

Status CxAudioHidDevice::checkStorage(uint32_t offset, uint32_t count) const {
    return CxUtilsCheckPreConditions({
        {m_StorageSize == kUnknown, Status::EepromSizeUnknown},
        {m_StorageSize == 0 || m_StorageAddress == kUnknown, Status::StorageNotSupported},
        {offset >= m_StorageSize, Status::InvalidMemoryAddress},
        {uint64_t{offset} + count > m_StorageSize, Status::InvalidMemoryAccess},
    });
}

Status CxAudioHidDevice::EepromStorageRead(uint32_t offset, uint32_t count, void* buffer, uint32_t length,
                                           _MEMOP_FEEDBACK* feedback) {
    CX_TRY(checkStorage(offset, count));
    return EepromRead(m_StorageAddress + offset, count, buffer, length, feedback);
}

Status CxAudioHidDevice::EepromStorageWrite(uint32_t offset, uint32_t count, const void* buffer,
                                            uint32_t length, _MEMOP_FEEDBACK* feedback) {
    CX_TRY(checkStorage(offset, count));
    return EepromWrite(m_StorageAddress + offset, count, buffer, length, feedback);
}

Status CxAudioHidDevice::EepromContentsOperation(EepromContents operation, const char* path) {
    return runEepromContentsOperation(*this, operation, path);
}

} // namespace CxAudio
