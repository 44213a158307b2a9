#include "TesselRuntime/SoftwareCheckHandler.h"

#include "Api/TesselRuntime.h"
#include "Api/Updates/IUpdateHandler.h"
#include "Base/Trace.h"

#include <utility>

SoftwareCheckHandler::SoftwareCheckHandler(IConnectionInfoManager* manager) : m_manager(manager) {
    if (m_manager) m_manager->subscribeListener(this);
}

SoftwareCheckHandler::~SoftwareCheckHandler() {
    if (m_manager) m_manager->unsubscribeListener(this);
}

void SoftwareCheckHandler::OnAuthenticationStatusChanged(const AuthConnectionStatus& status) {
    if (status.authenticated && !std::exchange(m_hasAsked, true)) ReceiveSWCheck();
}

void SoftwareCheckHandler::ReceiveSWCheck() {
    FUNCLOG;
    if (IUpdateHandler* updates = nullptr; getUpdateCoordinator(&updates) == 0)
        updates->ReceiveSWcheck(nullptr);
}
