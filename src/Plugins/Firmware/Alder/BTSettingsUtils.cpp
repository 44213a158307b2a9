#include "Plugins/Firmware/Alder/BTSettingsUtils.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Firmware/Alder/SettingsConfigParser.h"
#include "Portico/Clock.h"
#include "Protocols/UsbDfu/BlueCore.h"
#include "Utility/Files/Serializer.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <boost/serialization/vector.hpp>

#include <algorithm>
#include <chrono>
#include <cwchar>
#include <filesystem>
#include <sstream>
#include <string_view>

using namespace std::chrono_literals;
using Record = BTDeviceSettingParams;
using Transport = xj::BlueCoreCommandUsbTransport;

namespace {

constexpr uint16_t kReadStores = 7;
constexpr uint16_t kWriteStores = 1;
constexpr uint16_t kAddressKey = 1;
constexpr int kRepeats = 3; ///< of the writes that the chip has refused

std::wstring hexText(uint64_t number) {
    std::wostringstream text;
    text << std::hex << number;
    return text.str();
}

// --- The storage formats -----------------------------------------------------------------------------------

using Words = std::vector<uint16_t>;

struct BitField {
    explicit BitField(const Record& record)
        : word(std::wcstoul(record.psKeyBitfieldWordIndex, nullptr, 10) - 1),
          low(std::wcstoul(record.psKeyBitfieldLowBit, nullptr, 10)),
          high(std::wcstoul(record.psKeyBitfieldHighBit, nullptr, 10)) {}

    bool isValid() const { return low <= high && high <= 15; }
    unsigned mask() const { return (2U << high) - (1U << low); }

    size_t word; ///< counted from 0
    size_t low;
    size_t high;
};

std::wstring wordText(const Record&, const Words& words) {
    return L"0x" + hexText(words.empty() ? 0 : words[0]);
}

void putWord(const Record& record, Words& words) {
    words = {static_cast<uint16_t>(BTSettingsUtils::numberOf(record.psKeyValue))};
}

std::wstring bitFieldText(const Record& record, const Words& words) {
    const BitField field(record);
    return L"0x" + hexText(field.word < words.size() ? (words[field.word] & field.mask()) >> field.low : 0);
}

void putBitField(const Record& record, Words& words) {
    const BitField field(record);
    if (field.word >= words.size()) return;
    const unsigned bits = (BTSettingsUtils::numberOf(record.psKeyValue) << field.low) & field.mask();
    words[field.word] = static_cast<uint16_t>((words[field.word] & ~field.mask()) | bits);
}

std::wstring packedText(const Record&, const Words& words) {
    std::wstring text;
    for (const uint16_t word : words)
        text += {static_cast<wchar_t>(word & 0xFF), static_cast<wchar_t>(word >> 8)};
    return text;
}

void putPacked(const Record& record, Words& words) {
    const std::wstring text = record.psKeyValue;
    for (size_t i = 0; i < text.size(); i += 2)
        words.push_back(static_cast<uint16_t>(text[i] | text[i + 1] << 8));
}

std::wstring plainText(const Record&, const Words& words) {
    return {words.begin(), words.end()};
}

void putPlain(const Record& record, Words& words) {
    words.assign(record.psKeyValue, record.psKeyValue + std::wcslen(record.psKeyValue));
}

/// The text's first character is the length word.
std::wstring countedText(const Record& record, const Words& words) {
    return plainText(record, words).substr(0, words.empty() ? 0 : words[0] + 1);
}

void putCounted(const Record& record, Words& words) {
    putPlain(record, words);
    if (words.empty())
        words = {0, 0};
    else
        words[0] = static_cast<uint16_t>(words.size() - 1);
}

// clang-format off
constexpr struct Format {
    std::wstring_view name;
    std::wstring (*text)(const Record&, const Words&);
    void (*put)(const Record&, Words&);
    bool isBitField = false; ///< `put` needs the key's current words
} kFormats[] = {
    {L"word",                     wordText,     putWord},
    {L"bitField",                 bitFieldText, putBitField, true},
    {L"littleEndianPackedString", packedText,   putPacked},
    {L"wordString",               plainText,    putPlain},
    {L"wordStringWithLength",     countedText,  putCounted},
};
// clang-format on

/// Returns null for an unknown format or an invalid bit field. Such a record must not reach the chip.
const Format* formatOf(const Record& record) {
    const Format* const format =
        std::ranges::find(kFormats, std::wstring_view(record.psKeyFormat), &Format::name);
    return format == std::end(kFormats) || (format->isBitField && !BitField(record).isValid()) ? nullptr
                                                                                               : format;
}

// --- The chip ----------------------------------------------------------------------------------------------

class Chip {
public:
    bool open(IFWUpdate* handler) {
        auto* const module = dynamic_cast<AlderPrivate*>(handler);
        return module && m_transport.openLocation(module->getLocationID());
    }
    bool read(const Record& record, Words& words) { return read(keyOf(record), words); }
    bool read(uint16_t key, Words& words) {
        if (!m_key.read(key, kReadStores, m_transport)) return false;
        words.assign(m_key.words.begin(), m_key.words.begin() + m_key.wordCount);
        return true;
    }
    bool write(const Record& record, const Words& words) {
        m_key.wordCount = static_cast<uint16_t>(std::min(words.size(), m_key.words.size()));
        std::copy_n(words.begin(), m_key.wordCount, m_key.words.begin());
        return m_key.write(keyOf(record), kWriteStores, m_transport);
    }
    bool hasAnswered() const { return m_key.wasAnswered(); }

