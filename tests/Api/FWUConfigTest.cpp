#include "Api/Devices/FWUConfigArchive.h"

#include "Base/TypeConverter.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace {

TEST(FWUConfigTest, ComesBackFromItsFile) {
    const TemporaryHome home;
    std::wstring folder;
    ASSERT_EQ(FWUHelper::getFWUpgradeCfgPath(folder), 0);
    EXPECT_TRUE(folder.ends_with(L"/Corvex/FWUpgrade")) << utf8(folder);

    const Corvex::Serializer<FWUConfig> file(folder + L"/AD13.xml");
    FWUConfig written(L"ad13", L"K\u00F6nig & <S\u00F6hne>", L"/a b.zip", L"S1", L"U1", 0x0409, 2, L"1.2");
    EXPECT_EQ(written.getPID(), 0xAD13);
    written.SecureConnection = true;
    written.LockedBase = L"B1";
    written.PstnBandwidth = 2;
    FWUConfig read;
    EXPECT_FALSE(file.Deserialize(read));
    ASSERT_TRUE(file.Serialize(written));
    ASSERT_TRUE(file.Deserialize(read));
    EXPECT_EQ(read.getProductId(), L"ad13");
    EXPECT_EQ(read.getProductName(), written.getProductName());
    EXPECT_EQ(read.getFilename(), L"/a b.zip");
    EXPECT_EQ(read.getSerialNumber(), L"S1");
    EXPECT_EQ(read.getUpdateID(), L"U1");
    EXPECT_EQ(read.getLastFirmwareVersion(), L"1.2");
    EXPECT_EQ(read.LangId, 0x0409);
    EXPECT_EQ(read.nextComponent, 2);
    EXPECT_TRUE(read.SecureConnection);
    EXPECT_EQ(read.LockedBase, L"B1");
    EXPECT_EQ(read.PstnBandwidth, 2);
}

TEST(FWUConfigTest, ReadsTheRecordsOfEarlierVersions) {
    const TemporaryHome home;
    const std::filesystem::path path = home.path() / "AD13.xml";
    const std::string settings = "<AudioSensing>1</AudioSensing><VoipBandwidth>-1</VoipBandwidth>";
    const std::string port = "<Port>7</Port><StillWorks>1</StillWorks>";
    const std::string secure = "<SecureConnection>1</SecureConnection><LockedBase></LockedBase>";
    for (const int version : {0, 1, 2, 3}) {
        std::ofstream(path) << R"(<?xml version="1.0" encoding="UTF-8" standalone="yes" ?>
            <!DOCTYPE boost_serialization><boost_serialization signature="serialization::archive" version="18">
            <XMLRoot class_id="0" tracking_level="0" version=")"
                            << version
                            << R"("><ProductID>ad13</ProductID><ProductName></ProductName><SerialNumber>S1
            </SerialNumber><Filename></Filename><UpdateID></UpdateID><LastFirmwareVersion></LastFirmwareVersion>
            <LangId>0</LangId><nextComponent>2</nextComponent>)"
                            << (version == 0 ? "" : settings) << (version < 2 ? "" : port)
                            << (version < 3 ? "" : secure) << "</XMLRoot></boost_serialization>";
        FWUConfig read;
        ASSERT_TRUE(Corvex::Serializer<FWUConfig>(path.wstring()).Deserialize(read));
        EXPECT_EQ(read.nextComponent, 2);
        EXPECT_EQ(read.AudioSensing, version == 0 ? FWUConfig::kNothingOwed : 1);
        EXPECT_EQ(read.Port, version < 2 ? 0u : 7u);
        EXPECT_EQ(read.SecureConnection, version == 3);
        EXPECT_EQ(read.PstnBandwidth, FWUConfig::kNothingOwed);
    }
}

} // namespace
