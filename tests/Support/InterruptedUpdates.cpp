#include "tests/Support/InterruptedUpdates.h"

#include "tools/virtual-headset/TavikDevice.h"

namespace {

template <typename Device>
std::unique_ptr<UpdatableDevice> make(const PlayOptions& options) {
    return std::make_unique<Device>(options);
}

InterruptedUpdate tavik() {
    const std::string hex = ":020000000102FB\n:020002000304F5\n:020004000506EF\n";
    // The switch, the init command, three lines and the finish command.
    return {
        "Tavik",
        0xAD03,
        make<TavikDevice>,
        UpdateArchive::of(0xAD03, {{"usb", hex}}
         ),
        { 1, 2, 3, 4, 5, 6},
        {           1, 2, 3, 4, 5, 6}
    };
}

} // namespace

std::vector<InterruptedUpdate> interruptedUpdates() {
    return {
        tavik(),
    };
}
