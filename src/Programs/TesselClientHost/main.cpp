#include "Programs/TesselClientHost/Qt/DesktopSession.h"
#include "Programs/TesselClientHost/Startup/Roles.h"

#include <cstdlib>
#include <unistd.h>

int main(int argc, char** argv) {
    // The browser's sandbox cannot start for root. The environment may be changed only before there are
    // threads.
    if (geteuid() == 0) setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", true);
    // Otherwise a screen reader finds an empty window, or none when it starts after the program.
    setenv("QTWEBENGINE_ENABLE_LINUX_ACCESSIBILITY", "1", false);
    setenv("QT_LINUX_ACCESSIBILITY_ALWAYS_ON", "1", false);
    // The browser sets this one while the framework starts on another thread. That is safe only when the
    // variable exists already.
    setenv("force_s3tc_enable", "true", true);
    using namespace ClientHost;
    return runRoles(CommandLine(argc, argv), {showAlert, runDesktopSession});
}
