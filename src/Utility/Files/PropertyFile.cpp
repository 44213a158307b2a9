#include "Utility/Files/PropertyFile.h"

#include "Base/Tokenizer.h"

#include <cstdlib>
#include <fstream>
#include <sstream>

namespace Corvex {

PropertyFile::PropertyFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    for (std::string line; std::getline(file, line);) {
        const std::vector<std::string> pair = Tokenize(line.substr(0, line.find_first_of("#;")), "=");
        if (pair.size() == 1) m_values[pair[0]].clear();
        if (pair.size() == 2) m_values[pair[0]] = pair[1];
    }
}

template <typename T>
int32_t PropertyFile::parse(const std::string& name, T& value) const {
    const auto found = m_values.find(name);
    if (found == m_values.end()) return -1;
    std::istringstream text(found->second);
    text.imbue(std::locale::classic());
    value = T();
    text >> std::boolalpha >> value;
    return text.good() ? 0 : -1;
}

template <typename T>
T PropertyFile::read(const std::string& name, const T& fallback) const {
    T value = fallback;
    parse(name, value);
    return value;
}

template int32_t PropertyFile::parse(const std::string& name, std::string& value) const;
template int32_t PropertyFile::parse(const std::string& name, bool& value) const;
template bool PropertyFile::read(const std::string& name, const bool& fallback) const;
template std::string PropertyFile::read(const std::string& name, const std::string& fallback) const;

std::vector<int32_t> PropertyFile::read(const std::string& name, const std::vector<int32_t>& fallback) const {
    std::vector<int32_t> numbers = fallback;
    std::string list;
    parse(name, list);
    for (const std::string& number : Tokenize(list, ",")) {
        numbers.push_back(static_cast<int32_t>(std::strtoull(number.c_str(), nullptr, 16)));
    }
    return numbers;
}

std::vector<std::string> PropertyFile::properties() const {
    std::vector<std::string> names;
    for (const auto& [name, value] : m_values)
        names.push_back(name);
    return names;
}

} // namespace Corvex
