#pragma once

#include "Api/Devices/INotificationManager.h"
#include "Api/Updates/IUpdateNotifier.h"
#include "Api/Updates/IUpdateStatus.h"
#include "Base/TypeConverter.h"
#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <map>
#include <mutex>
#include <numeric>
#include <set>
#include <string>
#include <utility>
#include <vector>

/// Writes down, in one line for each role, all that a coordinator and a notifier tell.
class UpdateWitness final : public UpdateCoordinatorListener,
                            public IUpdateStatus,
                            public IUpdateNotifierListener,
                            public INotificationManagerInt {
public:
    enum Role {
        States,    ///< "2 4 5/6": the state, and the reason of a failure; only an end may be repeated
        Offers,    ///< the ids; "-" for a change of the list
        Reports,   ///< "id:started id:failed/noDeviceFoundForArchive"
        Reminders, ///< their texts
        Lists,     ///< the ids of all that wait, sorted and joined
        Pauses,    ///< "starting ended"
    };

    /// Returns the line and forgets it.
    std::string take(Role role) {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_lines[role], {});
    }
    /// Waits for the word, and then takes the line.
    std::string takeAfter(Role role, const std::string& word) {
        EXPECT_TRUE(eventually([&] {
            const std::lock_guard lock(m_mutex);
            return m_lines[role].find(word) != std::string::npos;
        })) << word;
        return take(role);
    }

    void UpdateStatusChange(const UpdateExecutionInfo& info) override {
        std::string word = std::to_string(static_cast<int>(info.state));
        if (info.state == UpdateState::Failed)
            word += "/" + std::to_string(static_cast<int>(info.failReason));
        note(States, word, info.isEnd());
    }
    void UpdateReceived(const IUpdateCoordinator::Info& info) override {
        note(Offers, info.updateId.empty() ? "-" : info.updateId);
    }
    void SetProgress(UpdateStatusInfo status) override { note(Reports, nameOf(status)); }
    void SetError(UpdateStatusInfo status) override {
        note(Reports, nameOf(status) + "/" + GetErrorLongName(status.errorId));
    }
    void SetDone(UpdateStatusInfo status) override {
        note(Reports, nameOf(status) + (status.details.empty() ? "" : "/" + status.details.begin()->second));
    }
    void ReceiveNotification(const wchar_t* const& text) override { note(Reminders, utf8(text)); }
    void UpdatesListed(const std::vector<IUpdateCoordinator::Info>& updates) override {
        std::set<std::string> ids;
        for (const IUpdateCoordinator::Info& update : updates)
            ids.insert(update.updateId);
        note(Lists, std::accumulate(ids.begin(), ids.end(), std::string()));
    }
    void firmwareUpdateStarting() override { note(Pauses, "starting"); }
    void firmwareUpdateEnded() override { note(Pauses, "ended"); }
    DMResult registerForNotificationEvents(INotificationManagerIntEvents*) override { return DM_RESULT_FAIL; }
    DMResult unregisterForNotificationEvents(INotificationManagerIntEvents*) override {
        return DM_RESULT_FAIL;
    }

private:
    static std::string nameOf(const UpdateStatusInfo& status) {
        return status.updateId + ":" + GetPhaseName(status.phase);
    }
    void note(Role role, const std::string& word, bool mayBeRepeated = true) {
        const std::lock_guard lock(m_mutex);
        std::string& line = m_lines[role];
        if (!mayBeRepeated && (" " + line).ends_with(" " + word)) return;
        line += (line.empty() ? "" : " ") + word;
    }

    std::mutex m_mutex;
    std::map<Role, std::string> m_lines;
};
