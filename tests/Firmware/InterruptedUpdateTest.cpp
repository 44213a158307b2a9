// The table of interrupted updates, with a row for each handler on the HID bus.

#include "tests/Support/DectImages.h"
#include "tests/Support/InterruptedUpdates.h"
#include "tools/virtual-headset/BC5Device.h"
#include "tools/virtual-headset/CsrHidDevice.h"
#include "tools/virtual-headset/MirrowDevice.h"
#include "tools/virtual-headset/PnxDevice.h"
#include "tools/virtual-headset/TavikDevice.h"
#include "tools/virtual-headset/TiDevice.h"
#include "tools/virtual-headset/TuningDevice.h"
#include "tools/virtual-headset/UpdatableWqDevice.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace {

template <typename Device>
std::unique_ptr<UpdatableDevice> make(const PlayOptions& options) {
    return std::make_unique<Device>(options);
}

// clang-format off
InterruptedUpdate tavik() {
    const std::string hex = ":020000000102FB\n:020002000304F5\n:020004000506EF\n";
    // The switch, the init command, three lines and the finish command.
    return {"Tavik", 0xAD03, make<TavikDevice>, UpdateArchive::of(0xAD03, {{"usb", hex}}),
            {1, 2, 3, 4, 5, 6}, {1, 2, 3, 4, 5, 6}};
}

InterruptedUpdate dect(const char* name, PID_T pid, DectDevice::Kind kind, std::vector<size_t> cuts) {
    const DectImages::Block block{DectDevice::kFlashStart, DectImages::pattern(192)};
    const UpdateArchive::Component component{"base", DectImages::firmware({block}), "", ".fwu"};
    const auto makeDevice = [kind](const PlayOptions& options) {
        return std::make_unique<DectDevice>(options, kind);
    };
    return {name, pid, makeDevice, UpdateArchive::of(pid, {component}), block.data, std::move(cuts), 60};
}

/// Enabling, the grant, the ranges, the first, a middle and the last fragment, and the last checksum.
InterruptedUpdate marivoBase() {
    return dect("MarivoBase", 0xAC01, DectDevice::Kind::Base, {1, 3, 4, 5, 8, 10, 13});
}

/// The grant, which is the switch; in the loader enabling, the ranges, two fragments and the last checksum.
InterruptedUpdate venlo() {
    return dect("Venlo", 0xCA01, DectDevice::Kind::Venlo, {3, 4, 7, 8, 13, 16});
}

/// An image of 1,100 bytes for a headset by cable or behind a base. `cuts` count the steps of `WqStorage`.
InterruptedUpdate byFileTransfer(const char* name, PID_T pid, bool isBehindBase, const std::string& type,
                                 std::vector<size_t> cuts) {
    std::string image;
    while (image.size() < 1100)
        image += static_cast<char>(image.size() % 251);
    const auto makeDevice = [=](PlayOptions options) {
        using VirtualWq::Model;
        if (isBehindBase) options.headsetProductId = std::exchange(options.productId, 0x0C18);
        return std::make_unique<VirtualWq::UpdatableWqDevice>(options,
                                                              isBehindBase ? Model::base() : Model::corded());
    };
    std::string keys = R"("transport": "wqftp", "version": "1.2")";
    if (type == "lang") keys += R"(, "languageId": "0x407")";
    const UpdateArchive::Component component{type, image, keys};
    return {name, pid, makeDevice, UpdateArchive::of(pid, {component}), {image.begin(), image.end()}, cuts, 20};
}

InterruptedUpdate pnx() {
    const UpdatableDevice::Bytes image(3 * 2048, 2);
    // The switch, three blocks and the closing report.
    return {"Pnx", 0xAA0A, make<PnxDevice>, UpdateArchive::of(0xAA0A, {{"usb", {image.begin(), image.end()}}}),
            image, {1, 2, 3, 4, 5}, 20};
}

InterruptedUpdate bc5() {
    // The initialise command, three blocks and the finalise command.
    return {"BC5", 0xAC01, make<BC5Device>, UpdateArchive::of(0xAC01, {{"bc5", std::string(77, 2)}}),
            UpdatableDevice::Bytes(61, 2), {1, 2, 3, 4, 5}};
}

