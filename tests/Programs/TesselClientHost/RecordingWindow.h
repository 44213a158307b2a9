#pragma once

#include "Programs/TesselClientHost/Window/IMainWindow.h"

#include <string>
#include <vector>

/// Notes what is asked of the window, for one thread.
struct RecordingWindow : ClientHost::IMainWindow {
    void bringToFront() override { done.push_back("front"); }
    void runScript(const std::string& script) override { done.push_back(script); }
    void CloseAllBrowsers() override { done.push_back("close"); }
    void OnUIReady() override { done.push_back("ready"); }

    std::vector<std::string> done;
};
