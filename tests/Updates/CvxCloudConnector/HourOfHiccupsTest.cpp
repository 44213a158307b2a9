// labels: threads
#include "Api/Updates/IConnectionInfoManager.h"
#include "Api/Updates/IUpdateHandler.h"
#include "Api/Updates/IUpdateStatus.h"
#include "Base/SerialQueue.h"
#include "Config/ConfigurationManager.h"
#include "Updates/Common/FileTransferUtils.h"
#include "Updates/CvxCloudConnector/CloudConnector.h"
#include "tests/Support/Eventually.h"
#include "tests/Updates/CvxCloudConnector/SignIn/SignInTest.h"

#include <gmock/gmock.h>

#include <chrono>
#include <map>
#include <mutex>
#include <random>
#include <string>
#include <vector>

namespace {

/// What has happened, for the message of a failure.
class Diary {
public:
    void write(const std::string& sentence) {
        const std::lock_guard lock(m_mutex);
        m_text += sentence + "\n";
    }
    std::string text() const {
        const std::lock_guard lock(m_mutex);
        return m_text;
    }

private:
    mutable std::mutex m_mutex;
    std::string m_text;
};

/// Stands in for the coordinator: fetches each software package, and installs one that arrives whole.
class Installer final : public IUpdateHandler {
public:
    explicit Installer(Diary& diary) : m_diary(diary) {}
    /// Call it before the sink goes away.
    void finish() { m_jobs.stop(); }

    void ReceiveSoftware(UpdateID id, const SWUpdate& update) override {
        m_jobs.post([this, id = std::string(id), url = std::string(update.url)] { run(id, url); });
    }
    std::map<std::string, int> installed() const {
        const std::lock_guard lock(m_mutex);
        return m_installed;
    }

    IUpdateStatus* sink = nullptr;

private:
    void run(const std::string& id, const std::string& url) {
        const std::string target = std::string(std::getenv("TMPDIR")) + "/package";
        long httpCode = 0, curlCode = 0;
        IUpdateStatus::UpdateStatusInfo status{.updateId = id, .updateType = utSoftware, .objId = 1};
        if (Corvex::FileTransferUtils::Download::DownloadFile(url, target, httpCode, curlCode) !=
            Corvex::FileTransferStatus::Done) {
            m_diary.write("the download of " + id + " has failed");
            return sink->SetError(status);
        }
        m_diary.write("installed " + id);
        {
            const std::lock_guard lock(m_mutex);
            ++m_installed[id];
        }
        status.phase = IUpdateStatus::Phase::Completed;
        sink->SetDone(status);
    }

    void ReceiveFWUpdate(UpdateID, const FWUpdate&) override {}
    void ReceiveDevSettUpdate(UpdateID, const DevSettUpdate&) override {}
    void ReceiveSwSettUpdate(UpdateID, const SwSettUpdate&) override {}
    void ReceiveSWcheck(UpdateID) override {}
    void RemoveFWUpdate(int) override {}
    void RemoveUpdate(UpdateID) override {}
    void ReceiveFWUDownload(UpdateID, UpdateID, const FWDownload&) override {}
    void ReceiveVerdantThemeDownload(UpdateID, UpdateID, const VerdantThemeDownload&) override {}
    void RefreshUpdateList(UpdateID*, int) override {}

    Diary& m_diary;
    mutable std::mutex m_mutex;
    std::map<std::string, int> m_installed;
    Platform::SerialQueue m_jobs{"installer"};
};

class HourOfHiccupsTest : public SignInTest {};

TEST_F(HourOfHiccupsTest, TheClientIsSignedInAndUpToDateAndInstallsNothingTwice) {
    constexpr std::chrono::minutes kHour{60};
    constexpr int kOffers = 6;
    const unsigned seed = std::random_device()();
    Diary diary;
    cloud.emplace(
        StandInCloud::Options{.folder = folder, .say = [&](const auto& text) { diary.write(text); }});
    configure(R"("clientMode": "XQPRO", "preferences": [{"pollDelay": 1}],)");
    files.write(folder / "../../../Info.txt", "CFBundleName=Corvex Atrium\nCFBundleVersion=3.4.0.1\n");
    cloud->failAtRandom(3, seed);
    cloud->setTokenLifetime(10min);
    const Platform::FasterClock fast(300);
    ConfigurationManager configuration;
    configuration.LoadConfiguration();
    Installer installer(diary);
    const auto connector = makeConnector({.configuration = &configuration, .updateHandler = &installer},
                                         CloudConnectorMode::Full);
    installer.sink = connector->GetUpdateStatusHandler();
    connector->Init();
    for (int number = 1; number <= kOffers; ++number) {
        const std::string id = "offer " + std::to_string(number);
        diary.write("--- " + id);
        files.write(folder / "package", id);
        const std::string version = "9.9.9." + std::to_string(number);
        files.write(folder / "software.json",
                    R"({"type": "software", "deployMode": "silent", "url": "package", "id": ")" + id +
                        R"(", "version": ")" + version + "\"}");
        Platform::sleepFor(kHour / kOffers);
    }
    cloud->failAtRandom(0);
    const auto polls = [this] { return cloud->requests("/updates/software").size(); };
    EXPECT_TRUE(eventually([&, before = polls()] { return polls() > before; })) << "it is not signed in";
    EXPECT_TRUE(
        eventually([&] { return installer.installed().contains("offer " + std::to_string(kOffers)); }));
    connector->Exit();
    installer.finish();
    EXPECT_THAT(installer.installed(), testing::Each(testing::Pair(testing::_, 1)));
    if (HasFailure()) std::cerr << "seed " << seed << "\n" << diary.text();
}

} // namespace
