#include "Base/TypeConverter.h"
#include "Platform/ChildProcess.h"
#include "Utility/ArchiveUtils.h"
#include "tests/Support/InterruptedUpdates.h"

#include <gmock/gmock.h>

#include <csignal>

namespace {

using namespace std::chrono_literals;

enum class How { ReportLost, AnswerLost, Killed };

struct Cut {
    InterruptedUpdate update;
    size_t report;
    How how;
};

std::string nameOf(const Cut& cut) {
    const char* const ways[] = {"_ReportLost", "_AnswerLost", "_Killed"};
    return cut.update.name + ways[static_cast<int>(cut.how)] + std::to_string(cut.report);
}

void PrintTo(const Cut& cut, std::ostream* out) {
    *out << nameOf(cut);
}

std::vector<Cut> allCuts() {
    std::vector<Cut> cuts;
    for (const InterruptedUpdate& update : interruptedUpdates())
        for (const size_t report : update.cuts)
            for (const How how : {How::ReportLost, How::AnswerLost, How::Killed})
                cuts.push_back({update, report, how});
    return cuts;
}

std::filesystem::path bundleOf(const std::filesystem::path& program) {
    return program.parent_path().parent_path().parent_path();
}

/// The driver in a bundle of its own, which also has the stand-in for "CsrHidDfu.so".
std::string driverWithStandIn(const std::filesystem::path& folder) {
    const std::filesystem::path built = bundleOf(UPDATE_DRIVER), own = folder / "bundle" / built.filename();
    const std::filesystem::path driver = own / std::filesystem::path(UPDATE_DRIVER).lexically_relative(built);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(built)) {
        if (entry.is_directory()) continue;
        const std::filesystem::path link = own / entry.path().lexically_relative(built);
        create_directories(link.parent_path());
        create_symlink(entry.path(), link);
    }
    remove(driver); // a link would lead it back to the built bundle
    copy_file(UPDATE_DRIVER, driver);
    copy_file(CSR_HID_DFU_STAND_IN, own / "Contents/DevicePlugins/CsrHidDfu.so");
    return driver;
}

class InterruptedUpdateTest : public testing::TestWithParam<Cut> {
protected:
    /// Runs the product in a child process, and returns the ends that it has reported: "done " or "failed ".
    std::string run(int clockFactor, size_t killAt = 0) {
        const std::string output = home.path() / "output";
        const std::shared_ptr<Platform::ChildProcess> product =
            Platform::ChildProcess::start("sh", {"-c", R"(exec "$@" > "$0")", output, driver, productId,
                                                 archive, std::to_string(clockFactor)});
        device->atReport(killAt, [pid = product->pid()] { ::kill(pid, SIGKILL); });
        plugWhenPossible(*device);
        if (!product->wait(120s)) ::kill(product->pid(), SIGKILL);
        product->wait();
        device->unplug();

        std::istringstream lines(Corvex::ArchiveUtils::getFileContents(output));
        std::string ends;
        for (std::string line; std::getline(lines, line);)
            if (line == "done" || line == "failed") ends += line + " ";
        EXPECT_EQ(product->exitCode(), killAt != 0 ? SIGKILL : ends == "done " ? 0 : 1) << lines.str();
        return ends;
    }

    bool hasRecord() const {
        return exists(recoveryFile(productId + ".xml")) && exists(recoveryFile(productId + ".zip"));
    }

    const InterruptedUpdate& update = GetParam().update;
    /// For a run that must not fail because an answer was slow.
    const int calmClockFactor = update.clockFactor > 10 ? 20 : 4;
    const std::string productId = longtostr(update.pid, 16);
    const TemporaryHome home;
    /// The folder of the recovery store is named after the program.
    const Corvex::InstalledProgram program{bundleOf(UPDATE_DRIVER)};
    const std::string driver = update.needsCsrHidLibrary ? driverWithStandIn(home.path()) : UPDATE_DRIVER;
    const VirtualBus bus;
    const std::string archive = update.archive.write();
    const std::unique_ptr<InterruptibleDevice> device = update.makeDevice(onTheVirtualBus(update.pid));
};

TEST_P(InterruptedUpdateTest, NeverSaysDoneWithoutTheImageAndTheNextRunFinishes) {
    const Cut& cut = GetParam();
    if (cut.how == How::Killed) {
        EXPECT_EQ(run(calmClockFactor, cut.report), "");
    } else {
        device->dropOutAt(cut.report, cut.how == How::AnswerLost);
        const std::string ends = run(update.clockFactor);
        if (ends == "done ") {
            EXPECT_EQ(device->image(), update.image);
            return;
        }
        EXPECT_EQ(ends, "failed ");
    }
    EXPECT_TRUE(hasRecord());

    device->dropOutAt(0);
    EXPECT_EQ(run(calmClockFactor), "done ");
    EXPECT_EQ(device->image(), update.image);
    EXPECT_FALSE(exists(recoveryFile(productId + ".xml")) || exists(recoveryFile(productId + ".zip")));
    for (const auto& file : std::filesystem::recursive_directory_iterator(home.path()))
        EXPECT_NE(file.path().filename(), "handle.json");
}

INSTANTIATE_TEST_SUITE_P(Handlers, InterruptedUpdateTest, testing::ValuesIn(allCuts()),
                         [](const auto& info) { return nameOf(info.param); });

} // namespace
