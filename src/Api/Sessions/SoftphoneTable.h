#pragma once

#include <cstdint>
#include <map>
#include <string>

/// The softphones, media players and services that the product knows, with the names that all parts of it
/// use. The constants are arrays, so that tables of other files can be built from them at load.

namespace PluginType {
inline constexpr wchar_t Softphone[] = L"Softphone";
inline constexpr wchar_t Media[] = L"Media";
inline constexpr wchar_t Service[] = L"Service";
} // namespace PluginType

/// Ids of the plug-ins with rules of their own. Each constant is named like its counterpart in PluginName.
namespace PluginId {
// clang-format off
inline constexpr int32_t MicrosoftSkypeForBusiness = 2100;
inline constexpr int32_t COM_SERVER                = 2600;
inline constexpr int32_t Rest                      = 2700;
inline constexpr int32_t MicrosoftLync2013         = 2800;
inline constexpr int32_t BroadsoftUCOne            = 3500;
inline constexpr int32_t Citrix                    = 4000;
inline constexpr int32_t BroadsoftUCOneWeb         = 4100;
inline constexpr int32_t SoundScape                = 4200;
inline constexpr int32_t Zoom                      = 4300;
// clang-format on
} // namespace PluginId

/// Display names.
namespace PluginName {
// clang-format off
inline constexpr wchar_t Undefined[]                 = L"";
inline constexpr wchar_t AvayaOneXCommunicator[]     = L"Avaya one-X Communicator";
inline constexpr wchar_t AvayaOneXAgent[]            = L"Avaya one-X Agent";
inline constexpr wchar_t AvayaIPSoftphone[]          = L"Avaya IP Softphone";
inline constexpr wchar_t AvayaIPAgent[]              = L"Avaya IP Agent";
inline constexpr wchar_t CiscoIPCommunicator[]       = L"Cisco IP Communicator";
inline constexpr wchar_t CiscoUCClientsCSF[]         = L"Cisco UC Clients (CSF)";
inline constexpr wchar_t NECSP350[]                  = L"NEC SP350";
inline constexpr wchar_t Webex[]                     = L"Cisco WebEx Connect";
inline constexpr wchar_t ShoreTelCommunicator[]      = L"ShoreTel Communicator";
inline constexpr wchar_t MicrosoftSkypeForBusiness[] = L"Microsoft Lync & Skype for Business";
inline constexpr wchar_t Skype[]                     = L"Skype";
inline constexpr wchar_t Wmp[]                       = L"Windows Media Player";
inline constexpr wchar_t ITunes[]                    = L"iTunes";
inline constexpr wchar_t COM_SERVER[]                = L"COM Server";
inline constexpr wchar_t Rest[]                      = L"Rest";
inline constexpr wchar_t MicrosoftLync2013[]         = L"Microsoft Lync 2013";
inline constexpr wchar_t Swyx[]                      = L"SwyxIt! Softphone";
inline constexpr wchar_t AvayaAuraAgentDesktop[]     = L"Avaya Aura Agent Desktop";
inline constexpr wchar_t CiscoJabber[]               = L"Cisco Jabber";
inline constexpr wchar_t AvayaACA[]                  = L"Avaya Communicator for Microsoft Lync";
inline constexpr wchar_t BroadsoftUCOne[]            = L"BroadSoft UC-One";
inline constexpr wchar_t Larkspur[]                  = L"Avaya Equinox";
inline constexpr wchar_t Genesys[]                   = L"Genesys";
inline constexpr wchar_t CitrixVDIS4B[]              = L"Microsoft Skype for Business (VDI)";
inline constexpr wchar_t CiscoVXME[]                 = L"Cisco Jabber VXME (VDI)";
inline constexpr wchar_t BroadsoftUCOneWeb[]         = L"BroadSoft UC-One (HTTP)";
inline constexpr wchar_t Zoom[]                      = L"Zoom";
inline constexpr wchar_t MicrosoftTeams[]            = L"Microsoft Teams";
inline constexpr wchar_t AvayaIXWorkplace[]          = L"Avaya IX Workplace";
inline constexpr wchar_t WebexTeams[]                = L"WebEx Teams";
// These have no entry in corvexPlugins.
inline constexpr wchar_t SmartLockHold[]             = L"Smart Lock/Hold";
inline constexpr wchar_t AvayaCommunicator[]         = L"Avaya Communicator";
inline constexpr wchar_t Citrix[]                    = L"Citrix Receiver (VDI)";
inline constexpr wchar_t SoundScape[]                = L"Verdant SoundScape";
// clang-format on
} // namespace PluginName

