#include "Protocols/CxAudioHidLib/PlainFunctions.h"

#include "Protocols/CxAudioHidLib/CxAudioHidDevFactory.h"

#include <string_view>

namespace CxAudio {
namespace {

template <typename Result>
Result refusalOf([[maybe_unused]] std::string_view operation) {
    if constexpr (std::is_same_v<Result, Status>)
        return Status::InvalidInterface;
    else if constexpr (std::is_same_v<Result, const char*>)
        return "";
    else if constexpr (std::is_same_v<Result, uint32_t>)
        return operation == "PropertyGet" ? kUnknown : 0;
    else
        return {};
}

} // namespace

#define CX_DEFINE(Result, name, parameters, arguments)                                                       \
    Result ICxAudioHidDev_##name CX_WITH_DEVICE parameters {                                                 \
        return CxAudioHidDevIsValidInterface(device) ? device->name arguments : refusalOf<Result>(#name);    \
    }
CX_PLAIN_FUNCTIONS(CX_DEFINE)

Status ICxAudioHidDev_DeviceGetMemoryDescriptionString(MemoryType type, ICxAudioHidDev* device, char* buffer,
                                                       uint32_t length) {
    return CxAudioHidDevIsValidInterface(device) ? device->DeviceGetDescriptionString(type, buffer, length)
                                                 : Status::InvalidInterface;
}

} // namespace CxAudio
