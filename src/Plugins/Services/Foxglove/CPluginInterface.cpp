#include "Plugins/Services/Foxglove/CPluginInterface.h"

#include "Api/Sessions/SoftphoneTable.h"
#include "Base/Guarded.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Services/Foxglove/Certificate.h"
#include "Plugins/Services/Foxglove/Services.h"

#include <boost/asio/error.hpp>
#include <boost/asio/ip/address.hpp>
#include <boost/lexical_cast.hpp>

#include <cwchar>
#include <stdexcept>
#include <utility>

namespace {

constexpr wchar_t DEFAULT_SERVER_PATH[] = L"/Tessel";
constexpr wchar_t DEFAULT_SERVER_IP[] = L"127.0.0.1";
constexpr wchar_t DEFAULT_HTTP_SERVER_PORT[] = L"32017";
constexpr wchar_t DEFAULT_HTTPS_SERVER_PORT[] = L"32018";
/// In the order in which they start. Only the copy that has got the first port tries for the second.
constexpr std::pair<Protocol, const wchar_t*> kServers[] = {{HTTPS, DEFAULT_HTTPS_SERVER_PORT},
                                                            {HTTP, DEFAULT_HTTP_SERVER_PORT}};
constexpr size_t kLongestAddress = 15;
constexpr int kSweepInterval = 2000;
constexpr char kStartFailure[] = "Failed to restart the RESTful server with given settings: ";
constexpr char kStopFailure[] = "Failed to stop the RESTful server: ";

void errorHandler(const Http::Request&, Http::Connection& connection) {
    connection.answer({404, "Not Found", {{"Content-Type", "text/html; charset=utf-8"}}, "Not found."});
}

/// Returns 0 when the text is no port number.
uint16_t portOf(const wchar_t* text) {
    try {
        const auto port = boost::lexical_cast<uint16_t>(utf8(text));
        if (port == 0) LOG_ERROR("Invalid port number: 0");
        return port;
    } catch (const boost::bad_lexical_cast& error) {
        LOG_ERROR("Invalid port number: " + std::string(error.what()));
        return 0;
    }
}

boost::asio::ip::address addressOf(const wchar_t* text) {
    const std::string address = utf8(text);
    if (address.size() > kLongestAddress) throw std::invalid_argument("the address is too long");
    return boost::asio::ip::make_address(address);
}

/// Returns false when the server could not be stopped.
bool stop(Http::Server& server) {
    return guarded(kStopFailure, [&] {
        server.stop();
        LOG_INFO("The server is down");
    });
}

} // namespace

int32_t CPluginInterface::init(ISessionManager* sessionManager, ISessionManagerInt* sessionManagerInt) {
    FUNCLOG;
    m_sessionManager = sessionManager;
    m_sessionManagerInt = sessionManagerInt;
    try {
        registerAtTessel();
    } catch (...) {
        LOG_FATAL("Unexpected error while getting SessionManager from Tesselkit");
        unregisterFromTessel();
        return 1;
    }
    getActiveDevice();

    if (!guarded(kStartFailure, [this] { startServers(); })) {
        LOG_ERROR("Failed to start the RESTful server. Returned error code: %d", CS_RESULT_NOT_STARTED);
        exit();
        return 1;
    }
    m_deadSessionsTimer.StartOnce([this] { TimerElapsed(); }, kSweepInterval);
    return 0;
}

void CPluginInterface::registerAtTessel() {
    LogWriterStub_Init(m_sessionManagerInt->GetLoggerProxy());
    m_deviceChanges = std::make_unique<Platform::SerialQueue>("RestDevices");
    m_sessionManagerInt->registerSession(PluginName::Rest, PluginId::Rest, &m_session);
    m_sessionManager->registerCallback(&m_events);
}

void CPluginInterface::startServers() {
    {
        const std::lock_guard lock(m_serversMutex);
        if (m_servers.size() == std::size(kServers)) return;
        try {
            for (const auto& [protocol, port] : kServers)
                if (!m_servers.contains(protocol))
                    startServer(DEFAULT_SERVER_PATH, DEFAULT_SERVER_IP, port, protocol);
        } catch (const boost::system::system_error& error) {
            if (error.code() != boost::asio::error::address_in_use) throw;
            if (!std::exchange(m_waitsForPorts, true))
                LOG_INFO(
                    "Another program has the ports, most likely the copy of another user. This one takes "
                    "over when they are free.");
            return;
        }
        m_waitsForPorts = false;
    }
    m_sessionManager->setPluginStatus(PluginId::Rest, PLUGIN_STATE_ACTIVE);
}

/// Every step runs even when an earlier one fails, because the library is closed afterwards.
int32_t CPluginInterface::exit() {
    FUNCLOG;
    LOG_DEBUG("Stop Timer_CPluginInterface_DeadSessions.");
    m_deadSessionsTimer.Stop();
    LOG_INFO("Timer_CPluginInterface_DeadSessions is stopped.");
    int32_t result = 0;
    {
        const std::lock_guard lock(m_serversMutex);
        for (auto& [protocol, info] : m_servers) {
            const bool isDown = guarded(kStopFailure, [&] {
                info.server->stop();
                LOG_INFO("Server is down");
            });
            if (!isDown) result = 1;
        }
        m_servers.clear();
        m_waitsForPorts = false;
    }
    shutdownSystem();
    unregisterFromTessel();
    return result;
}

