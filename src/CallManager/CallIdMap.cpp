#include "CallManager/CallIdMap.h"

#include <chrono>

namespace Corvex {

namespace {

constexpr int32_t kUnknown = -1;

int32_t partnerOf(const std::map<CallIdMap::Key, int32_t>& ids, const CallIdMap::Key& key) {
    if (key.second < 0) return key.second; // Negative ids are not stored: they map to themselves.
    const auto found = ids.find(key);
    return found == ids.end() ? kUnknown : found->second;
}

} // namespace

CallIdMap::CallIdMap()
    : m_generator(static_cast<uint32_t>(std::chrono::system_clock::now().time_since_epoch().count())) {}

int32_t CallIdMap::insertSoftphoneId(const boost::uuids::uuid& session, int32_t softphoneId) {
    if (softphoneId < 0) return softphoneId;
    const auto known = m_softphoneToLocal.find({session, softphoneId});
    if (known != m_softphoneToLocal.end()) return known->second;
    const int32_t localId = genUniqueId(session);
    m_softphoneToLocal[{session, softphoneId}] = localId;
    m_localToSoftphone[{session, localId}] = softphoneId;
    return localId;
}

int32_t CallIdMap::getMappedId(const boost::uuids::uuid& session, int32_t softphoneId) const {
    return partnerOf(m_softphoneToLocal, {session, softphoneId});
}

int32_t CallIdMap::getSoftphoneId(const boost::uuids::uuid& session, int32_t localId) const {
    return partnerOf(m_localToSoftphone, {session, localId});
}

bool CallIdMap::removeId(const boost::uuids::uuid& session, int32_t id) {
    auto local = m_localToSoftphone.find({session, id});
    if (local == m_localToSoftphone.end()) {
        const auto softphone = m_softphoneToLocal.find({session, id});
        if (softphone == m_softphoneToLocal.end()) return false;
        local = m_localToSoftphone.find({session, softphone->second});
    }
    m_softphoneToLocal.erase({session, local->second});
    m_localToSoftphone.erase(local);
    return true;
}

int32_t CallIdMap::genUniqueId(const boost::uuids::uuid& session) {
    for (;;) {
        const auto id = static_cast<int32_t>(m_generator());
        if (id <= 0) continue;
        const Key key{session, id};
        if (!m_localToSoftphone.contains(key) && !m_softphoneToLocal.contains(key)) return id;
    }
}

} // namespace Corvex
