#pragma once

#include "Api/Sessions/ISessionManagerInt.h"

#include <atomic>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <string>

/// Test helper: plug-in modules that do as the test says. Each is a real module, a copy of TestPlugins.cpp's,
/// and finds this process's description of itself by its path.
struct PluginModules {
    /// One plug-in of a module.
    struct Entry {
        int32_t id;
        bool initOnLoad = true;
        bool active = false;
        std::function<int32_t(ISessionManager*, ISessionManagerInt*)> init;
        std::function<int32_t()> exit;
        std::atomic<int> inits = 0, exits = 0;
        std::wstring type = L"Softphone";

        std::wstring name() const { return L"Plug-in " + std::to_wstring(id); }
        bool runs() const { return inits > exits; }
    };
    struct Module {
        std::deque<Entry> entries;
        std::atomic<int> open = 0; ///< 1 while the module is in memory
        std::atomic<int> releases = 0;
    };

    /// Lives as long as the process, as modules may.
    static PluginModules& instance() {
        static PluginModules& modules = *new PluginModules;
        return modules;
    }

    /// Copies the module, TEST_PLUGINS, to this file; its entries are added to the answer.
    Module& add(const std::filesystem::path& module, const std::filesystem::path& file) {
        std::filesystem::copy_file(module, file);
        ::setenv("TESSEL_TEST_PLUGINS", std::to_string(reinterpret_cast<uintptr_t>(this)).c_str(), true);
        return modules[file];
    }

    std::map<std::string, Module> modules;
};