InterruptedUpdate tuning() {
    const std::string file = "SetNvs 1A0 2 01 02\nSetNvs 20B 2 03 04\n";
    // After the questions before the start: the one for the headset, an audio setting, the first write and its
    // read-back, the last write, the version and the completion.
    return {"Tuning", 0xAC01, make<TuningDevice>, UpdateArchive::of(0xAC01, {{"tuning", file}}),
            {1, 2, 3, 4}, {5, 7, 11, 12, 13, 15, 17}};
}

InterruptedUpdate mirrow() {
    const std::string file = "\1Dab\4" "\1Dcd\4" "\1E\4";
    // The question for the version, the switch, the greeting and three records.
    return {"Mirrow", 0x1200, make<MirrowDevice>, UpdateArchive::of(0x1200, {{"usb", file}}),
            {'a', 'b', 'c', 'd'}, {1, 3, 4, 5, 6, 7}};
}

InterruptedUpdate birch() {
    // Leave, enter, prepare, three blocks and the restart. No version is compared for this type.
    return {"Birch", 0xAF0A, make<TiDevice>, UpdateArchive::of(0xAF0A, {{"dcx", std::string(120, 2)}}),
            UpdatableDevice::Bytes(120, 2), {2, 3, 4, 5, 6, 7}, 20};
}

InterruptedUpdate hazel() {
    UpdatableDevice::Bytes file = {0, 0, 1, 0, 2, 0, 3, 0, 10, 0, 4, 0};
    file.resize(16 + 20, 9);
    // Clear, the header, three blocks, the checksum and the directory entry.
    return {"Hazel", 0xAF0A, make<TiDevice>, UpdateArchive::of(0xAF0A, {{"tuning", {file.begin(), file.end()}}}),
            file, {1, 2, 3, 5, 6, 7}, 20};
}

InterruptedUpdate cedar() {
    // The switch, the beginning, two blocks, the end and the restart. After that the device shows the version,
    // but has not copied the image yet.
    const UpdateArchive::Component component{"usb", std::string(100, 2), R"("version": "202")"};
    return {"Cedar", 0x0127, make<CsrHidDevice>, UpdateArchive::of(0x0127, {component}),
            UpdatableDevice::Bytes(100, 2), {1, 2, 4, 5, 6}, 10, CSR_HID_DFU_STAND_IN};
}
// clang-format on

/// The first run is asked for German, and its recovery knows that.
InterruptedUpdate cedarInGerman() {
    const std::vector<UpdateArchive::Component> images{
        {"usb", std::string(100, 1), R"("languageId": "0x409")"},
        {"usb", std::string(100, 2), R"("languageId": "0x407")"}};
    return {"CedarInGerman",
            0x0127,
            make<CsrHidDevice>,
            UpdateArchive::of(0x0127, images),
            UpdatableDevice::Bytes(100, 2),
            {4},
            10,
            CSR_HID_DFU_STAND_IN,
            "0x407"};
}

std::vector<InterruptedUpdate> interruptedUpdates() {
    return {
        tavik(),
        pnx(),
        bc5(),
        tuning(),
        mirrow(),
        // Open, three blocks, close, and after the restart open for reading and close.
        byFileTransfer("HeatherByCable", 0x0154, false, "bt", {1, 3, 5, 6}),
        byFileTransfer("HeatherOverTheAir", 0x015C, true, "bt", {2, 4, 5}),
        // Remove, restart, target, open, eleven blocks, checksum, close, remove, mount and restart.
        byFileTransfer("JuniperByCable", 0x0130, false, "lang", {2, 4, 14, 17, 19}),
        byFileTransfer("JuniperOverTheAir", 0x0140, true, "lang", {1, 5, 15, 16, 20}),
        marivoBase(),
        venlo(),
        birch(),
        hazel(),
        cedar(),
        cedarInGerman(),
    };
}

using InterruptedUpdateTest = testing::TestWithParam<UpdateCut>;

TEST_P(InterruptedUpdateTest, NeverSaysDoneWithoutTheImageAndTheNextRunFinishes) {
    interruptAndFinish(GetParam(), UPDATE_DRIVER);
}

INSTANTIATE_TEST_SUITE_P(Handlers, InterruptedUpdateTest, testing::ValuesIn(cutsOf(interruptedUpdates())),
                         testing::PrintToStringParamName());

} // namespace
