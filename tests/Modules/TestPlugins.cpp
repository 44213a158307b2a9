// A plug-in module whose plug-ins are described by the test that loads it; see PluginModules.h.
#include "Api/Sessions/IPlugin.h"
#include "Portico/Export.h"
#include "Portico/FileInfo.h"
#include "tests/CallManager/Sessions/PluginModules.h"

#include <dlfcn.h>

#include <cstdlib>
#include <map>
#include <memory>
#include <string>

PORTICO_FILE_VERSION("3.25.1.2");

namespace {

PluginModules::Module& findModule() {
    Dl_info info{};
    ::dladdr(reinterpret_cast<void*>(&findModule), &info);
    const auto address = std::stoull(std::getenv("TESSEL_TEST_PLUGINS"));
    return reinterpret_cast<PluginModules*>(address)->modules.at(info.dli_fname);
}

struct InMemory {
    PluginModules::Module& module = findModule();
    InMemory() { ++module.open; }
    ~InMemory() { --module.open; }
};
const InMemory inMemory;

class TestPlugin : public IPlugin {
public:
    explicit TestPlugin(PluginModules::Entry& entry) : m_entry(entry) {}
    virtual ~TestPlugin() = default;

    int32_t init(ISessionManager* manager, ISessionManagerInt* managerInt) override {
        ++m_entry.inits;
        return m_entry.init ? m_entry.init(manager, managerInt) : 0;
    }
    int32_t exit() override {
        ++m_entry.exits;
        return m_entry.exit ? m_entry.exit() : 0;
    }
    int32_t getPluginName(wchar_t*, int32_t) override { return 0; }

private:
    PluginModules::Entry& m_entry;
};

std::map<std::wstring, std::unique_ptr<TestPlugin>> objects;

} // namespace

extern "C" TESSEL_API int32_t getPluginCount() {
    return static_cast<int32_t>(inMemory.module.entries.size());
}

extern "C" TESSEL_API PluginProperties getPluginProperties(int32_t index) {
    const PluginModules::Entry& entry = inMemory.module.entries.at(index);
    PluginProperties properties{};
    properties.id = entry.id;
    entry.name().copy(properties.name, 63);
    entry.name().copy(properties.className, 63);
    entry.type.copy(properties.type, 31);
    properties.initOnLoad = entry.initOnLoad;
    properties.active = entry.active;
    properties.canBeDefault = true;
    return properties;
}

extern "C" TESSEL_API int32_t getPlugin(const wchar_t* className, IPlugin** plugin) {
    for (PluginModules::Entry& entry : inMemory.module.entries) {
        if (entry.name() != className) continue;
        std::unique_ptr<TestPlugin>& object = objects[className];
        if (!object) object = std::make_unique<TestPlugin>(entry);
        *plugin = object.get();
    }
    return 0;
}

// The same module can play the Lync interface module; its first entry tells how.
extern "C" TESSEL_API int32_t InitLyncInterface(ISessionManager* manager, ISessionManagerInt* managerInt) {
    return TestPlugin(inMemory.module.entries.at(0)).init(manager, managerInt);
}

extern "C" TESSEL_API int32_t ExitLyncInterface() {
    return TestPlugin(inMemory.module.entries.at(0)).exit();
}

extern "C" TESSEL_API int32_t releasePlugin() {
    ++inMemory.module.releases;
    objects.clear();
    return 0;
}
