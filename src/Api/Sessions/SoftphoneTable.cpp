#include "Api/Sessions/SoftphoneTable.h"

// clang-format off
const std::map<int32_t, std::wstring> corvexPlugins = {
    {0,    PluginName::Undefined},
    {1000, PluginName::AvayaOneXCommunicator},
    {1100, PluginName::AvayaOneXAgent},
    {1200, PluginName::AvayaIPSoftphone},
    {1300, PluginName::AvayaIPAgent},
    {1400, PluginName::CiscoIPCommunicator},
    {1500, PluginName::CiscoUCClientsCSF},
    {1700, PluginName::NECSP350},
    {1800, PluginName::Webex},
    {2000, PluginName::ShoreTelCommunicator},
    {2100, PluginName::MicrosoftSkypeForBusiness},
    {2200, PluginName::Skype},
    {2300, PluginName::Wmp},
    {2500, PluginName::ITunes},
    {2600, PluginName::COM_SERVER},
    {2700, PluginName::Rest},
    {2800, PluginName::MicrosoftLync2013},
    {2900, PluginName::Swyx},
    {3000, PluginName::AvayaAuraAgentDesktop},
    {3100, PluginName::CiscoJabber},
    {3400, PluginName::AvayaACA},
    {3500, PluginName::BroadsoftUCOne},
    {3600, PluginName::Larkspur},
    {3700, PluginName::Genesys},
    {3800, PluginName::CitrixVDIS4B},
    {3900, PluginName::CiscoVXME},
    {4100, PluginName::BroadsoftUCOneWeb},
    {4300, PluginName::Zoom},
    {4400, PluginName::MicrosoftTeams},
    {4500, PluginName::AvayaIXWorkplace},
    {4600, PluginName::WebexTeams},
};

const std::map<std::wstring, int32_t> pluginExecutables = {
    {PluginExecutable::AvayaOneXCommunicator,       1000},
    {PluginExecutable::AvayaOneXAgent,              1100},
    {PluginExecutable::AvayaIPSoftphone,            1200},
    {PluginExecutable::AvayaIPAgent,                1300},
    {PluginExecutable::CiscoIPCommunicator,         1400},
    {PluginExecutable::CiscoUCClientsCSF,           1500},
    {PluginExecutable::NECSP350,                    1700},
    {PluginExecutable::Webex,                       1800},
    {PluginExecutable::ShoreTelCommunicator,        2000},
    {PluginExecutable::MicrosoftOfficeCommunicator, 2100},
    {PluginExecutable::Skype,                       2200},
    {PluginExecutable::Wmp,                         2300},
    {PluginExecutable::ITunes,                      2500},
    {PluginExecutable::MicrosoftLync2013,           2800},
    {PluginExecutable::Swyx,                        2900},
    {PluginExecutable::AvayaAuraAgentDesktop,       3000},
    {PluginExecutable::CiscoJabber,                 3100},
    {PluginExecutable::CUCILync,                    3100},
    {PluginExecutable::CommunicatorForLync2013,     3400},
    {PluginExecutable::BroadsoftUCOne,              3500},
    {PluginExecutable::Larkspur,                    3600},
    {PluginExecutable::Genesys,                     3700},
    {PluginExecutable::CitrixVDIS4B,                3800},
    {PluginExecutable::CiscoVXME,                   3900},
    {PluginExecutable::Zoom,                        4300},
    {PluginExecutable::MicrosoftTeams,              4400},
    {PluginExecutable::AvayaIXWorkPlace,            4500},
    {PluginExecutable::WebexTeams,                  4600},
};
// clang-format on

std::map<int32_t, std::wstring> softphoneVersions = [] {
    std::map<int32_t, std::wstring> versions;
    for (const auto& [id, name] : corvexPlugins)
        versions[id];
    return versions;
}();
