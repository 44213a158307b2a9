#pragma once

#include "Plugins/Softphones/Bramble/AccessoryAPI.h"

namespace Jabber {

/// The plug-in's version, as Jabber's log shows it.
inline constexpr char kModuleVersion[] = "0.0.1.1";

/// What Jabber offers the plug-in: its call control and its log.
class JabberClient {
public:
    /// Obtains the tables and the logger. Returns false, after a line in the product's log, when Jabber
    /// refuses one. Afterwards any thread may use the object.
    bool open(accessoryAPIEntryPoint_t entryPoint);

    const Accessory_CallControlAPI_v1_0_t& callControl() const { return m_callControl; }
    /// Writes one line to Jabber's log. The formatted text is cut at 255 bytes.
    [[gnu::format(printf, 3, 4)]] void WriteLog(Accessory_LogMsg_Severity severity, const char* format,
                                                ...) const;

private:
    Accessory_CallControlAPI_v1_0_t m_callControl{};
    Accessory_LoggerAPI_v1_0_t m_loggerTable{};
    mutable ACCLogger_t m_logger{};
};

} // namespace Jabber
