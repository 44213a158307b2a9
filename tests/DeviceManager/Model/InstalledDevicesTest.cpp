#include "DeviceManager/HID/InstalledDevices.h"

#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/DevicesFile.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <regex>

namespace fs = std::filesystem;

namespace {

class InstalledDevicesTest : public ::testing::Test {
protected:
    void write(const std::string& text, int secondsAgo) const {
        std::ofstream(m_file) << text;
        fs::last_write_time(m_file, fs::file_time_type::clock::now() - std::chrono::seconds(secondsAgo));
    }
    bool read(InstalledDevices& out) const {
        return Corvex::Serializer<InstalledDevices, true>(m_file.wstring()).Deserialize(out);
    }

    const TemporaryHome m_home;
    const fs::path m_file = m_home.path() / "CorvexDevices.xml";
};

TEST_F(InstalledDevicesTest, ReadsEveryElement) {
    write(DevicesFile({{"0ABC", "K\xC3\xB6nig", "module.dll"}, {"0xabd", "Second", ""}}, {"0x0ABC"}).text(),
          10);
    InstalledDevices installed;
    ASSERT_TRUE(read(installed));
    ASSERT_EQ(installed.devices.size(), 2u);
    EXPECT_EQ(installed.devices[0]->Name, L"K\u00F6nig");
    EXPECT_EQ(installed.devices[0]->Assembly, L"module.dll");
    EXPECT_EQ(installed.devices[1]->ProductId, L"0xabd");
    EXPECT_EQ(installed.devices[1]->UsagePage, L"FFA0");
    EXPECT_EQ(installed.devices[1]->DeviceEventHandler, L"Events");
    EXPECT_EQ(installed.devices[1]->HostCommandHandler, L"Command");
    EXPECT_EQ(installed.devices[1]->DeviceListenerHandler, L"Listener");
    EXPECT_EQ(installed.devices[1]->HostCommandDelay, L"25");

    ASSERT_EQ(installed.dfu.size(), 1u);
    const DFUConfig& dfu = *installed.dfu[0];
    // clang-format off
    const std::pair<const wchar_t*, const wchar_t*> handlers[] = {
        {dfu.getUSBDFUHandler(),         L"usb"},
        {dfu.getBaseDFUHandler(),        L"base"},
        {dfu.getHeadsetDFUHandler(),     L""},
        {dfu.getBC5DFUHandler(),         L"bc5"},
        {dfu.getTuningDFUHandler(),      L"tuning"},
        {dfu.getLanguageDFUHandler(),    L"language"},
        {dfu.getHSLanguageDFUHandler(),  L"hslanguage"},
        {dfu.getHSOTADFUHandler(),       L"hsota"},
        {dfu.getLanguageOTADFUHandler(), L"languageota"},
        {dfu.getPICDFUHandler(),         L"pic"},
    };
    // clang-format on
    for (const auto& [handler, expected] : handlers)
        EXPECT_STREQ(handler, expected);
}

TEST_F(InstalledDevicesTest, AttributesMayBeMissing) {
    const std::string text = DevicesFile({{"1", "first", ""}, {"2", "second", ""}}, {"1", "2"}).text();
    write(std::regex_replace(
              text, std::regex(" (class_id|class_id_reference|tracking_level|object_id)=\"[^\"]*\""), ""),
          10);
    InstalledDevices installed;
    ASSERT_TRUE(read(installed));
    ASSERT_EQ(installed.devices.size(), 2u);
    EXPECT_EQ(installed.devices[1]->Name, L"second");
    EXPECT_EQ(installed.dfu.size(), 2u);
}

TEST_F(InstalledDevicesTest, ParsesAgainOnlyAfterAChange) {
    write(DevicesFile({{"1", "old", ""}}).text(), 10);
    InstalledDevices first, second, third;
    ASSERT_TRUE(read(first));
    ASSERT_TRUE(read(second));
    EXPECT_EQ(first.devices[0], second.devices[0]);

    write(DevicesFile({{"1", "new", ""}}).text(), 5);
    ASSERT_TRUE(read(third));
    EXPECT_EQ(third.devices[0]->Name, L"new");
}

TEST_F(InstalledDevicesTest, BrokenFileGivesTheEntriesBeforeTheFaultAndIsNotRemembered) {
    const std::string whole =
        DevicesFile({{"1", "whole", ""}, {"2", "broken", ""}, {"3", "lost", ""}}).text();
    write(whole.substr(0, whole.find("broken")), 10);
    for (int attempt = 0; attempt < 2; ++attempt) {
        InstalledDevices installed;
        EXPECT_FALSE(read(installed));
        ASSERT_EQ(installed.devices.size(), 1u);
        EXPECT_EQ(installed.devices[0]->Name, L"whole");
    }
    fs::remove(m_file);
    InstalledDevices none;
    EXPECT_FALSE(read(none));
    EXPECT_TRUE(none.devices.empty());
}

TEST_F(InstalledDevicesTest, FindsTheFirstEntryOfAProduct) {
    const fs::path bundle = m_home.path() / "Corvex Atrium";
    const fs::path resources = bundle / "Contents/Frameworks/Tesselkit.framework/Resources";
    fs::create_directories(resources);
    const Corvex::InstalledProgram installed(bundle);
    const LogCapture log;

    boost::shared_ptr<DeviceConfig> entry;
    EXPECT_EQ(GetDeviceHandler(0x0ABC, entry), DM_RESULT_NOT_FOUND);
    EXPECT_FALSE(entry);

    DevicesFile({{"text", "no number", ""}, {"0x0abc", "first", ""}, {"0ABC", "second", ""}})
        .write(resources / "CorvexDevices.xml");
    EXPECT_EQ(GetDeviceHandler(0x0ABC, entry), DM_RESULT_SUCCESS);
    EXPECT_EQ(entry->Name, L"first");
    EXPECT_EQ(log.count("Getting device handler for device with pid: 0x0abc, handler Command"), 1);
    EXPECT_EQ(GetDeviceHandler(0, entry), DM_RESULT_SUCCESS);
    EXPECT_EQ(entry->Name, L"no number");
    EXPECT_EQ(GetDeviceHandler(0x0ABD, entry), DM_RESULT_NOT_FOUND);
    EXPECT_EQ(entry->Name, L"no number");
}

} // namespace
