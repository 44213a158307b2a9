#pragma once

#include "Api/Updates/IUpdateStatus.h"

#include <json/value.h>

#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace Cloud {

/// The updates that a source has handed to the coordinator, and what became of them. An update that has
/// changed a device, the program or its settings is not handed over again, whether it succeeded or not. One
/// that failed before is, and so is an offer whose answer has changed, because signed addresses expire. May
/// be used from any thread.
class TakenUpdates {
public:
    struct Update {
        UpdateType type = utUnknown;
        std::string id;
        int32_t productId = 0; ///< only for firmware and device settings
        std::wstring serialNumber = {};

        bool operator==(const Update&) const = default;
    };
    enum class News { None, Changed, New };

    /// Returns whether the update is to be handed over, and notes it as such. `offer` is the answer of an
    /// update that the coordinator lists, and null for one that runs unasked. An update without an id is
    /// dropped.
    News take(const Update& update, const Json::Value& offer = {});
    void forget(const std::function<bool(const Update&)>& matches);

    /// Notes how a run has ended.
    void noteSuccess(const IUpdateStatus::UpdateStatusInfo& status) { noteEnd(status, State::Settled); }
    void noteFailure(const IUpdateStatus::UpdateStatusInfo& status) {
        noteEnd(status, status.hasWritten ? State::Settled : State::Failed);
    }

private:
    enum class State { HandedOver, Failed, Settled };
    struct Entry {
        Update update;
        Json::Value offer;
        State state = State::HandedOver;
    };

    void noteEnd(const IUpdateStatus::UpdateStatusInfo& status, State state);

    std::mutex m_mutex;
    std::vector<Entry> m_entries; ///< in the order in which their jobs run
};

} // namespace Cloud
