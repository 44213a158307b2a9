#include "DeviceManager/SecondGeneration/Session/WQSilence.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

namespace {

constexpr auto kBriefWait = 1s;
constexpr auto kPause = 2s;
constexpr int kSilentAfter = 2;

const WQSilence::Route kAttachedDevice(4);

} // namespace

const WQSilence::Target* WQSilence::find(const Route& route) const {
    const auto attached = m_targets.find(kAttachedDevice);
    if (attached != m_targets.end() && attached->second.unanswered >= kSilentAfter) return &attached->second;
    const auto own = m_targets.find(route);
    return own == m_targets.end() ? nullptr : &own->second;
}

Platform::Duration WQSilence::patience(const Route& route, Platform::Duration full) const {
    const Target* const target = find(route);
    if (!target) return full;
    return Platform::now() < target->nextQuestion ? 0s : std::min<Platform::Duration>(full, kBriefWait);
}

bool WQSilence::isSilent(const Route& route) const {
    const Target* const target = find(route);
    return target && target->unanswered >= kSilentAfter;
}

void WQSilence::unanswered(const Route& route) {
    Target& target = m_targets[route];
    if (++target.unanswered >= kSilentAfter) target.nextQuestion = Platform::now() + kPause;
}

void WQSilence::heard(const Route& route) {
    m_targets.erase(route);
    m_targets.erase(kAttachedDevice); // which passes on what those behind it send
}