void CPluginInterface::unregisterFromTessel() {
    if (!m_sessionManager) return;
    m_sessionManager->setPluginStatus(PluginId::Rest, PLUGIN_STATE_INACTIVE);
    m_sessionManager->unregisterCallback(&m_events);
    m_deviceChanges.reset();
    m_events.states.takeAll();
    m_activeDevice.reset();
    if (m_session) {
        m_sessionManager->unregisterSession(m_session);
        m_session->Release();
        m_session = nullptr;
    }
    m_sessionManager = nullptr;
}

int32_t CPluginInterface::getPluginName(wchar_t* buffer, int32_t capacity) {
    if (!buffer || capacity < static_cast<int32_t>(std::size(PluginName::Rest))) {
        LOG_ERROR("CPluginInterface::getPluginName(): Length: Invalid parameter: %d", capacity);
        return 1;
    }
    std::wcscpy(buffer, PluginName::Rest);
    return 0;
}

CSResult CPluginInterface::setSettings(const wchar_t* path, const wchar_t* address, const wchar_t* port,
                                       Protocol protocol) {
    FUNCLOG;
    if (!path || !address || !port) {
        LOG_ERROR("Resource Path, IP Address or Port Number is NULL");
        return CS_RESULT_INVALID_ARGUMENT;
    }
    if (portOf(port) == 0) return CS_RESULT_INVALID_ARGUMENT;
    return guarded(kStartFailure, CS_RESULT_NOT_STARTED, [&] {
        const std::lock_guard lock(m_serversMutex);
        return startServer(path, address, port, protocol);
    });
}

CSResult CPluginInterface::startServer(const wchar_t* path, const wchar_t* address, const wchar_t* port,
                                       Protocol protocol) {
    const Http::Server::Endpoint endpoint(addressOf(address), portOf(port));
    auto server = std::make_unique<Http::Server>(endpoint);
    if (protocol == HTTPS) {
        LOG_DEBUG("Setting certificate");
        if (m_certificate.empty()) m_certificate = findOrMakeCertificate();
        server->setSSLKeyFile(m_certificate);
    }
    LOG_DEBUG("Setting handlers");
    addServices(*server, utf8(path));
    server->setNotFoundHandler(errorHandler);

    const auto running = m_servers.find(protocol);
    if (running != m_servers.end() && !stop(*running->second.server)) return CS_RESULT_NOT_STOPPED;
    try {
        server->start();
    } catch (...) {
        if (running != m_servers.end()) running->second.server->start(); // It goes on as before.
        throw;
    }
    LOG_INFO("The server is up");
    m_servers[protocol] = {std::move(server), path, address, port};
    return CS_RESULT_SUCCESS;
}

CSResult CPluginInterface::getSettings(wchar_t* path, wchar_t* address, wchar_t* port, int32_t pathSize,
                                       int32_t addressSize, int32_t portSize, Protocol protocol) const {
    const auto refuse = [](const char* reason) {
        LOG_ERROR("CPluginInterface::getSettings():" + std::string(reason));
        return CS_RESULT_INVALID_ARGUMENT;
    };
    const std::lock_guard lock(m_serversMutex);
    const auto found = m_servers.find(protocol);
    if (found == m_servers.end()) return refuse("Invalid protocol");
    if (!path || !address || !port) return refuse(" Resource Path, IP Address or Port Number is NULL");

    const auto fits = [](const std::wstring& text, int32_t size) {
        return static_cast<int64_t>(text.size()) < size;
    };
    const ServerInfo& info = found->second;
    if (!fits(info.path, pathSize)) return refuse(" Path Length: Invalid argument passed");
    if (!fits(info.address, addressSize)) return refuse(" IP Length: Invalid argument passed");
    if (!fits(info.port, portSize)) return refuse(" Port Length: Invalid argument passed");
    std::wcscpy(path, info.path.c_str());
    std::wcscpy(address, info.address.c_str());
    std::wcscpy(port, info.port.c_str());
    return CS_RESULT_SUCCESS;
}

bool CPluginInterface::SMEvents::OnCallStateChanged(const CallStateEventArgs& args) {
    states.push(args.callState);
    return true;
}

bool CPluginInterface::SMEvents::OnDeviceStateChanged(const DeviceStateEventArgs& args) {
    const std::wstring path = args.devicePath;
    if (args.state == DEVICE_STATE_INACTIVE)
        plugin.m_deviceChanges->post([this, path] { plugin.detachFromDevice(path); });
    else if (args.state == DEVICE_STATE_ACTIVE)
        plugin.m_deviceChanges->post([this] { plugin.attachToDevice(); });
    return true;
}
