#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>

class IDevice;

/// The classes that can serve devices in one role, by their names. Any thread may use it.
template <typename Handler>
class HandlerRegistry {
public:
    using Factory = std::function<Handler*(IDevice*)>;

    /// A second registration of a name replaces the first.
    void add(const std::wstring& name, Factory factory) {
        const std::lock_guard lock(m_mutex);
        m_factories[name] = std::move(factory);
    }

    /// Returns a new object for the device, or null for a name that is not registered. Exceptions of the
    /// constructor pass through.
    Handler* create(const std::wstring& name, IDevice* device) const {
        Factory factory;
        {
            const std::lock_guard lock(m_mutex);
            if (const auto known = m_factories.find(name); known != m_factories.end())
                factory = known->second;
        }
        return factory ? factory(device) : nullptr;
    }

private:
    mutable std::mutex m_mutex;
    std::map<std::wstring, Factory> m_factories;
};
