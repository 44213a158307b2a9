#include "Updates/CvxCloudConnector/Sources/TakenUpdates.h"

#include "Base/Trace.h"

#include <algorithm>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace Cloud {

TakenUpdates::News TakenUpdates::take(const Update& update, const Json::Value& offer) {
    const std::lock_guard lock(m_mutex);
    const auto known = std::ranges::find(m_entries, update, &Entry::update);
    if (known == m_entries.end()) {
        m_entries.push_back({update, offer});
        if (update.id.empty()) LOG_ERROR("Dropped an update that has no id");
        return update.id.empty() ? News::None : News::New;
    }
    const bool hasFailed = known->state == State::Failed;
    const bool hasChanged =
        known->state == State::HandedOver && !known->offer.isNull() && known->offer != offer;
    if (!hasFailed && !hasChanged) return News::None;
    known->offer = offer;
    known->state = State::HandedOver;
    return hasFailed ? News::New : News::Changed;
}

void TakenUpdates::forget(const std::function<bool(const Update&)>& matches) {
    const std::lock_guard lock(m_mutex);
    std::erase_if(m_entries, [&](const Entry& entry) { return matches(entry.update); });
}

void TakenUpdates::noteEnd(const IUpdateStatus::UpdateStatusInfo& status, State state) {
    const UpdateType type = status.updateType == utScheduled ? utFirmware : status.updateType;
    const bool namesProduct = status.updateType == utFirmware || status.updateType == utDeviceSettings;
    const std::lock_guard lock(m_mutex);
    // Two devices of a product may get the same update. When the status names none of them, the first job
    // that ends is that of the first entry.
    Entry* ended = nullptr;
    for (Entry& entry : m_entries) {
        const auto& [ofType, id, productId, serialNumber] = entry.update;
        if (ofType != type || id != status.updateId || (namesProduct && productId != status.objId)) continue;
        if (!status.serialNumber.empty() && serialNumber != status.serialNumber) continue;
        if (!ended || entry.state < ended->state) ended = &entry;
    }
    if (ended && ended->state != State::Settled) ended->state = state;
}

} // namespace Cloud
