#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

namespace Corvex {

/// A small file of name=value lines, read once. "#" and ";" begin comments; nothing is trimmed. Without the
/// file every look-up gives its default.
class PropertyFile {
public:
    explicit PropertyFile(const std::string& path);

    /// Returns the value as a `T`, and `fallback` only when the name is absent. A bool is true for the text
    /// "true", and false for any other.
    template <typename T>
    T read(const std::string& name, const T& fallback) const;
    /// Returns `fallback` followed by the value's comma-separated hexadecimal numbers.
    std::vector<int32_t> read(const std::string& name, const std::vector<int32_t>& fallback) const;

    /// Extracts a std::string (the first word) or a bool. Returns 0 when text is left behind what was
    /// extracted. Returns -1 when the name is absent, the extraction fails, or it reaches the end of the
    /// text.
    template <typename T>
    int32_t parse(const std::string& name, T& value) const;

    std::vector<std::string> properties() const;

private:
    std::unordered_map<std::string, std::string> m_values;
};

} // namespace Corvex
