#pragma once

#include "tests/Support/FirmwareUpdates.h"

#include <functional>
#include <memory>

/// One handler's row in the table of interrupted updates. tests/Firmware/InterruptedUpdateTest.cpp cuts its
/// update at each of the reports in three ways, and then has another run finish it.
struct InterruptedUpdate {
    std::string name;
    PID_T pid;
    std::function<std::unique_ptr<InterruptibleDevice>(const PlayOptions&)> makeDevice;
    UpdateArchive archive;        ///< keep it small
    UpdatableDevice::Bytes image; ///< what the device holds after the whole update
    /// Numbers for `UpdatableDevice::dropOutAt`: each kind of report, the first, a middle and the last block.
    std::vector<size_t> cuts;
    /// For the run whose device drops out. Above 10, for a handler that waits for minutes, the other runs are
    /// faster too, and time-outs keep some real time (`Platform::PatientWaits`).
    int clockFactor = 10;
    bool needsCsrHidLibrary = false; ///< it runs with the stand-in
};

std::vector<InterruptedUpdate> interruptedUpdates();
