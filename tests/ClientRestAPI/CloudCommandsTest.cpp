// labels: threads
// The commands that need a connector, against the stand-in cloud.
#include "Api/Calls/CallID.h"
#include "Api/Sessions/SessionManagerDecorator.h"
#include "Api/Updates/IUpdateHandler.h"
#include "Utility/Installation/PathUtils.h"
#include "tests/Support/SessionClient.h"
#include "tests/Updates/ManagedClient.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <string>

using testing::HasSubstr;

namespace {

class CloudCommandsTest : public ManagedClient {
protected:
    /// Returns whether the check succeeded.
    bool check(const std::string& fields = "") {
        EXPECT_EQ(api("updates/check" + fields)["status"], "ok");
        return api.takeChange("checked")["succeeded"].asBool();
    }

    /// Returns all rows as one text.
    std::string validate() {
        EXPECT_EQ(api("tessel/validate")["status"], "ok");
        EXPECT_FALSE(api.takeChange("validation").isNull());
        return api("tessel/validation")["rows"].toStyledString();
    }
};

TEST_F(CloudCommandsTest, AnOfferIsFoundListedAndInstalled) {
    install();
    plugHeadset();
    connect();
    EXPECT_EQ(api("updates/list")["managed"], true);
    EXPECT_EQ(api("updates/list")["updates"].size(), 0u);
    EXPECT_EQ(cloud->requests("/updates/firmware").at(0).parameters.at("version"), "100");

    offer("fw", kFirmware + std::string(R"(, "notificationInterval": 30)"), firmware());
    ASSERT_TRUE(check("?pid=ad03"));
    const Json::Value update = api("updates/list")["updates"][0];
    EXPECT_EQ(update["id"], "fw");
    EXPECT_EQ(update["mode"], "dmAdvertise");
    EXPECT_EQ(update["productName"], "Headset");
    EXPECT_EQ(update["updateVersion"], "200");
    EXPECT_EQ(update["notificationInterval"], 30);
    EXPECT_EQ(api("updates/remind?id=fw&minutes=90")["status"], "ok");
    EXPECT_EQ(reported("fw", "enabled")["type"], "notification");
    ASSERT_TRUE(check());
    EXPECT_EQ(api("updates/list")["updates"][0]["notificationInterval"], 90);

    ISessionManager* sessions = nullptr;
    getSessionManager(&sessions);
    SessionClient softphone(static_cast<SessionManager&>(*sessions), L"Softphone");
    Corvex::CallID call(1);
    softphone.commands->outgoingCall(&call, nullptr, ToHeadset);
    ASSERT_TRUE(eventually([&] { return SessionManagerDecorator{sessions}.HasActiveCalls(); }));
    EXPECT_EQ(api("updates/start?id=fw")["status"], "ok");
    EXPECT_TRUE(eventually([&] {
        const Json::Value run = api("updates/status");
        return run["progress"] == 100 && run["state"] == "available";
    })) << "downloaded, it waits for the end of the call";
    softphone.commands->terminateCall(&call);
    ASSERT_TRUE(eventually([&] { return api("updates/status")["state"] == "done"; }))
        << api("updates/status").toStyledString();
    EXPECT_EQ(headset.image(), (UpdatableDevice::Bytes{2, 0, 3, 4}));
    EXPECT_EQ(reported("fw", "started")["deviceId"], "UPD0001");
    EXPECT_EQ(reported("fw", "completed")["fwVersion"]["usb"], "200");
    EXPECT_EQ(api("updates/list")["updates"].size(), 0u);
}

TEST_F(CloudCommandsTest, AnOfferNamesTheLanguagesOfItsArchive) {
    offer("fw", R"("type": "firmware", "productId": "AD03", "version": "200", "components": [
        {"type": "usb", "version": "200"}, {"type": "lang", "languageId": "1036"},
        {"type": "lang", "languageId": "1031"}, {"type": "tuning", "languageId": "1031"}])");
    install();
    plugHeadset();
    connect();
    EXPECT_EQ(api("updates/list")["updates"][0]["languages"],
              Cloud::parseObject(R"({"languages": [1031, 1036]})")["languages"]);
}

TEST_F(CloudCommandsTest, NeverToRemindIsRememberedAcrossARestart) {
    offer("fw", kFirmware + std::string(R"(, "notificationInterval": 1440)"), firmware());
    for (const bool isFirstStart : {true, false}) {
        install();
        plugHeadset();
        connect();
        if (isFirstStart) {
            EXPECT_EQ(api("updates/remind?id=fw&minutes=0")["status"], "ok");
            reported("fw", "disabled");
        }
        EXPECT_EQ(api("updates/list")["updates"][0]["notificationInterval"], 0);
        headset.unplug();
        ShutDownTesselRuntime();
    }
}

TEST_F(CloudCommandsTest, TheKeyMapsOfAnOfferAreFetchedWithoutAnUpdate) {
    UpdateArchive archive = firmware();
    archive.files["map.xml"] = "the map";
    archive.files["rules.json"].insert(1, R"("pstoremap": [{"version": "100", "filename": "map.xml"}], )");
    offer("fw", kFirmware, archive);
    install();
    plugHeadset();
    connect();

    EXPECT_EQ(api("updates/downloadarchive?id=fw&pid=ad03")["status"], "ok");
    EXPECT_TRUE(eventually([&] { return api("updates/status")["state"] == "done"; }))
        << api("updates/status").toStyledString();
    EXPECT_EQ(installed.read(recoveryFile("psmap_ad03_0100.xml")), "the map");
    EXPECT_EQ(api("updates/dismiss")["status"], "ok");
    EXPECT_EQ(api("updates/list")["updates"][0]["id"], "fw");
}

