// The rows of the table of interrupted updates that need the simulated USB bus. This folder's program runs
// InterruptedUpdateTest.cpp over them in place of the others.

#include "tests/Firmware/AudioChip/ChipHeadset.h"
#include "tests/Support/Usb/SimulatedFlashChip.h"
#include "tests/Support/Usb/SimulatedPatchChip.h"

namespace {

constexpr PID_T kProduct = 0xC02F;

InterruptedUpdate patchChip(int type, std::vector<size_t> cuts) {
    const auto make = [type](const PlayOptions& options) {
        const auto chip = std::make_shared<SimulatedPatchChip>(type);
        return std::make_unique<ChipHeadset>(options, chip, [chip] { return chip->eepromAt(0x200, 40); });
    };
    const auto archive =
        UpdateArchive::of(kProduct, {
                                        {"usb", SimulatedPatchChip::samplePatch(type), "", ".ptc"}
    });
    return {"AudioChip" + std::to_string(type),    kProduct,       make, archive,
            SimulatedPatchChip::sampleBytes(type), std::move(cuts)};
}

InterruptedUpdate flashChip(std::vector<size_t> cuts) {
    const auto make = [](const PlayOptions& options) {
        const auto chip = std::make_shared<SimulatedFlashChip>();
        return std::make_unique<ChipHeadset>(options, chip, [chip] { return chip->runningFirmware(); });
    };
    const UpdateArchive::Component image{"usb", FlashImage::sample(1).text(), "", ".sfs"};
    return {"AudioChip8",   kProduct, make, UpdateArchive::of(kProduct, {image}), FlashImage::firmware(1),
            std::move(cuts)};
}

} // namespace

std::vector<InterruptedUpdate> interruptedUpdates() {
    return {
        // The probe, a record and the end.
        patchChip(2, {3, 76, 80}),
        // The mark "invalid", a middle byte and the mark "valid".
        patchChip(3, {121, 162, 203}),
        // The idle partition, and the old header after the new one has become valid.
        flashChip({650, 1900}),
    };
}
