#include "tools/virtual-headset/Kinds.h"

#include "tools/virtual-headset/Headset.h"
#include "tools/virtual-headset/SecondGenerationDevice.h"
#include "tools/virtual-headset/TavikDevice.h"
#include "tools/virtual-headset/TiDevice.h"
#include "tools/virtual-headset/UpdatableWqDevice.h"

namespace {

template <typename Device>
std::unique_ptr<PlayedDevice> make(const PlayOptions& options) {
    return std::make_unique<Device>(options);
}

using VirtualWq::Model;

template <Model (*model)()>
std::unique_ptr<PlayedDevice> makeWq(const PlayOptions& options) {
    using Device = VirtualWq::SecondGenerationDevice;
    return std::make_unique<Device>(options, model(), Device::Observer{});
}

template <Model (*model)()>
std::unique_ptr<PlayedDevice> makeOta(const PlayOptions& options) {
    return std::make_unique<VirtualWq::UpdatableWqDevice>(options, model());
}

// clang-format off
constexpr Kind kKinds[] = {
    {"headset",   0x0C10, make<Headset>,             "a first-generation headset with a charging stand"},
    {"corded2",   0x0C17, makeOta<Model::corded>,    "a second-generation corded headset"},
    {"base2",     0x0C18, makeOta<Model::base>,      "a wireless base with three lines, a headset and a mobile phone"},
    {"display2",  0x0C16, makeWq<Model::display>,    "a second-generation speakerphone with display and dial pad"},
    {"updatable", 0xAD03, make<TavikDevice>,         "a corded device that takes the update of tools/make-sample-archive"},
    {"thalor",    0xAF0A, make<TiDevice>,            "a device that takes firmware over its HID pipe, and tuning files"},
};
// clang-format on

} // namespace

std::span<const Kind> kinds() {
    return kKinds;
}