TEST_F(CloudCommandsTest, OnlyTheCloudsOwnOfferIsWithdrawn) {
    offer("fw", kFirmware, firmware());
    install();
    plugHeadset();
    connect();
    EXPECT_EQ(api("updates/list")["updates"].size(), 1u);
    std::filesystem::remove(offers / "fw.json");
    ASSERT_TRUE(check());
    EXPECT_THAT(api("updates/start?id=fw")["error"].asString(), HasSubstr("no longer offered"));

    IUpdateHandler* updates = nullptr;
    getUpdateCoordinator(&updates);
    updates->ReceiveFWUpdate("chosen", {{.deployMode = IUpdateHandler::dmLocal}, kPid, nullptr, true});
    ASSERT_TRUE(check());
    EXPECT_EQ(api("updates/list")["updates"][0]["id"], "chosen");
}

TEST_F(CloudCommandsTest, TheConnectionTellsHowThePollsGo) {
    install();
    EXPECT_EQ(api("tessel/connection")["authenticated"], false);
    connect();
    const Json::Value connection = api("tessel/connection");
    EXPECT_EQ(connection["cloud"], true);
    EXPECT_EQ(connection["authenticated"], true);
    EXPECT_EQ(connection["lastPollSucceeded"], true);
    EXPECT_EQ(connection["nextPollTime"].asInt64() - connection["lastPollTime"].asInt64(), 3'600'000);

    cloud->setFault("/updates/software", {.status = 500});
    EXPECT_FALSE(check());
    EXPECT_EQ(api("tessel/connection")["lastPollSucceeded"], false);
    cloud->clearFaults();
    EXPECT_TRUE(check());
    cloud.reset();
    EXPECT_FALSE(check());
    EXPECT_EQ(api("updates/list")["checking"], false);
}

TEST_F(CloudCommandsTest, TheCloudKnowsTheClientIdThatThePageShows) {
    install();
    connect();
    EXPECT_EQ(api("tessel/info")["clientId"],
              cloud->requests("/oauth/token").back().parameters.at("username"));
}

TEST_F(CloudCommandsTest, AThemeOfTheCloudIsDownloaded) {
    installed.write(offers / "Sea waves.wav", "waves");
    offer("themes", R"("type": "soundscapeThemes", "themes": [
        {"name": "Sea", "fileName": "Sea.wav", "url": "Sea waves.wav"},
        {"name": "Outside", "fileName": "../Outside.wav", "url": "Sea waves.wav"},
        {"name": "Lost", "fileName": "Lost.wav", "url": "lost.wav"}])");
    install();
    connect();
    const std::filesystem::path folder = Corvex::PathUtils::getThemesDirectory();
    EXPECT_THAT(installed.read(folder / "soundscaping.config"), testing::Not(HasSubstr("Outside")));

    api("updates/downloadtheme?name=Lost");
    EXPECT_FALSE(api.takeChange("themeFailed").isNull());
    api("updates/downloadtheme?name=Sea");
    EXPECT_TRUE(eventually([&] { return api("updates/themes")["themes"][0]["downloaded"] == true; }));
    EXPECT_EQ(installed.read(folder / "Sea.wav"), "waves");
    reported("Sea1", "completed");
}

TEST_F(CloudCommandsTest, TheValidationIsShownAndExported) {
    offer("fw", kFirmware + std::string(R"(, "policyName": "Spring rollout")"), firmware());
    install();
    plugHeadset();
    connect();
    EXPECT_THAT(api("tessel/createCSVTempFile")["error"].asString(), HasSubstr("not been tested"));

    EXPECT_THAT(validate(),
                testing::AllOf(HasSubstr("Spring rollout"), HasSubstr("File Download"),
                               HasSubstr("Last Poll"), testing::Not(HasSubstr("Not Authenticated"))));
    const std::string table = installed.read(api("tessel/createCSVTempFile")["TempCSVFilePath"].asString());
    EXPECT_THAT(table, testing::AllOf(testing::StartsWith("\"Category\","), HasSubstr("Spring rollout")));
    EXPECT_EQ(std::ranges::count(table, '\r'), api("tessel/validation")["count"].asInt() + 1);

    cloud->setFault("/oauth/token", {401, StandInCloud::errorBody("BAD_CREDENTIALS", "Unknown tenant")});
    EXPECT_THAT(validate(), HasSubstr("Not Authenticated"));
    EXPECT_EQ(api("tessel/validation")["hasErrors"], true);
    EXPECT_FALSE(check());
}

TEST_F(CloudCommandsTest, AValidationThatHangsDoesNotHoldUpTheShutDown) {
    install();
    connect();
    const size_t before = cloud->requests().size();
    cloud->setFault("", {.delay = StandInCloud::kNever});
    api("tessel/validate");
    ASSERT_TRUE(eventually([&] { return cloud->requests().size() > before; }));
    EXPECT_EQ(api("tessel/validation")["running"], true);
    ShutDownTesselRuntime();
}

} // namespace
