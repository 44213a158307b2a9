// The archive of log files for support requests, and the report on attached devices in it.
#include "Utility/Log/TesselLogUtils.h"

#include "Base/TypeConverter.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Log/USBToplogyUtils.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>
#include <vector>

namespace {

namespace fs = std::filesystem;
using Names = std::set<std::string>;

void write(const fs::path& file, const std::string& text) {
    fs::create_directories(file.parent_path());
    std::ofstream(file) << text << "\n";
}

class TesselLogUtilsTest : public ::testing::Test {
protected:
    TesselLogUtilsTest() {
        std::string userData;
        Corvex::PathUtils::getUserAppDataDirectory(userData);
        logs = userData + "/Corvex/Logs";
    }
    Names archived(bool full, const std::wstring& information = L"system") const {
        Corvex::TesselLogUtils::createLogArchive(archive.wstring(), information, full);
        std::vector<std::string> names;
        Corvex::ArchiveUtils::getFilesInArchive(names, archive);
        return {names.begin(), names.end()};
    }

    const TemporaryHome home;
    const fs::path archive = home.path() / "logs.zip";
    fs::path logs;
};

TEST_F(TesselLogUtilsTest, CollectsWhatSupportNeeds) {
    for (const char* name : {"Tessel.log", "Tessel.log.1", "CVXCloudConnecto.log.1", "fwuapi.log.1",
                             "notes.txt", "UsbTopology.txt", "Vigilo.log", "Tessel.log.old/Tessel.log"})
        write(logs / name, "old");
    fs::create_symlink("nowhere", logs / "Tessel.log.2");
    EXPECT_EQ(archived(false), (Names{"FullSystemInfo.txt", "Tessel.log"}));
    EXPECT_EQ(archived(true), (Names{"FullSystemInfo.txt", "UsbTopology.txt", "Tessel.log", "Tessel.log.1",
                                     "CVXCloudConnecto.log.1", "Vigilo.log"}));
    EXPECT_TRUE(Corvex::ArchiveUtils::getFileContents(logs / "UsbTopology.txt").starts_with("-----"));
}

TEST_F(TesselLogUtilsTest, KeepsTextsThatAreNotEnglish) {
    write(logs / "Tessel.log", "");
    const std::wstring bytes = Converter::ConvertToWString("Zürich");
    archived(false, L"Zürich " + bytes);
    EXPECT_EQ(Corvex::ArchiveUtils::getFileContents(logs / "FullSystemInfo.txt"), "Zürich Zürich");
    const fs::path inFolder = home.path() / "Bücher.zip";
    Corvex::TesselLogUtils::createLogArchive(Converter::ConvertToWString(inFolder), L"", false);
    EXPECT_TRUE(fs::exists(inFolder));
}

TEST_F(TesselLogUtilsTest, MissingLogFolderIsLogged) {
    const LogCapture log(LogLevelError);
    EXPECT_EQ(archived(true), Names());
    EXPECT_EQ(log.count("The log folder cannot be read: No such file or directory"), 1);
}

TEST(UsbTopology, ListsUsbDevicesAndTheMakersHidDevices) {
    const TemporaryHome home;
    const fs::path devices = home.path() / "sys/devices/usb1", usb = devices / "1-2";
    // clang-format off
    const std::pair<const char*, const char*> headset[] = {
        {"product",   "Corvex Headset"},
        {"idVendor",  "047f"},
        {"idProduct", "C056"},
        {"bcdDevice", "0512"},
    };
    // clang-format on
    for (const auto& [name, value] : headset)
        write(usb / name, value);
    write(usb / "1-2:1.3/0003:047F:C056.0001/uevent", "DRIVER=hid-generic\nHID_ID=0003:0000047F:0000C056");
    write(devices / "bt/idVendor", "8087"); // the adapter is on USB, too
    write(devices / "bt/0005:047F:0115.0002/uevent",
          "HID_ID=0005:0000047F:00000115\nHID_NAME=Corvex Mobile\nHID_UNIQ=48:c1:ac:00:00:01");
    write(devices / "bt/0005:046D:B342.0003/uevent", "HID_ID=0005:0000046D:0000B342\nHID_NAME=Keyboard");

    const fs::path usbClass = home.path() / "sys/bus/usb/devices",
                   hidClass = home.path() / "sys/class/hidraw";
    fs::create_directories(usbClass);
    fs::create_directory_symlink(usb, usbClass / "1-2");
    fs::create_directory_symlink(usb / "1-2:1.3", usbClass / "1-2:1.3");
    const char* const hidDevices[] = {"1-2/1-2:1.3/0003:047F:C056.0001", "bt/0005:047F:0115.0002",
                                      "bt/0005:046D:B342.0003"};
    for (int number = 0; const char* device : hidDevices) {
        const fs::path entry = hidClass / ("hidraw" + std::to_string(number++));
        fs::create_directories(entry);
        fs::create_directory_symlink(devices / device, entry / "device");
    }

    std::ostringstream report;
    Corvex::USBToplogyUtils::writeUSBTopologyToFile(report, home.path());
    EXPECT_EQ(report.str(), R"(-------------------------
 -USB Topology Snapshot- 
-------------------------
USB Device: 1 (Corvex Headset)
VID: 0x47f
PID: 0xc056
Device Release Number: 0x512
Vendor Name: Unknown
Serial Number: Unknown
-------------------------
-------------------------
 -HID Topology Snapshot- 
-------------------------
HID Device: 1 (Corvex Headset)
VID: 0x47f
PID: 0xc056
Version: 0x512
Manufacturer: Unknown
Serial Number: Unknown
-------------------------
HID Device: 2 (Corvex Mobile)
VID: 0x47f
PID: 0x115
Version: 0x0
Manufacturer: Unknown
Serial Number: 48:c1:ac:00:00:01
-------------------------
)");
}

} // namespace
