#include "Base/Tokenizer.h"

namespace {

template <typename Text>
std::vector<Text> TTokenize(const Text& text, const Text& delimiters) {
    std::vector<Text> pieces;
    for (size_t begin = text.find_first_not_of(delimiters); begin != Text::npos;) {
        const size_t end = text.find_first_of(delimiters, begin);
        pieces.push_back(text.substr(begin, end - begin));
        begin = text.find_first_not_of(delimiters, end);
    }
    return pieces;
}

} // namespace

std::vector<std::string> Tokenize(const std::string& text, const std::string& delimiters) {
    return TTokenize(text, delimiters);
}

std::vector<std::wstring> Tokenize(const std::wstring& text, const std::wstring& delimiters) {
    return TTokenize(text, delimiters);
}

std::int32_t TokenizeVersion(std::int32_t& major, std::int32_t& minor, std::int32_t& revision,
                             std::int32_t& build, const std::string& version) {
    const std::vector<std::string> pieces = Tokenize(version, ".");
    if (pieces.size() != 4) return -1;
    major = std::stoi(pieces[0]);
    minor = std::stoi(pieces[1]);
    revision = std::stoi(pieces[2]);
    build = std::stoi(pieces[3]);
    return 0;
}
