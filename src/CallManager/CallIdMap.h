#pragma once

#include <boost/uuid/uuid.hpp>

#include <cstdint>
#include <map>
#include <random>
#include <utility>

namespace Corvex {

/// Pairs the softphones' call ids with the call manager's own (local) ids, per session. Local ids are
/// positive and, within a session, differ from all ids in use. Has no lock: used under the call manager's
/// main lock.
class CallIdMap {
public:
    using Key =
        std::pair<boost::uuids::uuid, int32_t>; ///< session GUID and id; ordered by the GUID's bytes first

    CallIdMap();

    /// Returns the local id of the softphone's call, and makes one for a new call. Negative ids serve
    /// unchanged as local ids.
    int32_t insertSoftphoneId(const boost::uuids::uuid& session, int32_t softphoneId);
    /// Returns -1 for an unknown id. A negative id is returned unchanged.
    int32_t getMappedId(const boost::uuids::uuid& session, int32_t softphoneId) const;
    int32_t getSoftphoneId(const boost::uuids::uuid& session, int32_t localId) const;
    /// Forgets the pair that has this id as local id or, failing that, as softphone id. Returns false when
    /// there is no such pair.
    bool removeId(const boost::uuids::uuid& session, int32_t id);
    int32_t genUniqueId(const boost::uuids::uuid& session);

private:
    std::map<Key, int32_t> m_localToSoftphone;
    std::map<Key, int32_t> m_softphoneToLocal;
    std::mt19937 m_generator;
};

} // namespace Corvex
