#pragma once

#include "Api/Updates/EnterpriseConnector.h"
#include "Updates/CvxCloudConnector/Sources/SettingsAnswers.h"
#include "Utility/Network/NetworkAccess.h"
#include "tests/ClientRestAPI/LocalApiFixture.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tests/Support/Namespaces.h"
#include "tools/stand-in-cloud/StandInCloud.h"
#include "tools/virtual-headset/TavikDevice.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <optional>
#include <string>

/// A network with nothing but loopback and without proxies. It must be there before the first thread.
struct OwnNetwork {
    OwnNetwork() {
        for (const char* name :
             {"http_proxy", "https_proxy", "all_proxy", "HTTP_PROXY", "HTTPS_PROXY", "ALL_PROXY"})
            unsetenv(name);
        setenv("GIO_USE_PROXY_RESOLVER", "dummy", 1);
    }

    const bool hasOwnNetwork = enterOwnNamespace(CLONE_NEWNET) && startLoopback();
    const Corvex::PretendedInternetAccess internet{true};
};

/// The whole runtime, whose updates come from the folder `offers`: through a stand-in cloud, or as its share.
class ManagedClient : protected OwnNetwork, public LocalApiFixture {
protected:
    enum class Source { Cloud, Share };
    static constexpr PID_T kPid = 0xAD03;
    static constexpr char kFirmware[] = R"("type": "firmware", "productId": "AD03", "version": "200",
        "displayName": "Headset", "components": [{"type": "usb", "version": "200", "maxDuration": 7}])";

    ~ManagedClient() override { ShutDownTesselRuntime(); }

    void SetUp() override {
        if (!hasOwnNetwork) GTEST_SKIP() << "no network of its own";
        std::filesystem::create_directories(offers);
        cloud.emplace(StandInCloud::Options{.folder = offers});
    }

    /// Starts the runtime, but not its connector.
    void install() {
        const std::string where = source == Source::Cloud
                                      ? R"("clientMode": "XQPRO", "authUrl": ")" + cloud->url()
                                      : R"("clientMode": "XQ", "networkShare": ")" + offers.string();
        start("{" + where + R"(", "tenantId": "demo", "tenantToken": "demo-token", "tenantType": "enterprise",
            "systemId": "4711", "preferences": [{"pollDelay": 60, "locked": false}]})");
        ASSERT_EQ(getEnterpriseConnector(&connector), 0);
        getConfigManager(&configuration);
    }

    void plugHeadset() {
        plugWhenPossible(headset);
        listed(kPid);
    }

    /// Starts the connector, and waits for the end of its first poll.
    void connect() {
        const Json::Value before = lastPollTime();
        connector->Init();
        ASSERT_TRUE(eventually([&] { return lastPollTime() != before; }));
    }
    Json::Value lastPollTime() { return api("tessel/connection")["lastPollTime"]; }

    /// An archive whose firmware has the version 200.
    static UpdateArchive firmware(const std::string& lines = ":020000000200FC\n:020002000304F5\n") {
        return UpdateArchive::of(kPid, {{"usb", lines, R"("version": "200")"}});
    }

    /// `members` are those of the answer, but for its id and its address.
    void offer(const std::string& id, const std::string& members, UpdateArchive package = {}) const {
        const std::string name = "cvxpem-" + id + ".zip";
        const std::string answer = R"({"id": ")" + id + R"(", "url": ")" + name + "\", " + members + "}";
        package.files["descriptor.json"] = answer;
        std::filesystem::copy_file(package.write(), offers / name);
        installed.write(offers / (id + ".json"), answer);
    }

    /// The cloud's record of this phase of the update, once it has one.
    Json::Value reported(const std::string& id, const std::string& phase) {
        Json::Value found;
        EXPECT_TRUE(eventually([&] { return !(found = findReport(id, phase)).isNull(); }))
            << id << " " << phase << " is not among " << testing::PrintToString(cloud->updateEvents());
        return found;
    }
    Json::Value findReport(const std::string& id, const std::string& phase) {
        for (const std::string& text : cloud->updateEvents())
            if (const Json::Value event = Cloud::parseObject(text);
                event["updateId"] == id && event["name"] == phase)
                return event;
        return {};
    }

    Source source = Source::Cloud;
    const std::filesystem::path offers = installed.userFile.parent_path() / "offers";
    std::optional<StandInCloud> cloud;
    TavikDevice headset{onTheVirtualBus(kPid)};
    EnterpriseConnector* connector = nullptr;
    IConfigurationManager* configuration = nullptr;
};
