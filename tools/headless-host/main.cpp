// Runs the framework without a window, as the desktop program would: for trying it, for tests and for
// measuring. It ends cleanly on SIGINT or SIGTERM, and when its terminal is closed.
#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Sessions/ISessionManager.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Api/TesselRuntime.h"
#include "Api/Updates/EnterpriseConnector.h"
#include "Base/TypeConverter.h"
#include "Platform/Processes.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Processes/MacGlobalMutex.h"

#include <csignal>
#include <iostream>
#include <optional>

namespace {

/// While it lives, it prints a line when another maker's audio device comes or goes.
class OtherMakersDevices : public IGenericDeviceCallback {
public:
    OtherMakersDevices() {
        if (getDeviceManager(&m_manager) == DM_RESULT_SUCCESS) m_manager->registerCallback(this);
    }
    ~OtherMakersDevices() override {
        if (m_manager) m_manager->unregisterCallback(this);
    }

    void onNonCvxDeviceAdded(NonCvxDeviceArgs args) override { print("come", args); }
    void onNonCvxDeviceRemoved(NonCvxDeviceArgs args) override { print("gone", args); }
    void onGenericDeviceAdded(IDevice*, const wchar_t*) override {}
    void onGenericDeviceRemoved(const wchar_t*) override {}
    void onGenericSystemSuspending() override {}
    void onGenericSystemResuming() override {}

private:
    static void print(const char* what, const NonCvxDeviceArgs& args) {
        std::cout << "Another maker's audio device has " << what << ": " << utf8(args.nameText) << " ("
                  << utf8(args.idText) << ")" << std::endl;
    }

    IDeviceManager* m_manager = nullptr;
};

} // namespace

int main() {
    const sigset_t endSignals = Platform::blockEndSignals();
    const auto guard = Corvex::takeSingleInstanceGuard();
    if (!guard) {
        std::cerr << "Another instance of Corvex Atrium is already running" << std::endl;
        return 1;
    }

    SetAtriumRunningMode();
    if (InitTesselRuntime() != 0) {
        std::cerr << "Corvex Atrium cannot start: the log under ~/Library tells why." << std::endl;
        return 1;
    }
    InitTesselSupportModules();

    IConfigurationManager* configuration = nullptr;
    if (getConfigManager(&configuration) == 0) configuration->Init();
    ISessionManagerInt* plugins = nullptr;
    if (getSessionManagerInt(&plugins) == SM_RESULT_SUCCESS)
        plugins->SetPluginPaths({Corvex::PathUtils::getSoftphonePluginDirectory()});
    ISessionManager* sessions = nullptr;
    if (getSessionManager(&sessions) == SM_RESULT_SUCCESS) sessions->setOption(SM_OPTION_PLUGINS, 1);
    if (configuration) configuration->Apply();
    EnterpriseConnector* connector = nullptr;
    if (getEnterpriseConnector(&connector) == 0) connector->Init();
    std::optional<OtherMakersDevices> otherMakersDevices(std::in_place);
    std::cout << "Corvex Atrium is running." << std::endl;
    bool isServing = false;
    if (sessions) sessions->getActive(PluginId::Rest, isServing);
    if (!isServing)
        std::cerr << "But its web service is not: the log under ~/Library tells why." << std::endl;

    int signal = 0;
    sigwait(&endSignals, &signal);
    std::cout << "Shutting down." << std::endl;
    otherMakersDevices.reset();
    if (connector) connector->Exit();
    if (configuration) configuration->Exit();
    ShutDownTesselRuntime();
}
