#include "Plugins/Softphones/Bramble/JabberClient.h"

#include "Base/Trace.h"

#include <cstdarg>
#include <cstdio>
#include <string>

namespace Jabber {

bool JabberClient::open(accessoryAPIEntryPoint_t entryPoint) {
    const char* failure = nullptr;
    if (!entryPoint || entryPoint(ACCESSORY_CALL_CONTROL_API, &m_callControl) == ACCESSORY_FAILURE)
        failure = "Failed to get call control AM API.";
    else if (entryPoint(ACCESSORY_LOGGER_API, &m_loggerTable) == ACCESSORY_FAILURE)
        failure = "Fail to get the logger API.";
    else if (m_loggerTable.getLogger("CVXBramble", &m_logger) == ACCESSORY_FAILURE)
        failure = "Fail to get the logger.";
    if (failure) LOG_ERROR(failure);
    return !failure;
}

void JabberClient::WriteLog(Accessory_LogMsg_Severity severity, const char* format, ...) const {
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    const std::string line = std::string("CVXBramble v.").append(kModuleVersion).append(": ").append(text);
    m_loggerTable.writeLog(&m_logger, severity, line.c_str());
}

} // namespace Jabber
