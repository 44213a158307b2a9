#pragma once

#include "ClientRestAPI/RestService.h"

#include <deque>
#include <mutex>
#include <string>

namespace LocalApi {

/// The service "changes": the latest changes, which the page polls for. Changes are numbered, so any number
/// of pages can follow them. `add` may be called from any thread and under any lock: it calls nothing.
class ChangeQueue : public RestService {
public:
    /// The queue keeps this many. A page that is further behind has to read everything again.
    static constexpr size_t kLimit = 64;

    void add(const char* kind, Json::Value members = Json::objectValue);
    Json::Value execute(const std::string& command, const Fields& fields) override;

private:
    Json::Value poll(const Fields& fields);

    std::mutex m_mutex;
    std::deque<Json::Value> m_changes;
    int64_t m_next = 0;            ///< the number that the next change gets
    bool m_isLatestUnseen = false; ///< no page has polled since, so the same change need not be added again
};

} // namespace LocalApi
