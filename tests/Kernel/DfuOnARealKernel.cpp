// libusb and the DFU engine, checked by an independent program.
#include "Protocols/UsbDfu/DfuEngine.h"
#include "Utility/Files/ArchiveUtils.h"
#include "tests/Kernel/Guest.h"
#include "tests/Kernel/UsbGadget.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/Usb/SimulatedDfuDevice.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace {

/// The simulated Bluetooth module as a gadget. It leaves and comes back when a reset changes its mode.
class DfuGadget {
public:
    DfuGadget() {
        m_module->attributes &= ~kDetachesByItself;
        arriveAnew();
    }

    /// A gadget cannot tell a reset from the choice of an alternate setting, which dfu-util makes.
    std::atomic<bool> ignoresResets = false;

private:
    static constexpr uint8_t kDetachesByItself = 8;
    static constexpr size_t kConfigurationHeadLength = 9;

    void arriveAnew() {
        m_gadget.reset();
        m_connection = m_module->connectDirectly();
        const Platform::UsbDeviceInfo& info = m_connection->info();
        const UsbGadget::Bytes& configuration = info.configurations.at(0).descriptors;
        m_gadget.emplace(
            UsbGadget::Description{info.vendorId,
                                   info.productId,
                                   info.release,
                                   "Module",
                                   "1",
                                   {configuration.begin() + kConfigurationHeadLength, configuration.end()}},
            UsbGadget::Handlers{std::bind_front(&DfuGadget::control, this), [this] { reset(); }});
    }

    bool control(const Platform::UsbSetup& setup, UsbGadget::Bytes& data) {
        const int length = m_connection->control(setup, data, {});
        data.resize(std::max(length, 0));
        return length >= 0;
    }

    void reset() {
        if (ignoresResets) return;
        const SimulatedDfuDevice::Mode before = m_module->mode;
        m_connection->reset();
        if (m_module->mode != before) m_restarts.post([this] { arriveAnew(); });
    }

    const std::shared_ptr<SimulatedDfuDevice> m_module =
        std::make_shared<SimulatedDfuDevice>(SimulatedDfuDevice::Mode::RunTime);
    std::unique_ptr<Platform::UsbConnection> m_connection;
    std::optional<UsbGadget> m_gadget;
    Platform::SerialQueue m_restarts{"Restarts"};
};

TEST(Dfu, ADownloadDetachesAndReturnsAndIsReadBack) {
    constexpr uint32_t kLocation = 0x01100000;
    DfuGadget module;
    ASSERT_TRUE(patiently(
        [] { return runAsUser("dfu-util --list").output.find("Found Runtime") != std::string::npos; }));

    std::string image;
    for (int number = 0; number < 1000; ++number)
        image += static_cast<char>(number % 251);
    xj::DfuFirmware firmware;
    firmware.setData(image.data(), image.size());
    xj::DfuEngine engine;
    engine.setTimeout(60000, 60000);
    ASSERT_EQ(engine.open(kLocation), kDfuResultOk);
    ASSERT_EQ(engine.detach(), kDfuResultOk);
    EXPECT_EQ(engine.download(firmware), kDfuResultOk);
    ASSERT_EQ(engine.restart(), kDfuResultOk);
    xj::DfuEngine::DeviceInfo info;
    EXPECT_TRUE(patiently([&] { return engine.probe(info, 1000) == kDfuResultOk && info.runMode; }));

    ASSERT_EQ(engine.detach(), kDfuResultOk);
    module.ignoresResets = true;
    run("udevadm settle");
    const CommandResult upload = runAsUser("dfu-util --device 047f:0106 --upload /tmp/image 2>&1");
    EXPECT_EQ(upload.exitCode, 0) << upload.output;
    EXPECT_TRUE(Corvex::ArchiveUtils::getFileContents("/tmp/image") == image);
}

} // namespace
