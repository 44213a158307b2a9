#pragma once

#include "Api/Updates/IUpdateCoordinator.h"

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

class StandardClock {
public:
    virtual ~StandardClock() = default;
    virtual uint64_t GetCurrentTimestamp(); ///< seconds since 1970 UTC
};

/// Knows when the user is next reminded of each waiting update. It reads "NotificationsSchedule.json" when it
/// is made and writes it when it is destroyed. May be called from any thread.
class NotificationsSchedule {
public:
    using Info = IUpdateCoordinator::Info;

    struct clientData_t {
        uint64_t notificationInterval = 0;  ///< minutes; 0 for no reminders
        uint64_t notificationTimestamp = 0; ///< of the next reminder, in seconds since 1970 UTC
        /// What the offer itself last brought. An entry of an older file has none.
        std::optional<uint64_t> offeredInterval;
    };

    explicit NotificationsSchedule(StandardClock* clock); ///< the clock outlives it
    ~NotificationsSchedule();

    bool LoadClientData();
    /// What another program has stored meanwhile is kept, for the updates that have not changed here.
    bool SaveClientData();
    /// Forgets all reminders, in the file too.
    void ClearClientData();

    bool empty() const;
    /// Replaces the list of updates. The reminder of an update that was never seen is due at once. The
    /// interval that the user has set holds until the offer brings another one than before.
    void SetUpdates(const std::vector<Info>& updates);
    std::vector<Info> GetUpdates() const;
    void SetNotifyInterval(const std::string& updateId, uint64_t minutes);
    /// The updates whose reminder is due.
    std::vector<Info> GetPastNotifications() const;
    /// Moves the reminders of the `reminded` updates on by their interval. A reminder that would still be due
    /// is set to one interval from now. Others stay due, because the user has not seen them yet.
    void Reschedule(const std::vector<Info>& reminded);

private:
    using ClientData = std::map<std::string, clientData_t>;

    bool read(ClientData& data) const;
    bool save(bool keepStored);

    StandardClock* const m_clock;
    const std::string m_filePath;

    mutable std::mutex m_mutex;
    std::vector<Info> m_updates;
    ClientData m_clientData;            ///< by update id; it outlasts the update
    std::set<std::string> m_touchedIds; ///< the entries that a save writes over the stored ones
};
