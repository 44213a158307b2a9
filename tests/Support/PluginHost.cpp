#include "tests/Support/PluginHost.h"

#include "Api/Devices/IDevice.h"
#include "Api/TesselRuntime.h"
#include "tests/Support/Eventually.h"

#include <dlfcn.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <stdexcept>
#include <string>
#include <vector>

namespace fs = std::filesystem;

namespace {

// The log function has no object.
std::mutex s_mutex;
std::vector<std::string> s_log;
std::string s_states;

template <typename Function>
Function* exported(void* module, const char* name) {
    return reinterpret_cast<Function*>(dlsym(module, name));
}

} // namespace

PluginHost::PluginHost(const char* module, const wchar_t* className, uint16_t productId)
    : m_module(dlopen(module, RTLD_NOW | RTLD_LOCAL)), headset(productId) {
    if (!m_module) throw std::runtime_error(dlerror());
    s_log.clear();
    s_states.clear();
    const fs::path resources = framework() / "Resources";
    fs::create_directories(resources);
    fs::copy(fs::path(__FILE__).parent_path() / "../../Resources/CorvexDevices.xml", resources);
    std::ofstream(resources / "Tessel.config") << R"({"clientMode": "XQ"})";

    SetAtriumRunningMode();
    if (InitTesselRuntime() != 0) throw std::runtime_error("the runtime did not start");
    InitTesselSupportModules();
    getSessionManager(&sessions);
    getSessionManagerInt(&sessionsInt);
    sessions->registerCallback(this);
    headset.plug();
    if (!headsetComesTo(CallHeadset::SignedOn) || !eventually([this] { return !headsetPath().empty(); }))
        throw std::runtime_error("the headset was not taken");

    LogWriter_setLogLevel(LogLevelDebug);
    exported<PluginFunction>(m_module, "getPlugin")(className, &m_plugin);
    m_plugin->init(this, this);
}

PluginHost::~PluginHost() {
    m_plugin->exit();
    if (const auto release = exported<PluginReleaseFunction>(m_module, "releasePlugin")) release();
    ShutDownTesselRuntime();
    dlclose(m_module);
}

int32_t PluginHost::pluginCount() const {
    return exported<PluginCountFunction>(m_module, "getPluginCount")();
}

PluginProperties PluginHost::properties(int32_t index) const {
    return exported<PluginPropertiesFunction>(m_module, "getPluginProperties")(index);
}

std::string PluginHost::states() const {
    const std::lock_guard lock(s_mutex);
    return s_states;
}

bool PluginHost::statesComeTo(const std::string& expected) const {
    return eventually([&] { return states() == expected; });
}

int PluginHost::logged(const std::string& text) const {
    const std::lock_guard lock(s_mutex);
    return static_cast<int>(
        std::ranges::count_if(s_log, [&](const std::string& line) { return line.find(text) != line.npos; }));
}

std::wstring PluginHost::headsetPath() const {
    IDevice* device = nullptr;
    wchar_t path[256] = {};
    if (sessions->getActiveDevice(&device) != SM_RESULT_SUCCESS) return {};
    device->getDevicePath(path, std::size(path));
    device->Release();
    return path;
}

bool PluginHost::headsetComesTo(CallHeadset::Output output, bool isOn) const {
    return eventually([&] { return headset.has(output) == isOn; });
}

bool PluginHost::OnCallStateChanged(const CallStateEventArgs& args) {
    calls.add(args);
    return true;
}

SMResult PluginHost::setPluginStatus(int32_t id, PluginState state) {
    const SMResult result = sessions->setPluginStatus(id, state);
    const std::lock_guard lock(s_mutex);
    s_states += std::to_string(state);
    return result;
}

SMResult PluginHost::registerSession(const wchar_t* name, int32_t id, ISession** made) {
    const SMResult result = sessionsInt->registerSession(name, id, made);
    session = static_cast<Session*>(*made);
    return result;
}

SMResult PluginHost::unregisterSession(ISession* ended) {
    session = nullptr;
    return sessions->unregisterSession(ended);
}

SMResult PluginHost::registerCallback(ISessionManagerEvents* events) {
    m_listener = events;
    return sessions->registerCallback(events);
}

LogFunction PluginHost::GetLoggerProxy() {
    return [](LogLevel, const char* message, const char*, const char*) {
        const std::lock_guard lock(s_mutex);
        s_log.push_back(message);
    };
}
