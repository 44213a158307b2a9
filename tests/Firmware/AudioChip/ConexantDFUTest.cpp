#include "Firmware/Handlers/ConexantDFU.h"
#include "Api/Devices/DevicePath.h"
#include "Base/TypeConverter.h"
#include "Firmware/Manager/DFUDevice.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tests/Support/Usb/SimulatedFlashChip.h"
#include "tests/Support/Usb/SimulatedPatchChip.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <memory>

namespace {

using testing::ElementsAre;
using Chip = SimulatedPatchChip;

constexpr PID_T kProduct = 0xC053;

class ConexantDFUTest : public testing::Test, private IFWUEventsCallback {
protected:
    void SetUp() override {
        chip->productId = kProduct;
        chip->hidSocket = onTheVirtualBus(kProduct).socketPath;
        bus.plug(chip);
    }

    std::wstring waitForHeadset() {
        std::wstring path;
        EXPECT_TRUE(eventually(
            [&] { return !(path = DFUHelper::DFUDevice::detail::GetUsbDevPath(kProduct)).empty(); }));
        return path;
    }

    /// Runs a handler of its own for the headset at the path, and returns its last message.
    std::wstring run(const std::string& name, const std::string& content, const std::wstring& path) {
        const std::string file = std::filesystem::temp_directory_path() / name;
        std::ofstream(file) << content;
        auto* const handler =
            new ConexantDFU(path, std::filesystem::path(file).wstring(), updates.devices.manager);
        m_end = {};
        handler->registerCallback(this);
        handler->Start();
        const std::wstring message = m_end.get_future().get();
        handler->Release();
        EXPECT_TRUE(chip->claimed().empty());
        return message;
    }
    std::wstring run(const std::string& name, const std::string& content) {
        return run(name, content, waitForHeadset());
    }

    SimulatedUsbBus bus;
    FirmwareUpdates updates;
    const std::shared_ptr<Chip> chip = std::make_shared<Chip>(2);

private:
    void onDFUProgress(const FWUEventArgs& event) override {
        if (event.status == FWU_STATUS_ERROR || event.status == FWU_STATUS_COMPLETED)
            m_end.set_value(event.message);
    }

    std::promise<std::wstring> m_end;
};

TEST_F(ConexantDFUTest, WritesTheChosenLanguageFromAnArchiveAndGivesTheHeadsetBack) {
    waitForHeadset();
    const auto archive =
        UpdateArchive::of(kProduct, {{"usb", "not for this user", R"("languageId": "0x409")", ".ptc"},
                                     {"usb", Chip::samplePatch(2), R"("languageId": "0x407")", ".PTC"}});
    ASSERT_EQ(updates.request(kProduct, archive.write(),
                              {.settings = {DFUParam::make(DFUParam::kLanguageId, L"0x407")}}),
              kUpdateStarted);

    // The second "100" is the manager's, for the finished component.
    EXPECT_THAT(updates.recorder.takeRun(), ElementsAre("started C053 0", "80", "100", "100", "done"));
    EXPECT_EQ(chip->eepromAt(0x200, 40), Chip::sampleBytes(2));
    EXPECT_EQ(chip->unpreparedWrites, 0u);
    EXPECT_EQ(chip->registers[0x1000], 0);
    EXPECT_TRUE(chip->claimed().empty());
    waitForHeadset();
}

TEST_F(ConexantDFUTest, WritesAFlashImageOnlyIntoAChipWithAFlash) {
    const std::string image = FlashImage::sample(1).text();
    EXPECT_EQ(run("image.sfs", image), L"Firmware update failed: Error status: 2");
    EXPECT_EQ(chip->eepromWrites, 0u);
    chip->unplug();

    constexpr PID_T kFlashProduct = 0xC02F;
    const auto flashChip = std::make_shared<SimulatedFlashChip>();
    flashChip->hidSocket = chip->hidSocket;
    bus.plug(flashChip, 3);
    const auto isListed = [] { return !DFUHelper::DFUDevice::detail::GetUsbDevPath(kFlashProduct).empty(); };
    ASSERT_TRUE(eventually(isListed));
    const UpdateArchive::Component component{"usb", image, "", ".sfs"};
    ASSERT_EQ(updates.request(kFlashProduct, UpdateArchive::of(kFlashProduct, {component})), kUpdateStarted);

    EXPECT_THAT(updates.recorder.takeRun(), ElementsAre("started C02F 0", "12", "25", "37", "50", "62", "75",
                                                        "87", "100", "100", "done"));
    EXPECT_EQ(flashChip->runningFirmware(), FlashImage::firmware(1));
    EXPECT_TRUE(flashChip->isProtected && flashChip->bufferSize == 0 && flashChip->claimed().empty());
    EXPECT_TRUE(eventually(isListed));
}

TEST_F(ConexantDFUTest, OfTwoHeadsetsOfOneProductItWritesTheOneAtItsPath) {
    const std::wstring first = waitForHeadset();
    const auto second = std::make_shared<Chip>(2);
    second->productId = kProduct;
    second->hidSocket = chip->hidSocket;
    bus.plug(second, 3);
    std::vector<std::wstring> paths;
    const auto isSecond = [&](const std::wstring& path) {
        IDevice* device = nullptr;
        updates.devices.manager->getDevice(path.c_str(), &device);
        return OwnedDevice(device) && path != first;
    };
    ASSERT_TRUE(eventually([&] {
        paths = hidal_get_all_paths();
        return std::erase_if(paths, std::not_fn(isSecond)), paths.size() == 1;
    }));

    EXPECT_EQ(run("good.ptc", Chip::samplePatch(2), paths.front()), L"Firmware update completed.");
    EXPECT_EQ(second->eepromAt(0x200, 40), Chip::sampleBytes(2));
    EXPECT_EQ(chip->eepromWrites, 0u);
}

TEST_F(ConexantDFUTest, NamesTheStatusOfAFailureAndSucceedsAfterwards) {
    const std::wstring failed = L"Firmware update failed: Error status: ";
    EXPECT_EQ(run("firmware.bin", Chip::samplePatch(2)), failed + L"30");
    EXPECT_EQ(run("empty.ptc", "S70500000000FA\n"), failed + L"30");
    EXPECT_EQ(run("other.ptc", Chip::samplePatch(5)), failed + L"32");
    EXPECT_EQ(chip->eepromWrites, 0u);

    chip->onReport = [this](size_t, bool isOutput) {
        return isOutput && chip->eepromWrites != 0 ? Chip::Reply::Stall : Chip::Reply::Done;
    };
    EXPECT_EQ(run("good.ptc", Chip::samplePatch(2)), failed + L"25");
    chip->onReport = {};
    EXPECT_EQ(run("good.ptc", Chip::samplePatch(2)), L"Firmware update completed.");
}

} // namespace