    static uint16_t keyOf(const Record& record) {
        return static_cast<uint16_t>(std::wcstoul(record.psKeyAddr, nullptr, 16));
    }

private:
    Transport m_transport;
    xj::BlueCorePsKey m_key;
};

/// Returns true also for a record that it skips.
bool writeRecord(Chip& chip, const Record& record) {
    if (record.psKeyValSize != 0) {
        LOG_ERROR("Failed: PSKey BTDeviceSettingParams keyValSize value: %d is not 0 for write",
                  record.psKeyValSize);
        return true;
    }
    const Format* const format = formatOf(record);
    if (!format) return true;
    LOG_DEBUG("WritePStoreKey: name:%s address:%s value:%s format:%s words:%s",
              utf8(record.psKeyName).c_str(), utf8(record.psKeyAddr).c_str(), utf8(record.psKeyValue).c_str(),
              utf8(record.psKeyFormat).c_str(), utf8(record.psKeyWordLength).c_str());
    Words words;
    if (format->isBitField && !chip.read(record, words)) return false;
    format->put(record, words);
    return chip.write(record, words);
}

// --- The backup file ---------------------------------------------------------------------------------------

/// A key's words may be UTF-16 surrogates, which UTF-8 cannot hold. In the file they change places with the
/// private characters U+10D800 to U+10DFFF, so the same call serves both directions.
std::wstring exchangeSurrogates(std::wstring text) {
    constexpr wchar_t kPrivatePlane = 0x100000;
    for (wchar_t& letter : text)
        if (const wchar_t word = letter & ~kPrivatePlane; word >= 0xD800 && word <= 0xDFFF)
            letter ^= kPrivatePlane;
    return text;
}

struct BTDevicePSKey {
    template <typename Archive>
    void serialize(Archive& archive, unsigned) {
        const auto text = [&](const char* name, auto& field) {
            std::wstring value = exchangeSurrogates(field);
            Corvex::serializeText(archive, name, value);
            setTextField(field, exchangeSurrogates(value));
        };
        text("psKeyName", record.psKeyName);
        text("psKeyValue", record.psKeyValue);
        archive& boost::serialization::make_nvp("psKeyValSize", record.psKeyValSize);
        text("psKeyAddr", record.psKeyAddr);
        text("psKeyFormat", record.psKeyFormat);
        text("psKeyWordLength", record.psKeyWordLength);
        text("psKeyBitfieldWordIndex", record.psKeyBitfieldWordIndex);
        text("psKeyBitfieldLowBit", record.psKeyBitfieldLowBit);
        text("psKeyBitfieldHighBit", record.psKeyBitfieldHighBit);
        text("psFoundInKeyTableInHidMode", record.psFoundInKeyTableInHidMode);
    }

    Record record;
};

struct BTSettingsConfig {
    template <typename Archive>
    void serialize(Archive& archive, unsigned) {
        archive& BOOST_SERIALIZATION_NVP(pskeys);
    }

    std::vector<BTDevicePSKey> pskeys;
};

// --- The key map -------------------------------------------------------------------------------------------

DMResult GetPstoreLocation(uint32_t productId, int32_t version, std::string& path) {
    std::string folder, name;
    if (Corvex::PathUtils::getPstorePath(folder) != 0) {
        LOG_ERROR("Failed to get pstore location");
        return DM_RESULT_FAIL;
    }
    Corvex::PathUtils::getPstoreFilename(productId, version, name);
    path = folder + name;
    if (std::error_code error; std::filesystem::exists(path, error)) return DM_RESULT_SUCCESS;
    LOG_ERROR("PS key file is not found for device with pid: %x version: %x", productId, version);
    return DM_RESULT_NOT_FOUND;
}

Record recordOf(const PStoreSetting& setting) {
    Record record;
    setTextField(record.psKeyName, wide(setting.settingId));
    setTextField(record.psKeyAddr, hexText(setting.pskey.address));
    setTextField(record.psKeyFormat, wide(setting.pskey.storageFormat));
    setTextField(record.psKeyWordLength, std::to_wstring(setting.pskey.nWords));
    setTextField(record.psKeyBitfieldWordIndex, std::to_wstring(setting.wordN));
    setTextField(record.psKeyBitfieldLowBit, std::to_wstring(setting.lowBit));
    setTextField(record.psKeyBitfieldHighBit, std::to_wstring(setting.highBit));
    setTextField(record.psFoundInKeyTableInHidMode, setting.pskey.foundInKeyTableInHidMode ? L"1" : L"0");
    return record;
}

} // namespace

