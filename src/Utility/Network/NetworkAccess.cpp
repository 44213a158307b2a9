#include "Utility/Network/NetworkAccess.h"

#include "Base/Trace.h"
#include "Platform/Network.h"

#include <atomic>

namespace Corvex {
namespace {

enum class Pretence { None, Accessible, Inaccessible };
std::atomic<Pretence> pretended{Pretence::None};

} // namespace

bool isInternetAccessible(bool& accessible) {
    FUNCLOG;
    const Pretence answer = pretended;
    accessible = answer == Pretence::None ? Platform::hasDefaultRoute() : answer == Pretence::Accessible;
    return true;
}

PretendedInternetAccess::PretendedInternetAccess(bool accessible) {
    pretended = accessible ? Pretence::Accessible : Pretence::Inaccessible;
}

PretendedInternetAccess::~PretendedInternetAccess() {
    pretended = Pretence::None;
}

} // namespace Corvex
