#pragma once

#include "tests/Support/FirmwareUpdates.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <ostream>
#include <string>
#include <vector>

/// One handler's row in the table of interrupted updates.
struct InterruptedUpdate {
    std::string name;
    PID_T pid;
    std::function<std::unique_ptr<InterruptibleDevice>(const PlayOptions&)> makeDevice;
    UpdateArchive archive;        ///< keep it small
    UpdatableDevice::Bytes image; ///< what the device holds after the whole update
    /// Numbers for `UpdatableDevice::dropOutAt`: each kind of report, the first, a middle and the last block.
    std::vector<size_t> cuts;
    /// For the run whose device drops out. Above 10, for a handler that waits for minutes, the other runs are
    /// faster too.
    int clockFactor = 10;
    const char* csrHidLibrary = nullptr; ///< the stand-in, for a handler that needs it
    std::string language = {};           ///< that the first run is asked for
};

/// One way to interrupt an update at one of its reports.
struct UpdateCut {
    enum How { ReportLost, AnswerLost, Killed };

    InterruptedUpdate update;
    size_t report;
    How how;
};

/// Prints a name such as "Tavik_Killed3".
void PrintTo(const UpdateCut& cut, std::ostream* out);

/// Each update at each of its reports, in all three ways.
std::vector<UpdateCut> cutsOf(const std::vector<InterruptedUpdate>& updates);

/// Runs the update in a child process and cuts it. Expects "done" only with the whole image, and otherwise
/// that the record stays and a second run finishes the update. Pass UPDATE_DRIVER.
void interruptAndFinish(const UpdateCut& cut, const std::filesystem::path& driver);