DMResult BTSettingsUtils::LoadPstoreConfig(uint32_t productId, int32_t version, Records& records,
                                           OptionNameValueMap& options) {
    std::string path;
    if (GetPstoreLocation(productId, version, path) != DM_RESULT_SUCCESS) {
        LOG_ERROR("Pstore config is not found");
        return DM_RESULT_FAIL;
    }
    const auto settings = SettingsConfigParser::parseXMLData(Corvex::readStoredFile(path).value_or(""));
    if (!settings) return DM_RESULT_SUCCESS;
    records.clear();
    for (const PStoreSetting& setting : *settings) {
        records.push_back(recordOf(setting));
        options[setting.settingId].insert(setting.idValues.begin(), setting.idValues.end());
    }
    return DM_RESULT_SUCCESS;
}

DMResult BTSettingsUtils::ReadPSKeyStore(std::span<Record> records, IFWUpdate* handler) {
    Chip chip;
    if (!chip.open(handler)) return DM_RESULT_FAIL;
    for (Record& record : records) {
        const Format* const format = formatOf(record);
        if (!format) continue;
        Words words;
        record.psKeyValSize = chip.read(record, words) ? 0 : 1;
        if (record.psKeyValSize != 0) continue;
        LOG_DEBUG("\tSuccess: TestEngine psRead() succeeded, reading %zu bytes", words.size());
        setTextField(record.psKeyValue, format->text(record, words).c_str());
    }
    return DM_RESULT_SUCCESS;
}

DMResult BTSettingsUtils::WritePSKeyStore(std::span<const Record> records, IFWUpdate* handler) {
    Chip chip;
    if (!chip.open(handler)) return DM_RESULT_FAIL;
    bool isAnswered = true;
    const auto isWritten = [&](const Record& record) {
        const bool isTaken = writeRecord(chip, record);
        isAnswered = isAnswered && (isTaken || chip.hasAnswered());
        return isTaken;
    };
    Records left(records.begin(), records.end());
    std::erase_if(left, isWritten);
    // A chip that has just restarted may refuse a key that it takes a moment later.
    for (int repeat = 0; repeat < kRepeats && isAnswered && !left.empty(); ++repeat) {
        Platform::sleepFor(1s);
        std::erase_if(left, isWritten);
    }
    return left.empty() ? DM_RESULT_SUCCESS : isAnswered ? DM_RESULT_NOT_SUPPORTED : DM_RESULT_FAIL;
}

std::string BTSettingsUtils::readAddress(const Records& records, IFWUpdate* handler) {
    Chip chip;
    Words words;
    if (std::ranges::count(records, kAddressKey, Chip::keyOf) != 0 || !chip.open(handler) ||
        !chip.read(kAddressKey, words))
        return {};
    std::string text;
    for (const uint16_t word : words)
        text += (text.empty() ? "" : ":") + longtostr(word, 16);
    return text;
}

bool BTSettingsUtils::wasRead(const Record& record) {
    return formatOf(record) && record.psKeyValSize == 0;
}

bool BTSettingsUtils::ReadPSKeyStoreFromFile(Records& records, const std::wstring& path) {
    records.clear();
    BTSettingsConfig config;
    if (!Corvex::Serializer<BTSettingsConfig>(path).Deserialize(config)) {
        LOG_ERROR("BTSettingsUtils:ReadPSKeyStoreFromFile: Deserialize failed");
        return false;
    }
    for (const BTDevicePSKey& key : config.pskeys)
        records.push_back(key.record);
    return true;
}

bool BTSettingsUtils::WritePSKeyStoreToFile(const Records& records, const std::wstring& path) {
    BTSettingsConfig config;
    for (const Record& record : records)
        config.pskeys.push_back({record});
    if (Corvex::Serializer<BTSettingsConfig>(path).Serialize(config)) return true;
    LOG_ERROR("BTSettingsUtils:WritePSKeyStoreToFile: Serialize failed");
    return false;
}

uint32_t BTSettingsUtils::numberOf(const std::wstring& value) {
    return static_cast<uint32_t>(std::wcstoul(value.c_str(), nullptr, value.starts_with(L"0x") ? 16 : 10));
}
