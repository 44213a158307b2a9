#include "Updates/CvxCloudConnector/Sources/TakenUpdates.h"

#include "Base/Trace.h"
#include "Updates/UpdateCoordinator/JobRun.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <vector>

namespace Cloud {
namespace {

constexpr WallTime::duration kFirstWait = std::chrono::minutes(5);
constexpr WallTime::duration kLongestWait = std::chrono::days(1);

/// Whether the next try costs something: a download, and perhaps the use of the devices. A run that was only
/// prevented has not failed by itself.
bool causesWait(const IUpdateStatus::UpdateStatusInfo& status) {
    return isUnattended(status.deployMode) && !status.wasPrevented &&
           (status.updateType == utFirmware || status.updateType == utScheduled ||
            status.updateType == utSoftware);
}

} // namespace

TakenUpdates::TakenUpdates(UpdatesDataPersistance& store) : m_store(store) {
    // An update that was withdrawn long ago leaves its wait behind.
    for (const WaitingUpdate& waiting : store.GetWaitingUpdates())
        if (waiting.wait.length() <= kLongestWait && wallTime() - waiting.wait.end < kLongestWait)
            m_entries.push_back({.update = waiting.key,
                                 .lackedHeadset = waiting.lackedHeadset,
                                 .state = State::Failed,
                                 .wait = waiting.wait});
}

bool TakenUpdates::Entry::mustWait(bool lacksHeadset) const {
    const bool hasHeadsetReturned = lackedHeadset && !lacksHeadset;
    return state == State::Failed && !hasHeadsetReturned && wait.remaining() > WallTime::duration::zero();
}

bool TakenUpdates::Entry::isUnderWay() const {
    return state == State::HandedOver && offer.isNull() &&
           (update.type == utFirmware || update.type == utSoftware);
}

TakenUpdates::News TakenUpdates::take(const Update& update, const Json::Value& offer, bool lacksHeadset) {
    const bool isInForce = update.type == utSoftwareSettings && !update.id.empty() &&
                           update.id == m_store.GetSoftwareSettingsUpdateId();
    if (isInForce) return News::None;
    const std::lock_guard lock(m_mutex);
    const auto known = std::ranges::find(m_entries, update, &Entry::update);
    if (known == m_entries.end()) {
        m_entries.push_back({update, offer, lacksHeadset});
        if (update.id.empty()) LOG_ERROR("Dropped an update that has no id");
        return update.id.empty() ? News::None : News::New;
    }
    const bool runsUnasked = offer.isNull();
    const bool hasFailed = known->state == State::Failed;
    const bool hasChanged =
        known->state == State::HandedOver && !known->offer.isNull() && known->offer != offer;
    if ((!hasFailed && !hasChanged) || (runsUnasked && known->mustWait(lacksHeadset))) return News::None;
    known->offer = offer;
    known->lackedHeadset = lacksHeadset;
    known->state = State::HandedOver;
    return hasFailed ? News::New : News::Changed;
}

void TakenUpdates::giveBack(const Update& update) {
    const std::lock_guard lock(m_mutex);
    const auto known = std::ranges::find(m_entries, update, &Entry::update);
    if (known != m_entries.end()) known->state = State::Failed;
}

void TakenUpdates::forget(const std::function<bool(const Update&)>& matches) {
    const std::lock_guard lock(m_mutex);
    std::erase_if(m_entries,
                  [&](const Entry& entry) { return !entry.isUnderWay() && matches(entry.update); });
    saveWaits();
}

void TakenUpdates::keepOnlySettings(UpdateType type, int32_t productId, const std::set<std::string>& ids) {
    forget([&](const Update& update) {
        return update.type == type && update.productId == productId && !ids.contains(update.id);
    });
    if (type == utSoftwareSettings && !ids.contains(m_store.GetSoftwareSettingsUpdateId()))
        m_store.SetSoftwareSettingsUpdateId("");
}

void TakenUpdates::noteEnd(const IUpdateStatus::UpdateStatusInfo& status, State state) {
    const std::lock_guard lock(m_mutex);
    Entry* const ended = findRun(status);
    if (!ended || ended->state == State::Settled) return;
    ended->state = state;
    if (state == State::Settled)
        ended->wait = {};
    else if (causesWait(status))
        ended->wait = Wait::fromNow(std::clamp(2 * ended->wait.length(), kFirstWait, kLongestWait));
    saveWaits();
}

/// Two devices of a product may get the same update. When the status names none of them, the first job that
/// ends is that of the first entry.
TakenUpdates::Entry* TakenUpdates::findRun(const IUpdateStatus::UpdateStatusInfo& status) {
    const UpdateType type = status.updateType == utScheduled ? utFirmware : status.updateType;
    const bool namesProduct = status.updateType == utFirmware || status.updateType == utDeviceSettings;
    Entry* found = nullptr;
    for (Entry& entry : m_entries) {
        const auto& [ofType, id, productId, serialNumber] = entry.update;
        if (ofType != type || id != status.updateId || (namesProduct && productId != status.objId)) continue;
        if (!status.serialNumber.empty() && serialNumber != status.serialNumber) continue;
        if (!found || entry.state < found->state) found = &entry;
    }
    return found;
}

void TakenUpdates::saveWaits() const {
    std::vector<WaitingUpdate> waiting;
    for (const Entry& entry : m_entries)
        if (entry.wait != Wait()) waiting.push_back({entry.update, entry.lackedHeadset, entry.wait});
    m_store.SetWaitingUpdates(waiting);
}

} // namespace Cloud
