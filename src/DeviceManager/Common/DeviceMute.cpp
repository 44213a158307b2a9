#include "DeviceManager/Common/DeviceMute.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IHostCommand.h"
#include "DeviceManager/HID/HidAccess.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr auto kBetweenWrites = 1s;
constexpr auto kFromKeyToState = 1s;
constexpr int kSecondsOfTries = 10;

} // namespace

DeviceMute::DeviceMute()
    : m_lastWrite(Platform::now() - kBetweenWrites),
      m_queue(std::make_unique<Platform::SerialQueue>("DeviceMute")),
      m_waits(std::make_unique<Platform::SerialQueue>("DeviceMuteWait")) {}

DeviceMute::~DeviceMute() {
    endQueue(std::move(m_queue)); // the last task may be what destroys this object
    endQueue(std::move(m_waits));
}

void DeviceMute::join(User& user) {
    m_users.subscribe(&user);
    const std::lock_guard lock(m_mutex);
    m_joined.push_back(&user);
}

void DeviceMute::leave(User& user) {
    m_users.cancel_subscription(&user);
    {
        const std::lock_guard exchange(m_exchangeMutex);
        std::unique_lock lock(m_mutex);
        std::erase(m_joined, &user);
        if (m_pending && m_pending->user == &user) {
            const Wish last{&user, m_pending->mute, 1};
            lock.unlock();
            write(last);
            lock.lock();
        }
        if (!m_joined.empty()) return;
        cancelPending(); // nobody is left who could ask the device
    }
    m_waits->runAndWait([] {}); // The task that waits keeps this object.
}

// ---- What is known

std::optional<bool> DeviceMute::known() const {
    const std::lock_guard lock(m_mutex);
    return m_muted;
}

bool DeviceMute::isIgnored() const {
    const std::lock_guard lock(m_mutex);
    return m_pending && m_pending->isIgnored && m_pending->mute;
}

bool DeviceMute::isLost() const {
    const std::lock_guard lock(m_mutex);
    return m_isLost;
}

uint64_t DeviceMute::reports() const {
    const std::lock_guard lock(m_mutex);
    return m_reports;
}

std::optional<bool> DeviceMute::isOpen(LineType line) const {
    const std::lock_guard lock(m_mutex);
    const auto found = m_lines.find(line);
    return found == m_lines.end() ? std::nullopt : std::optional(found->second);
}

void DeviceMute::lineChanged(LineType line, bool isOpen) {
    const std::lock_guard lock(m_mutex);
    m_lines[line] = isOpen;
}

DMResult DeviceMute::get(const User& user, bool& muted) {
    DMResult result = DM_RESULT_SUCCESS;
    std::optional<bool> state = known();
    if (!state) {
        const std::lock_guard exchange(m_exchangeMutex);
        result = ask(user);
        state = known(); // it may have been reported meanwhile
    }
    muted = state.value_or(false);
    return state ? DM_RESULT_SUCCESS : result;
}

DMResult DeviceMute::ask(const User& user) {
    bool muted = false;
    const DMResult result = DM_xcptnet([&] { return user.readMute(muted); });
    const std::lock_guard lock(m_mutex);
    if (result != DM_RESULT_SUCCESS || m_muted) return result;
    m_muted = muted;
    tellSoon(); // the others have not asked
    return result;
}

DMResult DeviceMute::refresh() {
    const std::lock_guard exchange(m_exchangeMutex);
    std::unique_lock lock(m_mutex);
    const bool hasUserPressed = m_keyReport > m_lastReport; // while the device answered nothing
    lock.unlock();
    const DMResult result = askAnybody(!hasUserPressed);
    tellSoon();
    return result;
}

DMResult DeviceMute::askAnybody(bool hasLinkChanged) {
    const Report noneIsSent(*this, false); // it might change the answer
    std::unique_lock lock(m_mutex);
    const std::vector<User*> users = m_joined;
    lock.unlock();
    DMResult result = DM_RESULT_NOT_SUPPORTED;
    bool muted = false;
    for (const User* const user : users) {
        result = DM_xcptnet([&] { return user->readMute(muted); });
        if (result == DM_RESULT_SUCCESS) break;
    }
    if (result == DM_RESULT_SUCCESS) take(muted, hasLinkChanged);
    return result;
}

void DeviceMute::askAgain() {
    m_queue->post([self = shared_from_this()] {
        if (!self->known()) return; // the next `get` asks
        // A command that is under way is told first, so that whoever gave it hears what has undone it.
        { const std::lock_guard exchange(self->m_exchangeMutex); }
        self->tell();
        const std::lock_guard exchange(self->m_exchangeMutex);
        self->askAnybody();
        self->tellSoon();
    });
}

void DeviceMute::linkChanged() {
    const std::lock_guard lock(m_mutex);
    if (!m_muted || std::exchange(m_willAsk, true)) return; // every object of the device tells of it
    m_queue->post([self = shared_from_this()] {
        const std::lock_guard exchange(self->m_exchangeMutex);
        std::unique_lock lock(self->m_mutex);
        self->m_willAsk = false;
        if (self->m_pending) return; // After a write it is asked anyway.
        lock.unlock();
        self->askAnybody(true);
        self->keepOpen();
        self->tellSoon();
    });
}

