#include "DeviceManager/Common/VersionText.h"

#include <algorithm>
#include <cwchar>
#include <iterator>

std::wstring hexadecimal(uint32_t number, int digits) {
    wchar_t text[16] = {};
    std::swprintf(text, std::size(text), L"%0*x", digits, number);
    return text;
}

std::wstring packedVersion(const std::vector<uint8_t>& bytes, VersionType type) {
    const size_t first = type == VERSION_TYPE_REMOTE ? 3 : 0;
    if ((type != VERSION_TYPE_BASE && type != VERSION_TYPE_REMOTE) || bytes.size() * 2 < first + 3) return {};
    const auto number = [&](size_t i) {
        return std::to_wstring(i % 2 ? bytes[i / 2] & 0x0F : bytes[i / 2] >> 4);
    };
    return number(first) + L"." + number(first + 1) + L"." + number(first + 2);
}

DMResult copyText(const std::wstring& text, wchar_t* buffer, uint32_t length, DMResult tooLong) {
    if (!buffer) return DM_RESULT_ILLEGAL_ARGUMENT;
    if (text.size() >= length) return tooLong;
    std::copy_n(text.c_str(), text.size() + 1, buffer);
    return DM_RESULT_SUCCESS;
}
