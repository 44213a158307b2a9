#include "Utility/NetworkAccess.h"

#include "Base/Trace.h"
#include "Platform/Network.h"

namespace Corvex {
namespace {

std::atomic<const bool*> pretended{nullptr};

} // namespace

bool isInternetAccessible(bool& accessible) {
    FUNCLOG;
    const bool* const answer = pretended;
    accessible = answer ? *answer : Platform::hasDefaultRoute();
    return true;
}

PretendedInternetAccess::PretendedInternetAccess(bool accessible) : m_accessible(accessible) {
    pretended = &m_accessible;
}

PretendedInternetAccess::~PretendedInternetAccess() {
    pretended = nullptr;
}

} // namespace Corvex
