#pragma once

#include "Api/Updates/IUpdateStatus.h"
#include "Updates/CvxCloudConnector/Stores.h"

#include <json/value.h>

#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <vector>

namespace Cloud {

/// The updates that a source has handed to the coordinator, and what became of them. An update that has
/// changed a device, the program or its settings is not handed over again, whether it succeeded or not, and
/// neither is one that cannot be carried out. One that failed before is, and so is an offer whose answer has
/// changed, because signed addresses expire.
///
/// Settings are taken again after others have replaced them. Those of the program otherwise count as taken
/// also after a restart, for as long as the configuration has them.
///
/// Firmware and software that run unasked wait after such a failure: 5 minutes, and then twice as long each
/// time, up to a day. The waits outlast the program. May be used from any thread.
class TakenUpdates {
public:
    using Update = UpdateKey;
    enum class News { None, Changed, New };

    /// The store outlives this object.
    explicit TakenUpdates(UpdatesDataPersistance& store);

    /// Returns whether the update is to be handed over, and notes it as such. `offer` is the answer of an
    /// update that the coordinator lists, and null for one that runs unasked. An update without an id is
    /// dropped. `lacksHeadset` tells that the device is a base whose headset is away. Its return ends the
    /// wait of an update that was tried without it.
    News take(const Update& update, const Json::Value& offer = {}, bool lacksHeadset = false);
    /// Takes back an update that was not handed over after all.
    void giveBack(const Update& update);
    /// Also ends the waits of these updates. A package that is being installed unasked is not forgotten, so
    /// that it does not run twice.
    void forget(const std::function<bool(const Update&)>& matches);
    /// Forgets all settings of the program or of the product but these, which the source has now.
    void keepOnlySettings(UpdateType type, int32_t productId, const std::set<std::string>& ids);

    /// Notes how a run has ended.
    void noteSuccess(const IUpdateStatus::UpdateStatusInfo& status) { noteEnd(status, State::Settled); }
    void noteFailure(const IUpdateStatus::UpdateStatusInfo& status) {
        const bool isFinal = status.hasWritten || status.errorId == IUpdateStatus::ErrorID::Unsupported;
        noteEnd(status, isFinal ? State::Settled : State::Failed);
    }

private:
    enum class State { HandedOver, Failed, Settled };
    struct Entry {
        Update update;
        Json::Value offer = {};
        bool lackedHeadset = false; ///< when it was handed over
        State state = State::HandedOver;
        Wait wait = {}; ///< that after the last failure; the next one follows from its length

        bool mustWait(bool lacksHeadset) const;
        bool isUnderWay() const; ///< of a package that runs unasked
    };

    void noteEnd(const IUpdateStatus::UpdateStatusInfo& status, State state);
    Entry* findRun(const IUpdateStatus::UpdateStatusInfo& status);
    void saveWaits() const;

    UpdatesDataPersistance& m_store;
    std::mutex m_mutex;
    std::vector<Entry> m_entries; ///< in the order in which their jobs run
};

} // namespace Cloud
