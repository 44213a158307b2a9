#include "ClientRestAPI/PluginRestService.h"

#include "Api/Sessions/SoftphoneTable.h"
#include "Api/Sessions/TesselUtils.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <filesystem>
#include <limits>
#include <map>
#include <string>
#include <vector>

namespace LocalApi {
namespace {

// Any program of the computer can register under any name. These bounds keep the list within one answer.
constexpr size_t kMostPrograms = 24;
constexpr size_t kLongestProgramName = 60;

/// Whether the plug-in needs a library of the softphone's maker that is not installed.
bool lacksLibrary(int32_t pluginId) {
    std::error_code ignored;
    return pluginId == PluginId::Zoom &&
           !std::filesystem::exists(Corvex::PathUtils::getZoomSdkFilePath(), ignored);
}

Json::Value describeProgram(const ThirdPartyAppPluginEventArgs& program) {
    return object({{"id", program.pluginId},
                   {"name", utf8(std::wstring(program.name).substr(0, kLongestProgramName))}});
}

} // namespace

PluginRestService::PluginRestService(ISessionManagerInt* sessions, IConfigurationManager* configuration,
                                     ChangeQueue& changes)
    : m_sessions(sessions), m_configuration(configuration), m_changes(changes) {
    if (m_sessions) m_sessions->regCbPluginEvents(this);
}

PluginRestService::~PluginRestService() {
    if (m_sessions) m_sessions->unregCbPluginEvents(this);
}

Json::Value PluginRestService::execute(const std::string& command, const Fields& fields) {
    // clang-format off
    static constexpr Command<PluginRestService> kCommands[] = {
        {"getsoftphonelist", &PluginRestService::getSoftphoneList},
        {"load",             &PluginRestService::load},
        {"unload",           &PluginRestService::unload},
    };
    // clang-format on
    return dispatch(*this, kCommands, command, fields);
}

Json::Value PluginRestService::getSoftphoneList(const Fields&) {
    std::vector<ThirdPartyAppPluginEventArgs> programs = required(m_sessions).GetThirdPartyApps();
    // A plug-in is among the plug-ins.
    std::erase_if(programs, [this](const ThirdPartyAppPluginEventArgs& program) {
        PluginMetadata ignored;
        return m_sessions->GetPluginProperties(program.pluginId, ignored) == SM_RESULT_SUCCESS;
    });
    programs.resize(std::min(programs.size(), kMostPrograms));
    const auto describePlugin = [this](const auto& entry) { return describe(entry.second); };
    return object({{"plugins", arrayOf(required(m_configuration).GetPluginConfig(), describePlugin)},
                   {"programs", arrayOf(programs, describeProgram)}});
}

Json::Value PluginRestService::describe(const PluginInfo& plugin) {
    PluginMetadata facts;
    m_sessions->GetPluginProperties(plugin.pluginId, facts);
    // clang-format off
    return object({
        {"id",                 plugin.pluginId},
        {"name",               plugin.name.empty() ? plugin.pluginName : plugin.name},
        {"enabled",            plugin.enabled},
        {"locked",             plugin.locked},
        {"status",             plugin.status},
        {"type",               facts.type},
        {"loaded",             facts.loaded && facts.state != PLUGIN_STATE_UNLOADED},
        {"running",            facts.active || facts.state == PLUGIN_STATE_ATTACHED},
        {"active",             facts.active},
        {"lacksLibrary",       lacksLibrary(plugin.pluginId)},
        {"inCall",             facts.inCall},
        {"version",            facts.fileVersion},
        {"softphoneVersion",   utf8(facts.softphoneVersion)},
        {"canBeDefault",       facts.canBeDefault && TesselUtils::isPluginSupported(plugin.pluginId)},
        {"canEscalateToVoice", facts.canEscalateToVoice},
    });
    // clang-format on
}

int32_t PluginRestService::changeablePlugin(const Fields& fields) {
    const auto id = static_cast<int32_t>(fields.number("id", 0, std::numeric_limits<int32_t>::max()));
    const std::map<int32_t, PluginInfo> plugins = required(m_configuration).GetPluginConfig();
    if (plugins.contains(id) && plugins.at(id).locked)
        throw Refusal("An administrator has locked this plug-in.");
    return id;
}

Json::Value PluginRestService::load(const Fields& fields) {
    if (required(m_sessions).LoadPlugin(changeablePlugin(fields)) != SM_RESULT_SUCCESS)
        throw Refusal("The plug-in could not be loaded.");
    return done();
}

Json::Value PluginRestService::unload(const Fields& fields) {
    if (required(m_sessions).UnloadPlugin(changeablePlugin(fields)) != SM_RESULT_SUCCESS)
        throw Refusal("The plug-in could not be unloaded.");
    return done();
}

} // namespace LocalApi
