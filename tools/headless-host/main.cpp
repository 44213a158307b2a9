// Runs the framework without a window, as the desktop program would: for trying it, for tests and for
// measuring. It ends cleanly on SIGINT or SIGTERM, and when its terminal is closed.
#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Sessions/ISessionManager.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Api/TesselRuntime.h"
#include "Utility/PathUtils.h"

#include <csignal>
#include <iostream>

int main() {
    // Blocked before any thread starts, so that the signals wait for sigwait() below.
    sigset_t endSignals;
    sigemptyset(&endSignals);
    sigaddset(&endSignals, SIGINT);
    sigaddset(&endSignals, SIGTERM);
    struct sigaction atHangUp {};
    sigaction(SIGHUP, nullptr, &atHangUp);
    if (atHangUp.sa_handler != SIG_IGN) sigaddset(&endSignals, SIGHUP); // nohup ignores it
    pthread_sigmask(SIG_BLOCK, &endSignals, nullptr);
    std::signal(SIGPIPE, SIG_IGN); // who read the output may have left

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
    std::cout << "Corvex Atrium is running." << std::endl;
    bool isServing = false;
    if (sessions) sessions->getActive(PluginId::Rest, isServing);
    if (!isServing)
        std::cerr << "But its web service is not: the log under ~/Library tells why." << std::endl;

    int signal = 0;
    sigwait(&endSignals, &signal);
    std::cout << "Shutting down." << std::endl;
    if (configuration) configuration->Exit();
    ShutDownTesselRuntime();
}