/// The report that closes a link may repeat the mute. A headset that loses its mute with the link may carry
/// that out afterwards, and would be muted by the computer. So it gets its present state once more.
void DeviceMute::keepOpen() {
    if (isOpen(LINE_TYPE_VOIP) != false) return; // The next call decides.
    std::unique_lock lock(m_mutex);
    if (m_muted != false || !m_repeated) return;
    const std::vector<User*> users = m_joined;
    lock.unlock();
    for (User* const user : users)
        if (DM_xcptnet([&] { return user->repeatMute(); }) != DM_RESULT_NOT_SUPPORTED) return;
}

void DeviceMute::callEnded() {
    {
        const std::lock_guard exchange(m_exchangeMutex); // `check` may be about to repeat the mute
        const std::lock_guard lock(m_mutex);
        if (m_pending && m_pending->mute) cancelPending();
    }
    linkChanged();
}

void DeviceMute::reported(bool muted) {
    take(muted);
    tell();
}

std::optional<bool> DeviceMute::readAfterReport(const IHostCommand* command) {
    const std::optional<bool> answer = m_answer.get([command] {
        bool muted = false;
        const bool isAnswered = command && command->getMute(muted) == DM_RESULT_SUCCESS;
        return isAnswered ? std::optional(muted) : std::nullopt;
    });
    if (!answer) {
        keyPressed(); // The report tells of a change, and its state comes later.
        askAgain();
    }
    return answer;
}

void DeviceMute::pressed() {
    take(std::nullopt);
    tell();
}

void DeviceMute::keyPressed() {
    const uint64_t report = hidal_current_report_number();
    const std::lock_guard lock(m_mutex);
    if (report <= m_keyReport) return;
    m_keyReport = report;
    m_keyTime = Platform::now();
}

DeviceMute::Report::Report(DeviceMute& mute, bool repeatsMute)
    : m_mute(mute), m_lock(mute.m_reportMutex), m_repeatsMute(repeatsMute) {
    if (!m_repeatsMute) return;
    const std::lock_guard lock(m_mute.m_mutex);
    m_mute.m_reportAtRepeat = std::numeric_limits<uint64_t>::max();
    m_mute.m_repeated = m_mute.m_muted.value_or(false);
}

DeviceMute::Report::~Report() {
    if (!m_repeatsMute) return;
    const std::lock_guard lock(m_mute.m_mutex);
    m_mute.m_reportAtRepeat = hidal_last_report_number();
}

void DeviceMute::take(std::optional<bool> muted, bool hasLinkChanged) {
    const uint64_t report = hidal_current_report_number(); // 0 when no report is being decoded
    const std::lock_guard lock(m_mutex);
    if (report != 0 && report <= m_lastReport) return;
    const bool isAfterPress = m_keyReport > m_lastReport && Platform::now() < m_keyTime + kFromKeyToState;
    const bool isPress = report != 0 && (report == m_keyReport || isAfterPress);
    m_lastReport = std::max(m_lastReport, report);
    // It has crossed the last command, so nobody knows which of the two the device means.
    const bool hasCrossedWish = report != 0 && report <= m_reportAtWrite;
    if (hasCrossedWish) askAgain();
    if (!muted) muted = !m_muted.value_or(false);
    const bool isOutdated = m_pending && (m_pending->isIgnored ? report != 0 : isPress && !m_pending->user);
    if (isOutdated) cancelPending(); // the press before, or a mute that the device has ignored
    if (isPress && !hasCrossedWish && m_keyReport <= m_reportAtRepeat) {
        // Nobody knows whether the device has taken the repeated state before or after the press. In doubt
        // the user has muted.
        const bool wanted = *muted || !m_repeated;
        if (wanted != m_repeated) return holdBack({nullptr, wanted, kSecondsOfTries});
    }
    if (m_muted == muted) return;
    m_muted = muted;
    m_isLost = hasLinkChanged && !*muted && !isAfterPress;
    if (!*muted && !hasLinkChanged && !m_willAsk) m_repeated = false; // the user has opened it
    ++m_reports;
    cancelPending();
}

void DeviceMute::cancelPending() {
    m_pending.reset();
    m_pendingChanged.notify_all();
}

void DeviceMute::written(bool muted, uint64_t reports) {
    {
        const std::lock_guard lock(m_mutex);
        if (reports != m_reports || m_muted == muted || (m_pending && m_pending->isIgnored)) return;
        m_muted = muted;
        m_isLost = false;
    }
    tellSoon();
}

// ---- Wishes

