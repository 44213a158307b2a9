#include "Protocols/CxAudioHidLib/PatchFile.h"

#include "Protocols/CxAudioHidLib/Log.h"

#include <algorithm>
#include <cstring>
#include <ranges>
#include <string>
#include <string_view>
#include <vector>

namespace CxAudio {
namespace {

constexpr uint32_t kLevel = LogLevel::kRecords;
constexpr size_t kMostRanges = 10;
constexpr uint64_t kBehindFixedFields = 0x100;

/// A file may end with "CX" and a letter that names its chip.
struct Signature {
    std::string_view letters;
    DeviceType deviceType;
    PatchFileType fileType;
    const char* family;
};
// clang-format off
constexpr Signature kSignatures[] = {
    {"1",   CXHID_DEVTYPE_CX20562, kPatch20562, "CX20562"},
    {"246", CXHID_DEVTYPE_CX2070x, kPatch2070x, "CX2070x"},
    {"3",   CXHID_DEVTYPE_CX2077x, kPatch2077x, "CX2077x"},
    {"5",   CXHID_DEVTYPE_CX2076x, kPatch2076x, "CX2076x"},
    {"7",   CXHID_DEVTYPE_CX2085x, kPatch2085x, "CX2085x"},
    {"8",   CXHID_DEVTYPE_CX2089x, kPatch2089x, "CX2089x"},
    {"9",   CXHID_DEVTYPE_CX2098x, kPatch2098x, "CX2098x"},
    {"A",   CXHID_DEVTYPE_CX2198x, kPatch2198x, "CX2198x"},
};
// clang-format on

void logField(const std::string& name, uint32_t value) {
    LogNumber(kLevel, "ApplyPatch::S37File." + name, value);
}

void logFinding(const std::string& text) {
    LogMessage(kLevel, "ApplyPatch::S37File." + text);
}

void setKind(__S37_FILE& file, DeviceType deviceType, PatchFileType fileType, bool hasLayout,
             const std::string& name) {
    file.DeviceType = deviceType;
    file.FileType = fileType;
    file.LayoutVersion = hasLayout ? patchState().header().LayoutVersion : 0;
    logFinding("FileType: " + name);
}

void classifyByImage(__S37_FILE& file) {
    constexpr char kCopyright[] = "(C) CONEXANT";
    const auto& image = patchState().s_EepromShadow;
    if (std::memcmp(&image[Eeprom::kCopyright], kCopyright, sizeof kCopyright) == 0)
        setKind(file, CXHID_DEVTYPE_CX2070x, kFirmware2070x, true, "CX2070x (FW)");
    else if (image[Eeprom::kPatchSign] == 'P')
        setKind(file, CXHID_DEVTYPE_CX2070x, kPatch2070x, false, "CX2070x (Patch)");
    else if (image[Eeprom::kLayoutSignature] == 's' && image[Eeprom::kLayoutVersion] != 0)
        setKind(file, CXHID_DEVTYPE_CX20562, kPatch20562, true, "CX20562 (Patch)");
    else
        setKind(file, CXHID_DEVTYPE_CX20562, kPatch20562, false, "CX20562 (Default)");
}

void readLayout(__S37_FILE& file) {
    const auto header = patchState().header();
    logField("LayoutSignature", file.LayoutSignature = header.LayoutSignature);
    logField("VendorID", file.VendorID = header.VendorID);
    logField("ProductID", file.ProductID = header.ProductID);
    logField("RevisionID", file.RevisionID = header.RevisionID);
    logField("SerialNumberStringAddress", file.SerialNumberStringAddress = header.SerialNumberStringAddress);
    if (file.SerialNumberStringAddress == 0) return;
    file.SerialNumberStringLength = patchState().s_EepromShadow[file.SerialNumberStringAddress];
    logField("SerialNumberStringLength", file.SerialNumberStringLength);
}

bool isSigned(const std::vector<uint8_t>& data) {
    return data.size() >= 3 && data[0] == 'C' && data[1] == 'X';
}

} // namespace

PatchState& patchState() {
    static PatchState state;
    return state;
}

__CXHID_EEPROM_CUSTOM_INFO PatchState::header() const {
    __CXHID_EEPROM_CUSTOM_INFO header;
    std::memcpy(&header, &s_EepromShadow[Eeprom::kHeader], sizeof header);
    return header;
}

void PatchState::clear() {
    s_EepromShadow = {};
    s_WrittenRanges.clear();
    s_IgnoreRanges.clear();
}

void PatchState::add(const SRecord& record) {
    if (record.data.empty() || record.address >= s_EepromShadow.size()) return;
    const size_t size = std::min(record.data.size(), s_EepromShadow.size() - record.address);
    std::copy_n(record.data.begin(), size, &s_EepromShadow[record.address]);
    const Range range{record.address, record.address + size - 1};
    if (!s_WrittenRanges.empty() && s_WrittenRanges.back().last + 1 == range.first)
        s_WrittenRanges.back().last = range.last;
    else
        s_WrittenRanges.push_back(range);
}

std::optional<uint16_t> PatchState::findRoom(uint32_t size, uint32_t one, uint32_t other) const {
    const auto isApart = [=](uint64_t place, uint64_t taken) {
        return place + size <= taken || taken + size <= place;
    };
    for (const Range& range : std::views::reverse(s_WrittenRanges))
        for (uint64_t end = range.last + 1; end >= std::max(range.first, kBehindFixedFields) + size; --end)
            if (isApart(end - size, one) && isApart(end - size, other))
                return static_cast<uint16_t>(end - size);
    return std::nullopt;
}

void PatchState::AddToIgnoreList(uint32_t first, uint32_t length) {
    const Range range{first, uint64_t{first} + length - 1};
    const bool isFull = s_IgnoreRanges.size() == kMostRanges;
    LogNumber3(kLevel, isFull ? "ApplyPatch::IgnoreRange (overflow)" : "ApplyPatch::IgnoreRange", length,
               range.first, range.last);
    if (!isFull && length != 0) s_IgnoreRanges.push_back(range);
}

bool PatchState::ShouldPartOfRangeBeIgnored(uint32_t address, uint32_t size) const {
    return std::any_of(s_IgnoreRanges.begin(), s_IgnoreRanges.end(), [=](const Range& range) {
        return range.last >= address && range.first < uint64_t{address} + size;
    });
}

void PatchState::protect(const __S37_FILE& file, uint32_t serialNumberSize) {
    const auto add = [this](const char* message, uint32_t first, uint32_t length) {
        LogMessage(kLevel, message);
        AddToIgnoreList(first, length);
    };
    s_IgnoreRanges.clear();
    if (file.LayoutVersion == 0) return;
    add("ApplyPatch(Ignore Application status)", Eeprom::kApplicationStatus, 1);
    if (serialNumberSize != 0) {
        add("ApplyPatch(Ignore serial number string pointer)", Eeprom::kSerialNumberPointer, 2);
        add("ApplyPatch(Ignore serial number string)", file.SerialNumberStringAddress, serialNumberSize);
    }
    add("ApplyPatch(Ignore boot bytes)", Eeprom::kMagicByte, 3);
    if (bShouldProtectTestMark) add("protect the Test Mark \n", Eeprom::kTestMarks, 2);
}

void PatchFile::add(const SRecord& record) {
    ++(record.isEnd ? m_summary.S7Records : m_summary.S3Records);
    if (record.isEnd) return;
    m_beforeLast = std::move(m_last);
    m_last = record.data;
    m_summary.PayloadBytes += record.data.size();

    patchState().add(record);
    if (record.data.empty()) return;
    const uint64_t last = uint64_t{record.address} + record.data.size() - 1;
    m_summary.HighestAddress = std::clamp<uint64_t>(last, m_summary.HighestAddress, kUnknown);
}

void PatchFile::applySignature(__S37_FILE& file) const {
    const bool isLast = isSigned(m_last);
    const std::vector<uint8_t>& data = isLast ? m_last : m_beforeLast;
    if (isSigned(data))
        logFinding(std::string("DeviceType signature suspected in ") +
                   (isLast ? "last record" : "pre-last record"));
    if (!isSigned(data) || data[2] == 0xFF) return logFinding("DeviceType signature not found");
    for (const Signature& known : kSignatures)
        if (known.letters.find(static_cast<char>(data[2])) != std::string_view::npos)
            return setKind(file, known.deviceType, known.fileType, true,
                           known.family + std::string(" (Overwritten by signature)"));
    logFinding("DeviceType signature contains unknown device");
}

__S37_FILE PatchFile::classify() const {
    __S37_FILE file = m_summary;
    logField("LayoutVersion (initial)", patchState().header().LayoutVersion);
    classifyByImage(file);
    applySignature(file);
    logField("LayoutVersion (final)", file.LayoutVersion);
    if (file.LayoutVersion != 0) readLayout(file);
    return file;
}

} // namespace CxAudio
