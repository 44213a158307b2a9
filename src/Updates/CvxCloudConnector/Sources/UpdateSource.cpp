#include "Updates/CvxCloudConnector/Sources/UpdateSource.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Firmware/CsrHidDFU.h"
#include "Api/Settings/IConnectedDeviceProvider.h"
#include "Base/SerialQueue.h"
#include "Updates/Common/CloudCommon.h"
#include "Updates/Common/UpdatesStatus.h"
#include "Updates/CvxCloudConnector/Stores.h"
#include "Updates/UpdateCoordinator/UpdateCoordinatorUtils.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

using namespace std::chrono;

namespace Cloud {

void UpdateSource::CheckForUpdates() {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        m_checks.everything = true;
    }
    requestPoll();
}

void UpdateSource::CheckForFWUpdate(const std::string& productId) {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        m_checks.firmware.insert(UpdateCoordinatorUtils::hexstr_to_int(productId));
    }
    requestPoll();
}

void UpdateSource::SetConnectedDeviceProvider(IConnectedDeviceProvider* provider) {
    const std::lock_guard lock(m_providerMutex);
    m_provider = provider;
}

// --- The thread

void UpdateSource::startPolling() {
    if (m_thread.joinable()) return;
    m_ending = false;
    m_thread = std::thread([this] { run(); });
}

void UpdateSource::stopPolling() {
    {
        const std::lock_guard lock(m_mutex);
        m_ending = true;
    }
    m_changed.notify_all();
    if (m_thread.joinable()) m_thread.join();
}

void UpdateSource::requestPoll(Platform::Duration after) {
    const std::lock_guard lock(m_mutex);
    m_requestedTime = std::min(m_requestedTime.value_or(Platform::TimePoint::max()), Platform::now() + after);
    m_changed.notify_all();
}

void UpdateSource::run() {
    Platform::setThreadName("update polls");
    while (const std::optional<UserChecks> checks = waitForTurn())
        pollAndTell(*checks);
}

std::optional<UpdateSource::UserChecks> UpdateSource::waitForTurn() {
    const Platform::TimePoint begin = Platform::now();
    for (;;) {
        // The delay is read every minute, since a settings update may shorten it.
        const int64_t pollDelay = CloudCommon::GetPollDelay(m_services.configuration);
        std::unique_lock lock(m_mutex);
        if (m_ending) return {};
        const Platform::TimePoint now = Platform::now();
        const minutes waited = floor<minutes>(now - begin);
        const Platform::TimePoint requested = m_requestedTime.value_or(Platform::TimePoint::max());
        if (waited.count() >= pollDelay || requested <= now) {
            m_requestedTime.reset();
            return std::exchange(m_checks, {});
        }
        m_changed.wait_for(lock, Platform::realDuration(std::min(requested, begin + waited + 1min) - now));
    }
}

void UpdateSource::pollAndTell(const UserChecks& checks) {
    if (checks.everything) m_receiver.forgetAll();
    for (const int32_t productId : checks.firmware)
        m_receiver.forgetFirmware(productId);

    const int32_t before = m_receiver.handedOver();
    const Outcome outcome =
        xcptnet(Outcome::Failed, [&] { return poll(checks.everything || !checks.firmware.empty()); });
    if (outcome == Outcome::None) return;
    const bool succeeded = outcome == Outcome::Succeeded;
    m_services.notifier.NotifyListeners(
        &IUpdateEventListener::OnUpdatePoll,
        UpdatePollArgs{.pollTime = floor<milliseconds>(wallTime()).time_since_epoch().count(),
                       .pollDelay = CloudCommon::GetPollDelay(m_services.configuration),
                       .updatesFound = succeeded ? m_receiver.handedOver() - before : 0,
                       .succeeded = succeeded});
    void_xcptnet([this] { afterPoll(); });
}

// --- Devices

std::vector<UpdateTarget> UpdateSource::findTargets() {
    IDeviceGroup* found = nullptr;
    if (m_services.deviceManager) m_services.deviceManager->getDevices(&found);
    const std::unique_ptr<IDeviceGroup, IDisposableDeleter> group(found);

    std::vector<UpdateTarget> targets;
    std::set<int32_t> products;
    while (const OwnedDevice device{group && !isEnding() ? group->getDevice() : nullptr}) {
        const DeviceDecorator decorator(device.get());
        const int32_t productId = device->getProductID();
        device->attach();
        IHostCommand* const command = xcptnet(nullptr, [&] { return decorator.getHostCommand(); });
        const std::string version = CsrHidDFU::isCopyDue(*device)
                                        ? UpdateTarget::kUnfinished
                                        : CloudCommon::MakeSetId(command, productId);
        targets.push_back({productId, decorator.getSerialNumber(), version,
                           CloudCommon::GetFirmwareVersion(command, VERSION_TYPE_REMOTE)});
        if (products.insert(productId).second) addChildren(productId, targets);
    }
    return targets;
}

bool UpdateSource::isReconnectDue() {
    std::error_code ignored;
    return std::filesystem::exists(Corvex::PathUtils::getReconnectRequiredFilePath(), ignored);
}

void UpdateSource::addChildren(int32_t originProductId, std::vector<UpdateTarget>& targets) {
    const std::lock_guard lock(m_providerMutex);
    if (!m_provider) return;
    const std::vector<int32_t> productIds = m_provider->getListOfConnectedDevices(originProductId);
    for (const int32_t productId : std::set(productIds.begin(), productIds.end()))
        for (const auto& child : m_provider->getConnectedDevices(productId)) {
            if (isEnding()) return;
            targets.push_back({productId, CloudCommon::GetSerialNumber(child.get()),
                               FirmwareVersionPayload::Create(child.get()).setid});
        }
}

} // namespace Cloud