DMResult DeviceMute::set(User& user, bool mute) {
    LOG_INFO("Enter setMute value: %d", mute);
    const std::lock_guard exchange(m_exchangeMutex);
    if (!known()) ask(user); // a device that does not answer gets the command all the same
    const Wish wish{&user, mute, kSecondsOfTries};
    std::unique_lock lock(m_mutex);
    if (mute == (m_pending ? m_pending->mute : m_muted)) {
        if (m_pending) m_pending->secondsLeft = kSecondsOfTries;
        return DM_RESULT_SUCCESS;
    }
    const bool isDue = Platform::now() >= m_lastWrite + kBetweenWrites;
    // A device that has ignored a mute may have taken the last try.
    const bool isDone = m_muted == mute && !(m_pending && m_pending->isSent);
    if (!isDue && !isDone) {
        holdBack(wish);
        return DM_RESULT_SUCCESS;
    }
    cancelPending();
    lock.unlock();
    if (!isDone) return write(wish);
    tellSoon();
    return DM_RESULT_SUCCESS;
}

DMResult DeviceMute::write(const Wish& wish) {
    std::unique_lock lock(m_mutex);
    const std::vector<User*> users = wish.user ? std::vector{wish.user} : m_joined;
    const uint64_t before = m_reports;
    m_lastReport = hidal_last_report_number(); // what is reported so far is older than this command
    m_reportAtWrite = std::numeric_limits<uint64_t>::max();
    m_pending = {nullptr, wish.mute, wish.secondsLeft - 1, wish.isIgnored, true};
    lock.unlock();
    DMResult result = DM_RESULT_NOT_SUPPORTED;
    for (User* const user : users) {
        result = DM_xcptnet([&] { return user->writeMute(wish.mute); });
        if (result != DM_RESULT_NOT_SUPPORTED) break;
    }
    if (result == DM_RESULT_SUCCESS) written(wish.mute, before);
    lock.lock();
    m_reportAtWrite = hidal_last_report_number();
    m_lastWrite = Platform::now();
    if (!m_pending || !m_pending->isSent) return result; // the user has decided meanwhile
    if (result == DM_RESULT_SUCCESS) {
        wait();
    } else if (result != DM_RESULT_NOT_SUPPORTED && wish.secondsLeft > 1 && m_muted != wish.mute) {
        holdBack({wish.user, wish.mute, wish.secondsLeft - 1, wish.isIgnored});
    } else {
        cancelPending();
        tellSoon(); // the wish has kept it back
    }
    return result;
}

/// A base may ignore what the computer wants while another phone has the line, or nobody. An opening is not
/// tried again: the user has heard that the headset is still muted, and may rely on that.
void DeviceMute::check(const Wish& wish) {
    std::unique_lock lock(m_mutex);
    const uint64_t before = m_lastReport;
    lock.unlock();
    const DMResult result = askAnybody();
    lock.lock();
    if (m_pending && !m_pending->isSent) return; // a press of the mute button
    m_pending.reset();
    const bool hasUserPressed = m_keyReport > m_reportAtWrite; // while the device answered nothing
    if (m_lastReport != before || hasUserPressed || wish.secondsLeft < 1) return;
    const bool hasRefused = result != DM_RESULT_SUCCESS && result != DM_RESULT_NOT_SUPPORTED;
    if (!hasRefused && (m_muted == wish.mute || !wish.mute)) return;
    m_lastWrite = Platform::now(); // the user may have opened it, and the report of that is on its way
    holdBack({nullptr, wish.mute, wish.secondsLeft - 1, wish.isIgnored || !hasRefused, hasRefused});
}

void DeviceMute::holdBack(const Wish& wish) {
    m_pending = wish;
    wait();
}

void DeviceMute::wait() {
    if (!std::exchange(m_isWaiting, true)) m_waits->post([self = shared_from_this()] { self->afterWait(); });
}

void DeviceMute::afterWait() {
    for (;;) {
        {
            std::unique_lock lock(m_mutex);
            Platform::waitFor(m_pendingChanged, lock, m_lastWrite + kBetweenWrites - Platform::now(),
                              [this] { return !m_pending; });
        }
        const std::lock_guard exchange(m_exchangeMutex);
        std::unique_lock lock(m_mutex);
        if (m_pending && Platform::now() < m_lastWrite + kBetweenWrites) continue; // another write came first
        m_isWaiting = false;
        const std::optional<Wish> wish = m_pending;
        if (!wish) return;
        if (!wish->isIgnored) m_pending.reset(); // An ignored mute counts until the device follows it.
        lock.unlock();
        if (wish->isSent)
            check(*wish);
        else
            write(*wish);
        return tellSoon();
    }
}

// ---- Telling

void DeviceMute::tell() {
    std::unique_lock lock(m_mutex);
    // While one thread tells, it also tells what others bring. A state that a wish is about to change again
    // is no news: it would contradict that wish.
    while (!m_isTelling && m_muted.value_or(m_told) != m_told &&
           (!m_pending || m_pending->isIgnored || m_pending->mute == m_muted)) {
        m_isTelling = true;
        const bool muted = m_told = *m_muted;
        lock.unlock();
        m_users.fire_to_all(&User::muteChanged, muted);
        lock.lock();
        m_isTelling = false;
    }
}

void DeviceMute::tellSoon() {
    m_queue->post([self = shared_from_this()] { self->tell(); });
}
