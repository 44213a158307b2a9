#include "tests/Support/InterruptedUpdates.h"

#include "Base/TypeConverter.h"
#include "Platform/ChildProcess.h"
#include "Utility/Files/ArchiveUtils.h"

#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

fs::path bundleOf(const fs::path& program) {
    return program.parent_path().parent_path().parent_path();
}

/// Copies the driver into a bundle of its own, which also has `library` as "CsrHidDfu.so".
fs::path withCsrHidLibrary(const fs::path& driver, const fs::path& library, const fs::path& folder) {
    const fs::path built = bundleOf(driver), own = folder / "bundle" / built.filename();
    const fs::path copy = own / driver.lexically_relative(built);
    for (const auto& entry : fs::recursive_directory_iterator(built)) {
        if (entry.is_directory()) continue;
        const fs::path link = own / entry.path().lexically_relative(built);
        create_directories(link.parent_path());
        create_symlink(entry.path(), link);
    }
    remove(copy); // a link would lead it back to the built bundle
    copy_file(driver, copy);
    copy_file(library, own / "Contents/DevicePlugins/CsrHidDfu.so");
    return copy;
}

/// A home folder, a device and an archive, which outlive the runs of the product.
struct Desk {
    /// Runs the product in a child process, and returns the ends that it has reported: "done " or "failed ".
    std::string run(int clockFactor, size_t killAt = 0) {
        const fs::path file = home.path() / "output";
        remove(file);
        std::vector<std::string> arguments{productId, archive, std::to_string(clockFactor)};
        if (!language.empty())
            arguments.insert(arguments.begin(), {"--language", std::exchange(language, "")});
        const auto product = Platform::ChildProcess::start(driver, arguments, file);
        device->atReport(killAt, [pid = product->pid()] { ::kill(pid, SIGKILL); });
        plugWhenPossible(*device);
        if (!product->wait(5min)) ::kill(product->pid(), SIGKILL);
        product->wait();
        device->unplug();

        output = Corvex::ArchiveUtils::getFileContents(file);
        std::istringstream lines(output);
        std::string ends;
        for (std::string line; std::getline(lines, line);)
            if (line == "done" || line == "failed") ends += line + " ";
        EXPECT_EQ(product->exitCode(), killAt != 0 ? SIGKILL : ends == "done " ? 0 : 1) << output;
        return ends;
    }

    /// Counts the record and the copy of the archive.
    int recoveryFiles() const {
        return exists(recoveryFile(productId + ".xml")) + exists(recoveryFile(productId + ".zip"));
    }

    const InterruptedUpdate& update;
    const fs::path& builtDriver;
    const std::string productId = longtostr(update.pid, 16);
    const TemporaryHome home{};
    /// The folder of the recovery store is named after the program.
    const Corvex::InstalledProgram program{bundleOf(builtDriver)};
    const std::string driver = update.csrHidLibrary
                                   ? withCsrHidLibrary(builtDriver, update.csrHidLibrary, home.path())
                                   : builtDriver;
    const VirtualBus bus{};
    const std::string archive = update.archive.write();
    const std::unique_ptr<InterruptibleDevice> device = update.makeDevice(onTheVirtualBus(update.pid));
    std::string language = update.language; ///< for the next run
    std::string output = {};                ///< of the last one
};

} // namespace

void PrintTo(const UpdateCut& cut, std::ostream* out) {
    const char* const ways[] = {"_ReportLost", "_AnswerLost", "_Killed"};
    *out << cut.update.name << ways[cut.how] << cut.report;
}

std::vector<UpdateCut> cutsOf(const std::vector<InterruptedUpdate>& updates) {
    std::vector<UpdateCut> cuts;
    for (const InterruptedUpdate& update : updates)
        for (const size_t report : update.cuts)
            for (const auto how : {UpdateCut::ReportLost, UpdateCut::AnswerLost, UpdateCut::Killed})
                cuts.push_back({update, report, how});
    return cuts;
}

void interruptAndFinish(const UpdateCut& cut, const fs::path& driver) {
    Desk desk{cut.update, driver};
    // For the runs that must not fail because an answer was slow.
    const int calmClockFactor = cut.update.clockFactor > 10 ? 20 : 4;
    if (cut.how == UpdateCut::Killed) {
        EXPECT_EQ(desk.run(calmClockFactor, cut.report), "") << desk.output;
    } else {
        desk.device->dropOutAt(cut.report, cut.how == UpdateCut::AnswerLost);
        const std::string ends = desk.run(cut.update.clockFactor);
        if (ends == "done ") {
            EXPECT_EQ(desk.device->image(), cut.update.image) << desk.output;
            return;
        }
        EXPECT_EQ(ends, "failed ") << desk.output;
    }
    EXPECT_EQ(desk.recoveryFiles(), 2);

    desk.device->dropOutAt(0);
    EXPECT_EQ(desk.run(calmClockFactor), "done ") << desk.output;
    EXPECT_EQ(desk.device->image(), cut.update.image);
    EXPECT_EQ(desk.recoveryFiles(), 0);
    for (const auto& file : fs::recursive_directory_iterator(desk.home.path()))
        EXPECT_FALSE(file.path().filename().string().starts_with("handle"));
}
