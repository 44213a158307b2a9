#include "ClientRestAPI/ChangeQueue.h"

#include <algorithm>
#include <limits>
#include <string>

namespace LocalApi {

void ChangeQueue::add(const char* kind, Json::Value members) {
    members["kind"] = kind;
    const std::lock_guard lock(m_mutex);
    if (m_isLatestUnseen && m_changes.back() == members) return;
    m_isLatestUnseen = true;
    m_changes.push_back(std::move(members));
    ++m_next;
    if (m_changes.size() > kLimit) m_changes.pop_front();
}

Json::Value ChangeQueue::execute(const std::string& command, const Fields& fields) {
    static constexpr Command<ChangeQueue> kCommands[] = {{"poll", &ChangeQueue::poll}};
    return dispatch(*this, kCommands, command, fields);
}

Json::Value ChangeQueue::poll(const Fields& fields) {
    const std::lock_guard lock(m_mutex);
    m_isLatestUnseen = false;
    const int64_t since =
        fields.has("since") ? fields.number("since", 0, std::numeric_limits<int64_t>::max()) : m_next;
    const int64_t wanted = m_next - since;
    const bool missed = wanted < 0 || wanted > std::ssize(m_changes);

    Json::Value changes(Json::arrayValue);
    for (auto change = m_changes.end() - (missed ? 0 : wanted); change != m_changes.end(); ++change)
        if (std::find(changes.begin(), changes.end(), *change) == changes.end()) changes.append(*change);
    return object({{"next", m_next}, {"missed", missed}, {"changes", changes}});
}

} // namespace LocalApi
