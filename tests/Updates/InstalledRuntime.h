#pragma once

#include "Api/TesselRuntime.h"
#include "Api/Updates/ScheduledUpdates.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Portico/Clock.h"
#include "Updates/UpdateCoordinator/UpdateCoordinator.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FirmwareUpdates.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

/// The framework, installed in a home folder of its own and not started yet.
class InstalledRuntime {
public:
    explicit InstalledRuntime(int clockFactor) : m_fast(clockFactor) {
        std::filesystem::create_directories(resources);
        std::filesystem::copy_file(std::filesystem::path(__FILE__).parent_path() /
                                       "../../Resources/CorvexDevices.xml",
                                   resources / "CorvexDevices.xml");
        std::ofstream(resources / "Tessel.config") << R"({"clientMode": "XQ", "tenantId": "t"})";
    }
    ~InstalledRuntime() { ShutDownTesselRuntime(); }

    /// Starts it in the desktop role, and returns its coordinator.
    UpdateCoordinator& startDesktop() {
        const std::filesystem::path temporary = Corvex::getAppTemporaryFolderUrl();
        SetAtriumRunningMode();
        InitTesselRuntime();
        InitTesselSupportModules();
        EXPECT_FALSE(std::filesystem::exists(temporary)) << "the start clears it";
        IUpdateHandler* handler = nullptr;
        getUpdateCoordinator(&handler);
        return dynamic_cast<UpdateCoordinator&>(*handler);
    }
    /// Returns when the device manager lists the product or its bootloader.
    static void plug(PlayedDevice& device, PID_T pid) {
        plugWhenPossible(device);
        EXPECT_TRUE(eventually([&] { return !DFUHelper::DFUDevice::detail::GetUsbDevPath(pid).empty(); }));
    }

    const TemporaryHome home{TemporaryHome::Tmp::Own};
    const std::filesystem::path bundle = home.path() / "Corvex Atrium";
    const std::filesystem::path resources = bundle / "Contents/Frameworks/Tesselkit.framework/Resources";

private:
    const Corvex::InstalledProgram m_program{bundle};
    const Platform::FasterClock m_fast;
    const VirtualBus m_bus;
};

inline std::string contentOf(const std::filesystem::path& file) {
    return Corvex::ArchiveUtils::getFileContents(file);
}