/// Process names. They are compared case-sensitively.
namespace PluginExecutable {
// clang-format off
inline constexpr wchar_t AvayaOneXCommunicator[]       = L"Avaya one-X Communicator";
inline constexpr wchar_t AvayaOneXAgent[]              = L"onexagentui";
inline constexpr wchar_t AvayaIPSoftphone[]            = L"ipsoftphone";
inline constexpr wchar_t AvayaIPAgent[]                = L"ipagent";
inline constexpr wchar_t CiscoIPCommunicator[]         = L"communicatork9";
inline constexpr wchar_t CiscoUCClientsCSF[]           = L"cucsf";
inline constexpr wchar_t NECSP350[]                    = L"clientphone32";
inline constexpr wchar_t Webex[]                       = L"connect";
inline constexpr wchar_t ShoreTelCommunicator[]        = L"shoretel";
inline constexpr wchar_t MicrosoftOfficeCommunicator[] = L"communicator";
inline constexpr wchar_t Skype[]                       = L"Skype";
inline constexpr wchar_t Wmp[]                         = L"wmplayer";
inline constexpr wchar_t ITunes[]                      = L"iTunes";
inline constexpr wchar_t MicrosoftLync2013[]           = L"Microsoft Lync";
inline constexpr wchar_t Swyx[]                        = L"clmgr";
inline constexpr wchar_t AvayaAuraAgentDesktop[]       = L"CCAD";
inline constexpr wchar_t CiscoJabber[]                 = L"Jabber";
inline constexpr wchar_t CUCILync[]                    = L"CUCILync";
inline constexpr wchar_t CommunicatorForLync2013[]     = L"CommunicatorForLync2013";
inline constexpr wchar_t BroadsoftUCOne[]              = L"Communicator";
inline constexpr wchar_t Larkspur[]                    = L"Avaya Equinox";
inline constexpr wchar_t Genesys[]                     = L"InteractionWorkspace";
inline constexpr wchar_t CitrixVDIS4B[]                = L"MediaEngineService";
inline constexpr wchar_t CiscoVXME[]                   = L"vxc";
inline constexpr wchar_t Zoom[]                        = L"zoom.us";
inline constexpr wchar_t MicrosoftTeams[]              = L"Teams";
inline constexpr wchar_t AvayaIXWorkPlace[]            = L"Avaya IX Workplace";
inline constexpr wchar_t WebexTeams[]                  = L"CiscoCollabHost";
// These are no keys of pluginExecutables.
inline constexpr wchar_t ShoreTelCallManager[]         = L"pcm";
inline constexpr wchar_t AvayaACA[]                    = L"LyncAddin";
inline constexpr wchar_t AvayaACA2013[]                = L"Lync2013Addin";
inline constexpr wchar_t CommunicatorForLync2010[]     = L"CommunicatorForLync2010";
inline constexpr wchar_t BroadsoftUCOneWeb[]           = L"Communicator";
// clang-format on
} // namespace PluginExecutable

/// Maps plug-in ids to display names.
extern const std::map<int32_t, std::wstring> corvexPlugins;
/// Maps process names to plug-in ids.
extern const std::map<std::wstring, int32_t> pluginExecutables;
/// The version of each softphone of `corvexPlugins`, which is empty until its process has been seen. The
/// process watch writes it on its own thread: the session manager guards it with a lock.
extern std::map<int32_t, std::wstring> softphoneVersions;
/// `defaultTenantId` of the system tenant.
inline constexpr char SYSTEM_TENANT_ID[] = "system";
