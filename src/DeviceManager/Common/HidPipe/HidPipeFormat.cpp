#include "DeviceManager/Common/HidPipe/HidPipeFormat.h"

std::wstring HidPipe::readText(const uint8_t* bytes, size_t length) {
    std::wstring text;
    for (size_t i = 0; i + 1 < length; i += 2)
        text += static_cast<wchar_t>(bytes[i] | bytes[i + 1] << 8);
    return text;
}
