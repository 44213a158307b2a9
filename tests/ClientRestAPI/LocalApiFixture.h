#pragma once

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/TesselRuntime.h"
#include "Portico/Clock.h"
#include "tests/Config/InstalledConfiguration.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LocalApiClient.h"
#include "tests/Support/VirtualDevice.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <optional>
#include <string>

/// The whole runtime in the desktop's role, installed in a folder of its own.
class LocalApiFixture : public testing::Test {
protected:
    ~LocalApiFixture() override { ShutDownTesselRuntime(); }

    void start(const std::string& configuration = R"({"clientMode": "XQ"})") {
        std::filesystem::copy(std::filesystem::path(__FILE__).parent_path() / "../../Resources",
                              installed.defaultFile.parent_path(),
                              std::filesystem::copy_options::recursive |
                                  std::filesystem::copy_options::skip_existing);
        InstalledConfiguration::write(installed.defaultFile, configuration);
        SetAtriumRunningMode();
        ASSERT_EQ(InitTesselRuntime(), 0);
        InitTesselSupportModules();
    }

    /// Waits until the list has a device of this product, and returns it.
    Json::Value listed(int productId) {
        Json::Value found;
        EXPECT_TRUE(eventually([&] {
            const Json::Value list = api("devices/list");
            for (const Json::Value& device : list["devices"]) {
                if (device["pid"] == productId) found = device;
                for (const Json::Value& child : device["children"])
                    if (child["pid"] == productId) found = child;
            }
            return !found.isNull();
        }));
        return found;
    }

    const InstalledConfiguration installed;
    std::optional<Platform::FasterClock> fast{4};
    const VirtualBus bus;
    LocalApiClient api;
};
