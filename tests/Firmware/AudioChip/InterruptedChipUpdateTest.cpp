// The rows of the table of interrupted updates that need the simulated USB bus.

#include "tests/Firmware/AudioChip/ChipHeadset.h"
#include "tests/Support/InterruptedUpdates.h"
#include "tests/Support/Usb/SimulatedFlashChip.h"
#include "tests/Support/Usb/SimulatedPatchChip.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

namespace {

constexpr PID_T kProduct = 0xC02F;

InterruptedUpdate patchChip(int type, std::vector<size_t> cuts) {
    const auto make = [type](const PlayOptions& options) {
        const auto chip = std::make_shared<SimulatedPatchChip>(type);
        return std::make_unique<ChipHeadset>(options, chip, [chip] { return chip->eepromAt(0x200, 40); });
    };
    const UpdateArchive::Component patch{"usb", SimulatedPatchChip::samplePatch(type), "", ".ptc"};
    const std::string name = "AudioChip" + std::to_string(type);
    const UpdateArchive archive = UpdateArchive::of(kProduct, {patch});
    return {name, kProduct, make, archive, SimulatedPatchChip::sampleBytes(type), std::move(cuts)};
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

using InterruptedUpdateTest = testing::TestWithParam<UpdateCut>;

TEST_P(InterruptedUpdateTest, NeverSaysDoneWithoutTheImageAndTheNextRunFinishes) {
    interruptAndFinish(GetParam(), UPDATE_DRIVER);
}

INSTANTIATE_TEST_SUITE_P(Handlers, InterruptedUpdateTest, testing::ValuesIn(cutsOf(interruptedUpdates())),
                         testing::PrintToStringParamName());

} // namespace
