// Runs the framework without a window, as the desktop program would: for trying it, for tests and for
// measuring. It ends cleanly on SIGINT or SIGTERM.
#include "CallManager/Sessions/ISessionManager.h"
#include "CallManager/Sessions/ISessionManagerInt.h"
#include "Config/IConfigurationManager.h"
#include "TesselRuntime/TesselRuntime.h"
#include "Utility/PathUtils.h"

#include <csignal>
#include <iostream>

int main() {
    // Blocked before any thread starts, so that the signals wait for sigwait() below.
    sigset_t endSignals;
    sigemptyset(&endSignals);
    sigaddset(&endSignals, SIGINT);
    sigaddset(&endSignals, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &endSignals, nullptr);

    SetAtriumRunningMode();
    InitTesselRuntime();
    InitTesselSupportModules();

    IConfigurationManager* configuration = nullptr;
    if (getConfigManager(&configuration) == 0) configuration->Init();
    ISessionManagerInt* plugins = nullptr;
    if (getSessionManagerInt(&plugins) == SM_RESULT_SUCCESS)
        plugins->SetPluginPaths({Corvex::PathUtils::getSoftphonePluginDirectory()});
    ISessionManager* sessions = nullptr;
    if (getSessionManager(&sessions) == SM_RESULT_SUCCESS) sessions->setOption(SM_OPTION_PLUGINS, 1);
    if (configuration) configuration->Apply();
    std::cout << "Corvex Atrium is running." << std::endl;

    int signal = 0;
    sigwait(&endSignals, &signal);
    std::cout << "Shutting down." << std::endl;
    if (configuration) configuration->Exit();
    ShutDownTesselRuntime();
}
