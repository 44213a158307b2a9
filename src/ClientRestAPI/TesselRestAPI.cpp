#include "ClientRestAPI/TesselRestAPI.h"

#include "Api/ICorvexAtriumAPI.h"
#include "Api/Updates/EnterpriseConnector.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "ClientRestAPI/ConfigurationRestService.h"
#include "ClientRestAPI/DeviceRestService.h"
#include "ClientRestAPI/PluginRestService.h"
#include "ClientRestAPI/SystemRestService.h"
#include "ClientRestAPI/UpdateRestService.h"
#include "Updates/UpdateCoordinator/UpdateNotifier.h"

#include <algorithm>
#include <cstring>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

using namespace LocalApi;

namespace {

constexpr size_t kLongestBody = 0x20000;

std::vector<std::string> segmentsOf(const std::string& path) {
    std::vector<std::string> segments;
    std::istringstream stream(path);
    for (std::string segment; std::getline(stream, segment, '/');)
        if (!segment.empty()) segments.push_back(segment);
    return segments;
}

std::string bodyOf(ITesselPostData* postData) {
    if (!postData || postData->GetElementCount() != 1) return {};
    std::string body(kLongestBody, '\0');
    size_t size = body.size();
    if (!postData->GetElement(0, size, body.data())) return {};
    body.resize(strnlen(body.data(), std::min(size, body.size())));
    return body;
}

IBatteryWatcher* batteryWatcher() {
    ICorvexAtriumAPI* const desktop = getCorvexAtriumAPI();
    return desktop ? desktop->getBatteryWatcher() : nullptr;
}

} // namespace

struct TesselRestAPI::Services {
    Services(const TesselRestAPI& api, bool withoutCloud)
        : connector(withoutCloud ? nullptr : api.m_connector),
          devices({api.m_deviceManager, api.m_sessions, api.m_sessionsInternal, api.m_settingsCoordinator,
                   api.m_notifications, batteryWatcher(), api.m_configuration},
                  changes),
          configuration(api.m_configuration, changes),
          plugins(api.m_sessionsInternal, api.m_configuration, changes),
          cloud(api.m_configuration, withoutCloud ? nullptr : api.m_connectionInfo, connector, changes),
          updates({api.m_updateCoordinator, api.m_updateNotifier, api.m_updateRequester, api.m_configuration,
                   api.m_sessionsInternal},
                  cloud, changes),
          system(api.m_configuration, cloud, changes) {
        if (connector) connector->SetConnectedDeviceProvider(&devices);
    }

    ~Services() {
        if (connector) connector->SetConnectedDeviceProvider(nullptr);
    }

    Json::Value execute(const std::string& service, const std::string& command, const Fields& fields) {
        // clang-format off
        const std::pair<std::string_view, RestService*> byName[] = {
            {"devices",       &devices},
            {"configuration", &configuration},
            {"plugins",       &plugins},
            {"updates",       &updates},
            {"tessel",        &system},
            {"changes",       &changes},
        };
        // clang-format on
        for (const auto& [name, known] : byName)
            if (name == service) return known->execute(command, fields);
        return Json::objectValue;
    }

    IEnterpriseConnectorRequester* const connector;
    ChangeQueue changes;
    DeviceRestService devices;
    ConfigurationRestService configuration;
    PluginRestService plugins;
    CloudLink cloud;
    UpdateRestService updates;
    SystemRestService system;
};

TesselRestAPI::TesselRestAPI(ISessionManager* sessions, ISessionManagerInt* sessionsInternal,
                             IDeviceManager* deviceManager, IConfigurationManager* configuration,
                             IUpdateRequester* updateRequester, UpdateCoordinator* updateCoordinator,
                             DeviceSettingsCoordinator* settingsCoordinator, UpdateNotifier* updateNotifier,
                             IConnectionInfoManager* connectionInfo, IEnterpriseConnectorRequester* connector,
                             INotificationManagerInt* notifications)
    : m_sessions(sessions), m_sessionsInternal(sessionsInternal), m_deviceManager(deviceManager),
      m_configuration(configuration), m_updateRequester(updateRequester),
      m_updateCoordinator(updateCoordinator), m_settingsCoordinator(settingsCoordinator),
      m_updateNotifier(updateNotifier), m_connectionInfo(connectionInfo), m_connector(connector),
      m_notifications(notifications) {}

TesselRestAPI::~TesselRestAPI() {
    Exit(false);
}

void TesselRestAPI::Init(bool withoutCloud) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    if (!m_services) m_services = std::make_unique<Services>(*this, withoutCloud);
}

void TesselRestAPI::Exit(bool) {
    FUNCLOG;
    std::unique_ptr<Services> ending;
    const std::lock_guard lock(m_mutex);
    ending.swap(m_services);
}

void TesselRestAPI::setPageOpener(std::function<void()> openPage) {
    const std::lock_guard lock(m_mutex);
    if (m_services) m_services->updates.setPageOpener(std::move(openPage));
}

RTResult TesselRestAPI::Execute(const wchar_t* path, ITesselPostData* postData, wchar_t* answer,
                                int answerSize) {
    const std::string request = path ? utf8(path) : "";
    LOG_DEBUG("Command: " + request);
    const size_t queryStart = request.find('?');
    const std::vector<std::string> segments = segmentsOf(request.substr(0, queryStart));
    if (segments.size() < 3 || segments[0] != "tesselapi") return RT_RESULT_MALFORMED_PATH;

    Json::Value result(Json::objectValue);
    try {
        const std::lock_guard lock(m_mutex);
        Fields fields;
        if (queryStart != std::string::npos) fields.add(request.substr(queryStart + 1));
        fields.add(bodyOf(postData));
        if (m_services) result = m_services->execute(segments[1], segments[2], fields);
    } catch (const Refusal& refusal) {
        result = object({{"error", refusal.what()}});
    } catch (const std::exception& failure) {
        LOG_ERROR("The command %s/%s failed: %s", segments[1].c_str(), segments[2].c_str(), failure.what());
        result = object({{"error", "Something went wrong. Try again. If it happens again, save the support "
                                   "archive and send it to support."}});
    }

    const std::wstring text = wide(compactText(result));
    if (!answer || std::ssize(text) >= answerSize) {
        LOG_ERROR("The answer is too long: %zu characters", text.size());
        return RT_RESULT_ANSWER_TOO_LONG;
    }
    answer[text.copy(answer, text.size())] = L'\0';
    return RT_RESULT_SUCCESS;
}
