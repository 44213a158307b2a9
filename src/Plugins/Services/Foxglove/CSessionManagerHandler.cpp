#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Services/Foxglove/CPluginInterface.h"
#include "Plugins/Services/Foxglove/Services.h"

#include <string>

namespace {

using Registration = CPluginInterface::Registration;

std::wstring clientName(const Http::Request& request) {
    std::wstring name = wideParameter(request, "name");
    if (name.empty()) failRequest(CRestError::REST_ERROR_ARGUMENT, "Plugin name is empty");
    return name;
}

TextSerializablePtr handleRegister(const Http::Request& request) {
    const std::wstring name = clientName(request);
    if (name.size() > CPluginInterface::kLongestName)
        failRequest(CRestError::REST_ERROR_ARGUMENT, "Invalid plugin name");
    const Registration result = plugin().addPlugin(name);
    if (result != Registration::Done)
        failRequest(CRestError::REST_ERROR_ARGUMENT,
                    result == Registration::NameTaken ? "Plugin exists" : "Session is not created");
    return makeResponse(REST_TYPE_BOOL, true, "Register Plugin");
}

TextSerializablePtr handleUnRegister(const Http::Request& request) {
    if (!plugin().removePlugin(clientName(request)))
        failRequest(CRestError::REST_ERROR_ARGUMENT, "Invalid plugin name");
    return makeResponse(REST_TYPE_BOOL, true, "Unregister Plugin");
}

TextSerializablePtr handleIsActive(const Http::Request& request) {
    const std::wstring name = wideParameter(request, "name");
    const std::string active = request.parameter("active");
    if (name.empty() || active.empty())
        failRequest(CRestError::REST_ERROR_ARGUMENT, "Name or active value is empty");
    const CUserPluginPtr client = plugin().getPluginByName(name);
    if (!client) failRequest(CRestError::REST_ERROR_ARGUMENT, "Plugin is not registered");
    if (const SMResult result = client->setActive(isTrue(active)))
        failRequest(CRestError::REST_ERROR_PLUGIN,
                    "Is Active: Executing command returned error code: " + std::to_string(result), result);
    LOG_INFO("Is Active: Successful");
    return makeResponse(REST_TYPE_BOOL, isTrue(active), "Is Active");
}

TextSerializablePtr handlePluginList(const Http::Request&) {
    return makeResponse(REST_TYPE_STRING_ARRAY, plugin().getPluginNameList(), "List of registered plugins");
}

} // namespace

CSessionManagerHandler::CSessionManagerHandler(const std::string& basePath)
    : CWebServiceHandler(basePath + "/SessionManager",
                         {
                             {"Register", "Register Plugin", handleRegister},
                             {"UnRegister", "Unregister Plugin", handleUnRegister},
                             {"IsActive", "Is Active Plugin", handleIsActive},
                             {"PluginList", "Plugins List", handlePluginList},
                         }) {}
