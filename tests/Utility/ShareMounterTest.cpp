#include "Utility/Network/MacShareMounter.h"

#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace {

/// Stands for the desktop's virtual file system.
class Shares : public Platform::NetworkShares {
public:
    int mount(const std::string& url, std::string& folder, const std::function<bool()>&) override {
        calls.push_back("mount " + url);
        if (mountResult == 0) folder = mounted;
        return mountResult;
    }
    std::string mountedFolder(const std::string&) override { return mountedBefore; }
    int unmount(const std::string& folder) override {
        calls.push_back("unmount " + folder);
        return -1;
    }

    int mountResult = 0;
    std::string mounted = "/usr";
    std::string mountedBefore;
    std::vector<std::string> calls;
};

TEST(ShareMounter, CountsTheMountsOfAllMounters) {
    Shares shares;
    MacShareMounter first(shares), second(shares);
    std::string share = R"(\\server\my share)";
    first.adjustShareUrl(share);
    ASSERT_EQ(share, "smb://server/my share");

    for (MacShareMounter* mounter : {&first, &second}) {
        std::string folder = share;
        EXPECT_EQ(mounter->mount(folder), 0);
        EXPECT_EQ(folder, "/usr");
    }
    EXPECT_EQ(first.unmount("/usr"), 0) << "not the share's text";
    EXPECT_EQ(first.unmount(share), 0);
    EXPECT_EQ(shares.calls, std::vector<std::string>{"mount smb://server/my%20share"});
    EXPECT_EQ(second.unmount(share), -1) << "the system's answer";
    EXPECT_EQ(second.unmount(share), 0);
    EXPECT_EQ(shares.calls.size(), 2u);
}

TEST(ShareMounter, LeavesWhatOthersMounted) {
    Shares shares;
    shares.mountResult = Platform::NetworkShares::kAlreadyMounted;
    MacShareMounter mounter(shares);
    std::string share = "smb://server/share";
    EXPECT_EQ(mounter.mount(share), -1) << "it cannot be found";
    EXPECT_EQ(share, "smb://server/share");
    shares.mountedBefore = "/etc";
    EXPECT_EQ(mounter.mount(share), 0);
    EXPECT_EQ(share, "/etc");
    mounter.unmount("smb://server/share");
    EXPECT_EQ(shares.calls.size(), 2u);
}

TEST(ShareMounter, ASilentServerHoldsUpNobodyWhoGivesUp) {
    struct SilentShares : Shares {
        int mount(const std::string&, std::string&, const std::function<bool()>& giveUp) override {
            isAsked.set_value();
            while (!giveUp())
                std::this_thread::yield();
            return ETIMEDOUT;
        }
        std::promise<void> isAsked;
    } shares;
    std::atomic<bool> isEnding = false;
    const auto mount = [&](const std::function<bool()>& giveUp) {
        std::string share = "smb://silent/share";
        return MacShareMounter(shares).mount(share, giveUp);
    };
    const auto first = std::async(std::launch::async, mount, [&] { return isEnding.load(); });
    shares.isAsked.get_future().wait();
    EXPECT_EQ(mount([] { return true; }), -1) << "the first one still waits";
    isEnding = true;
    first.wait();
}

TEST(ShareMounter, AnswersWhenTheFilesAreThere) {
    const TemporaryHome home;
    Shares shares;
    shares.mounted = home.path() / "share";
    std::thread system([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        std::filesystem::create_directory(shares.mounted);
    });
    std::string share = "smb://server/late";
    EXPECT_EQ(MacShareMounter(shares).mount(share), 0);
    EXPECT_TRUE(std::filesystem::exists(share));
    system.join();
}

TEST(ShareMounter, FailureChangesAndTellsNothingSecret) {
    const LogCapture log;
    Shares shares;
    shares.mountResult = 5;
    MacShareMounter mounter(shares);
    for (const std::string share :
         {"smb://me:s3cr3t@server/share", "smb://me:/s3cr3t@server/slash", "smb://server/Bücher"}) {
        std::string text = share;
        EXPECT_EQ(mounter.mount(text), -1);
        EXPECT_EQ(text, share);
        mounter.unmount(share);
    }
    EXPECT_EQ(shares.calls.size(), 2u) << "only ASCII addresses can be mounted";
    EXPECT_EQ(log.count("mount url: smb://***@server/share"), 1);
    EXPECT_EQ(log.count("mount error code: 5"), 2);
    for (const std::string& message : log.messages())
        EXPECT_EQ(message.find("s3cr3t"), std::string::npos) << message;
}

TEST(ShareMounter, DesktopWithoutVirtualFileSystem) {
    const TemporaryHome home;
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", true);
    const std::unique_ptr<IShareMounter> mounter(createShareMounter());
    std::string share = "smb://localhost/share";
    EXPECT_EQ(mounter->mount(share), -1);
    EXPECT_EQ(share, "smb://localhost/share");
}

} // namespace
