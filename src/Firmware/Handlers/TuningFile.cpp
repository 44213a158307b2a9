#include "Firmware/Handlers/TuningFile.h"

#include "Base/Tokenizer.h"

#include <boost/algorithm/string/predicate.hpp>

#include <cstdlib>

namespace {

constexpr const char* kKeyword = "SetNvs";
constexpr const char* kLeadingWords[] = {"@%PTMAIL%", kKeyword, "%PTMAILOPTIONS%"};
constexpr size_t kLeastTokens = 5;

unsigned long numberOf(const std::string& token) {
    return std::strtoul(token.c_str(), nullptr, 16);
}

bool save_bytes(const std::vector<std::string>& tokens, std::map<uint16_t, uint8_t>& bytes) {
    auto token = tokens.begin();
    for (const char* const word : kLeadingWords)
        if (boost::iequals(*token, word)) ++token;
    auto address = static_cast<uint16_t>(numberOf(*token++));
    const auto count = static_cast<uint8_t>(numberOf(*token++));
    if (count > tokens.end() - token) return false;
    for (int index = 0; index < count; ++index)
        bytes[address++] = static_cast<uint8_t>(numberOf(*token++));
    return true;
}

} // namespace

std::optional<TuningFile> TuningFile::parse(const std::string& text) {
    if (!boost::icontains(text, kKeyword)) return std::nullopt;
    TuningFile file;
    for (const std::string& line : Tokenize(text, "\n")) {
        if (!boost::icontains(line, kKeyword)) continue;
        const std::vector<std::string> tokens = Tokenize(line, " \t\r\v\f");
        if (tokens.size() >= kLeastTokens && !save_bytes(tokens, file.bytes)) return std::nullopt;
    }
    uint16_t address = kVersionAddress;
    for (uint8_t& value : file.version.values)
        if (const auto entry = file.bytes.extract(address++)) value = entry.mapped();
    return file;
}

std::vector<TuningFile::Run> TuningFile::runs(size_t longest) const {
    std::vector<Run> runs;
    for (const auto& [address, value] : bytes) {
        const bool goesOn = !runs.empty() && runs.back().values.size() < longest &&
                            runs.back().address + runs.back().values.size() == address;
        if (!goesOn) runs.push_back({address, {}});
        runs.back().values.push_back(value);
    }
    return runs;
}
