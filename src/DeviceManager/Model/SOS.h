#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>

/// The loaded modules of one kind, `T` being a SOL: one for each path. Any thread may use it.
template <typename T>
class SOS {
public:
    /// Loads the module on first use; passes on what its constructor throws.
    std::shared_ptr<T> Load(const std::filesystem::path& path) {
        const std::lock_guard lock(m_mutex);
        const auto known = m_modules.find(path);
        return known != m_modules.end() ? known->second
                                        : m_modules.emplace(path, std::make_shared<T>(path)).first->second;
    }

    /// Returns 0 when the module is not loaded afterwards, and -1 when it refuses.
    int Unload(const std::filesystem::path& path) {
        const std::lock_guard lock(m_mutex);
        const auto known = m_modules.find(path);
        if (known == m_modules.end()) return 0;
        const int result = known->second->unload();
        if (result == 0) m_modules.erase(known);
        return result;
    }

    /// Returns the number of modules that refuse to unload. Those stay loaded.
    int UnloadAll() {
        std::unique_lock lock(m_mutex);
        const auto modules = m_modules;
        lock.unlock();
        int refused = 0;
        for (const auto& [path, module] : modules)
            refused += Unload(path) != 0;
        return refused;
    }

private:
    std::mutex m_mutex;
    std::map<std::filesystem::path, std::shared_ptr<T>> m_modules;
};
