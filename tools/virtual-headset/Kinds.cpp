#include "tools/virtual-headset/Kinds.h"

#include "tools/virtual-headset/Headset.h"

namespace {

template <typename Device>
std::unique_ptr<PlayedDevice> make(const PlayOptions& options) {
    return std::make_unique<Device>(options);
}

// clang-format off
constexpr Kind kKinds[] = {
    {"headset",   0x0C10, make<Headset>,             "a first-generation headset with a charging stand"},
};
// clang-format on

} // namespace

std::span<const Kind> kinds() {
    return kKinds;
}
