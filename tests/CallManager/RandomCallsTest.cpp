// labels: threads
// Softphones and devices of many kinds go through random steps. After each, all sides must agree.
//
// A run checks 20 seeds. Others follow with --gtest_random_seed=N, which begins at seed 20 * N.
#include "tests/CallManager/CallManagerFixture.h"

#include "Api/Sessions/SoftphoneTable.h"
#include "Base/TypeConverter.h"
#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <functional>
#include <initializer_list>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

using Corvex::ptCall;
using namespace std::chrono_literals;

namespace {

constexpr int kSeeds = 20;
constexpr int kSteps = 60;
constexpr int kMostAnswers = 100; ///< to one step
constexpr int32_t kMarivo = 0xAC20;

struct Kind {
    const char* name;
    int32_t productId;
    std::set<FeatureType> features;
};

// clang-format off
const Kind kKinds[] = {
    {"headset",  0x0C10, {}},
    {"corded2",  0x0C17, {FEATURE_TYPE_HID2, FEATURE_TYPE_CORDED}},
    {"base2",    0x0C18, {FEATURE_TYPE_HID2, FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT}},
    {"display2", 0x0C16, {FEATURE_TYPE_HID2, FEATURE_TYPE_DISPLAY_DEVICE}},
    {"Marivo",   kMarivo, {}},
};
constexpr std::pair<const wchar_t*, int32_t> kSoftphones[] = {
    {PluginName::CiscoJabber,    3100},
    {PluginName::MicrosoftTeams, 4400},
    {PluginName::Zoom,           4300},
    {PluginName::Larkspur,       3600},
};
// clang-format on

/// It has a picture of its own of its calls and of its mute. Like most softphones, it makes each change that
/// it was asked for some time later, and then reports it.
class PlayedPhone : public Softphone {
public:
    using Softphone::Softphone;
    enum class State { Rings, Talks, Held };

    bool OnCallStateChanged(const CallStateEventArgs& args) override {
        const std::lock_guard lock(m_mutex);
        switch (args.callState) {
        case ACCEPT_CALL:
        case RESUME_CALL:
            return change(args.callId, State::Talks);
        case HOLD_CALL:
            return change(args.callId, State::Held);
        case TERMINATE_CALL:
        case CALL_ENDED:
            end(args.callId);
            return true;
        case MUTEON:
        case MUTEOFF:
            m_muted = args.callState == MUTEON;
            m_hasClickedMute &= m_muted;
            // Where time runs fast, the answer comes too late. So it says what is true by then.
            answerLater([this] { manager->muteCall(&session, muted()); });
            return true;
        default:
            return true;
        }
    }

    std::map<int32_t, State> calls() const {
        const std::lock_guard lock(m_mutex);
        return m_calls;
    }
    bool muted() const {
        const std::lock_guard lock(m_mutex);
        return m_muted;
    }
    /// Does what the user clicks.
    void click(int32_t id, std::optional<State> state) {
        {
            const std::lock_guard lock(m_mutex);
            if (state)
                m_calls[id] = *state;
            else
                end(id);
        }
        report(state ? kReports[static_cast<size_t>(*state)] : &ICallManager::terminateCall, id);
    }
    void clickMute() {
        const bool muted = [this] {
            const std::lock_guard lock(m_mutex);
            return m_hasClickedMute = m_muted = !m_muted;
        }();
        manager->muteCall(&session, muted);
    }
    void begin(int32_t id, State state) {
        {
            const std::lock_guard lock(m_mutex);
            m_calls[id] = state;
        }
        state == State::Rings ? incoming(id) : outgoing(id);
    }
    /// Gives the answers that are due. Returns whether there were any, due or not.
    bool answer() {
        std::vector<std::function<void()>> answers;
        bool any = false;
        {
            const std::lock_guard lock(m_mutex);
            any = !m_answers.empty();
            for (; !m_answers.empty() && m_answers.front().due <= Platform::now(); m_answers.pop_front())
                answers.push_back(m_answers.front().give);
        }
        for (const auto& each : answers)
            each();
        return any;
    }
    void refuseOnce() {
        const std::lock_guard lock(m_mutex);
        m_refuses = true;
    }

    Platform::Duration slowest{}; ///< the longest time that it takes to answer
    Corvex::CallManager* manager = nullptr;

private:
    using Report = CMResult (ICallManager::*)(ISession*, ICall*);
    static constexpr Report kReports[] = {nullptr, &ICallManager::resumeCall, &ICallManager::holdCall};

    struct Answer {
        Platform::TimePoint due;
        std::function<void()> give;
    };

    /// A mute of its user ends with the last call, and one of the headset stays.
    void end(int32_t id) {
        m_calls.erase(id);
        if (m_calls.empty() && std::exchange(m_hasClickedMute, false)) m_muted = false;
    }
    bool change(int32_t id, State state) {
        if (!m_calls.contains(id)) return false;
        if (state == State::Talks && std::exchange(m_refuses, false)) return false;
        answerLater([=, this] {
            bool rang = false;
            {
                const std::lock_guard lock(m_mutex);
                const auto call = m_calls.find(id);
                if (call == m_calls.end()) return;
                rang = std::exchange(call->second, state) == State::Rings;
            }
            report(rang ? &ICallManager::answeredCall : kReports[static_cast<size_t>(state)], id);
        });
        return true;
    }
    void answerLater(std::function<void()> give) {
        Platform::TimePoint due = Platform::now() + slowest * static_cast<int>(m_random() % 100) / 100;
        if (!m_answers.empty()) due = std::max(due, m_answers.back().due);
        m_answers.push_back({due, std::move(give)});
    }

    mutable std::mutex m_mutex;
    std::map<int32_t, State> m_calls;
    bool m_muted = false;
    bool m_hasClickedMute = false;
    bool m_refuses = false; ///< the next call that it is to answer or resume
    std::deque<Answer> m_answers;
    std::mt19937 m_random;
};

using State = PlayedPhone::State;

class RandomCalls : public CallManagerTest {
protected:
    explicit RandomCalls(int clockFactor = 1000) : CallManagerTest(clockFactor) {}

    /// Waits until everything has been handled that anybody reported so far. Returns why that does not end.
    std::string settle() {
        Platform::TimePoint quietSince = Platform::now();
        for (int round = 0; round < kMostAnswers; ++round) {
            const int before = listener.count(MOBILE_CALL_RINGING);
            marker->change(ATD_STATE_CHANGE_MOBILE_INCOMING);
            if (!listener.waitFor(MOBILE_CALL_RINGING, before + 1)) return "a device is not heard\n";
            manager->IsIdle(); // takes the lock that the handler holds to its end
            if (!eventually([&] {
                    return !manager->HasCallWithState(INTERNAL_CALL_STATE_WAIT_RINGING, LINE_TYPE_VOIP) ||
                           manager->incomingCall();
                }))
                return "a call waits and none rings\n";
            const bool isAnswered = !answerAll();
            if (isAnswered && Platform::now() >= quietSince + slowest * 2) {
                listener.forget();
                return "";
            }
            if (!isAnswered) quietSince = Platform::now();
            Platform::sleepFor(slowest / 10);
        }
        return "the sides answer each other for ever\n";
    }
    bool answerAll() {
        bool any = false;
        for (const auto& phone : phones)
            any |= phone->answer();
        return any;
    }

    size_t below(size_t limit) { return random() % limit; }
    template <typename Items>
    auto& oneOf(Items& items) {
        return *std::next(std::begin(items), static_cast<ptrdiff_t>(below(std::size(items))));
    }
    bool isPlugged(const FakeHeadset& device) { return devices.has(device); }

    void step();
    void stepOfPhone(PlayedPhone& phone, const std::string& name);
    void stepOfDevice(const std::shared_ptr<FakeHeadset>& device);
    void stepOfBase(FakeHeadset& base);
    void run(int seed);
    void runAll(int seeds = kSeeds) {
        const int first = kSeeds * testing::GTEST_FLAG(random_seed);
        for (int seed = first; seed < first + seeds; ++seed)
            run(seed);
    }

    std::vector<ptCall> callsOn(std::initializer_list<LineType> lines) {
        std::vector<ptCall> all;
        for (const LineType line : lines)
            std::ranges::copy(manager->GetCallsFromSource(line, nullptr), std::back_inserter(all));
        return all;
    }
    /// What is wrong now, a line each.
    std::string faults();
    std::string faultsOf(const FakeHeadset& device);

    std::mt19937 random;
    std::vector<std::string> steps;
    int32_t lastId = 0;
    std::vector<std::shared_ptr<FakeHeadset>> headsets;
    std::vector<std::unique_ptr<PlayedPhone>> phones;
    std::shared_ptr<FakeHeadset> marker; ///< always plugged in
    std::set<const FakeHeadset*> opened; ///< by the user, without a call
    bool showsOwnCalls = false;          ///< one of the softphones does
    Platform::Duration slowest{};        ///< the longest time that a softphone takes to answer
    bool withPhones = false;             ///< the desk phone and the mobile phone of the bases take part
};

void RandomCalls::stepOfPhone(PlayedPhone& phone, const std::string& name) {
    const auto calls = phone.calls();
    const auto note = [&](const std::string& what, int32_t id) {
        steps.push_back(name + " " + what + " " + std::to_string(id));
    };
    if (slowest > 0s && below(8) == 0) {
        steps.push_back(name + " will refuse");
        phone.refuseOnce();
    }
    const size_t choice = below(10);
    if (calls.empty() || (choice < 2 && calls.size() < 3)) {
        const bool rings = below(2) == 0;
        note(rings ? "is called" : "calls", ++lastId);
        phone.begin(lastId, rings ? State::Rings : State::Talks);
        return;
    }
    if (choice == 2) {
        note("clicks mute", phone.muted());
        phone.clickMute();
        return;
    }
    const auto [id, state] = oneOf(calls);
    if (choice < 5) {
        note("ends", id);
        phone.click(id, std::nullopt);
    } else if (state == State::Talks) {
        note("holds", id);
        phone.click(id, State::Held);
    } else {
        note("takes", id);
        phone.click(id, State::Talks);
    }
}

void RandomCalls::stepOfDevice(const std::shared_ptr<FakeHeadset>& device) {
    const std::string name(device->path.begin(), device->path.end());
    const auto note = [&](const std::string& what) { steps.push_back(name + " " + what); };
    if (!isPlugged(*device)) {
        note("is plugged in");
        plugAgain(device);
        return;
    }
    const bool isBase =
        device->productId == kMarivo || device->features.contains(FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT);
    if (withPhones && isBase && below(2) == 0) return stepOfBase(*device);
    switch (below(device == marker ? 9 : 10)) {
    case 9:
        note("is unplugged");
        devices.unplug(device);
        device->reset();
        return;
    case 1:
        note("is chosen");
        manager->setActiveDevice(device->path.c_str());
        return;
    case 2:
        if (showsOwnCalls) return; // Teams also swaps its calls itself.
        note("flash");
        device->press(HEADSET_BUTTON_VOLUME_UP_HELD);
        return;
    case 3:
        note("docked");
        device->change(HS_STATE_CHANGE_DOCKED);
        return;
    case 4:
        note("undocked");
        device->change(HS_STATE_CHANGE_UNDOCKED);
        return;
    case 5:
    case 6:
        note(device->muted ? "key: open" : "key: mute");
        device->mute(!device->muted);
        return;
    default:
        note("talk");
        if (manager->IsIdle()) opened.insert(device.get());
        device->press(HEADSET_BUTTON_TALK);
        return;
    }
}

void RandomCalls::stepOfBase(FakeHeadset& base) {
    // clang-format off
    const std::pair<const char*, std::function<void()>> all[] = {
        {"desk phone rings",  [&] { base.change(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON); }},
        {"desk phone stops",  [&] { base.change(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF); }},
        {"desk phone ends",   [&] {
            base.lineActive[LINE_TYPE_PSTN] = base.lineHeld[LINE_TYPE_PSTN] = false;
            base.change(BASE_STATE_CHANGE_PSTN_LINK_DOWN);
        }},
        {"mobile rings",      [&] { base.change(ATD_STATE_CHANGE_MOBILE_INCOMING); }},
        {"mobile answers",    [&] { base.change(ATD_STATE_CHANGE_MOBILE_ON_CALL); }},
        {"mobile ends",       [&] { base.change(ATD_STATE_CHANGE_MOBILE_CALL_ENDED); }},
        {"key desk phone",    [&] { base.press(BASE_BUTTON_PSTN_TALK); }},
        {"key computer",      [&] { base.press(BASE_BUTTON_VOIP_TALK); }},
        {"key mobile",        [&] { base.press(BASE_BUTTON_MOBILE_TALK); }},
        {"keys desk+computer",[&] { base.press(BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD); }},
        {"keys desk+mobile",  [&] { base.press(BASE_BUTTON_PSTN_TALK_AND_MOBILE_TALK_HELD); }},
    };
    // clang-format on
    const auto& [name, act] = oneOf(all);
    steps.push_back(utf8(base.path) + " " + name);
    act();
}

void RandomCalls::step() {
    if (below(2) == 0) {
        const size_t index = below(phones.size());
        stepOfPhone(*phones[index], "phone" + std::to_string(index + 1));
    } else {
        stepOfDevice(oneOf(headsets));
    }
}

std::string RandomCalls::faultsOf(const FakeHeadset& device) {
    const std::string name(device.path.begin(), device.path.end());
    std::string faults;
    const auto expect = [&](bool is, bool should, const std::string& what) {
        if (is != should) faults += name + (is ? ": " : ": not ") + what + "\n";
    };
    Corvex::DeviceInfo* const record = manager->GetDeviceFromPath(device.path);
    std::vector<ptCall> calls = callsOn({LINE_TYPE_VOIP});
    const std::vector<ptCall> phoneCalls = callsOn({LINE_TYPE_PSTN, LINE_TYPE_MOBILE});
    const auto isRinging = [](const ptCall& call) { return isUnanswered(call->m_state); };
    const bool anyRings = std::ranges::any_of(calls, isRinging) || std::ranges::any_of(phoneCalls, isRinging);
    std::erase_if(calls, [&](const ptCall& call) { return call->m_device != record; });
    const auto has = [&](eInternalCallState state) {
        return std::ranges::any_of(calls, [=](const ptCall& call) { return call->m_state == state; });
    };
    const bool talks = has(INTERNAL_CALL_STATE_CONNECTED), holds = has(INTERNAL_CALL_STATE_HOLD);
    if (!anyRings) expect(device.rings, false, "rings");
    expect(device.showsCall, talks || holds, "in a call");
    if (!device.isOpen()) opened.erase(&device);
    if (std::ranges::any_of(calls, [](const ptCall& call) { return call->isPlaceholder(); }))
        opened.insert(&device); // The line stays open when a softphone's call takes its place.
    // A base joins and holds the lines of its phones itself.
    if (std::ranges::any_of(phoneCalls, [&](const ptCall& call) { return call->m_device == record; }))
        return faults;
    const bool isHeld = device.lineHeld[LINE_TYPE_VOIP];
    // A base does not open its line to hold it while a phone has a call there.
    if (isHeld || !withPhones) expect(isHeld, holds && !talks, "held");
    if (talks) expect(device.isOpen(), true, "open");
    // The link of a first-generation headset stays open while another call rings there.
    const bool mayBeOpen = device.hasOneLink() ? talks || holds : !calls.empty();
    if (!mayBeOpen && !opened.contains(&device)) expect(device.isOpen(), false, "open");
    if (device.features.contains(FEATURE_TYPE_DISPLAY_DEVICE)) {
        std::string shown;
        for (const std::string& command : device.commands())
            if (command.starts_with("calls")) shown = command;
        const auto shows = [&](char state) { return shown.find(state) != std::string::npos; };
        // Teams shows its calls itself.
        if (!showsOwnCalls) expect(shows('4'), talks, "showing an active call: " + shown);
        if (!showsOwnCalls) expect(shows('5'), holds, "showing a held call: " + shown);
        if (!anyRings) expect(shows('2'), false, "showing a ringing call: " + shown);
        if (calls.empty()) expect(shows('4') || shows('5'), false, "showing a call that is over: " + shown);
    }
    return faults;
}

std::string RandomCalls::faults() {
    std::string faults;
    int talking = 0;
    for (const auto& phone : phones) {
        for (const auto& [id, state] : phone->calls()) {
            Corvex::CallID callId(id);
            const auto matches = [&](const ptCall& call) {
                return *call->m_session == phone->session &&
                       manager->GetSoftphoneCallId(call->m_session.get(), call->m_callId->getID()) == id;
            };
            const auto calls = manager->GetCallsFromSource(LINE_TYPE_VOIP, nullptr);
            const auto call = std::ranges::find_if(calls, matches);
            const std::string name = "call " + std::to_string(id);
            if (call == calls.end()) {
                faults += name + " is lost\n";
                continue;
            }
            static constexpr eInternalCallState kStates[] = {
                INTERNAL_CALL_STATE_RINGING, INTERNAL_CALL_STATE_CONNECTED, INTERNAL_CALL_STATE_HOLD};
            const eInternalCallState is = (*call)->m_state;
            const eInternalCallState should = kStates[static_cast<size_t>(state)];
            if (is != should && !(isUnanswered(is) && isUnanswered(should)))
                faults += name + " is " + std::to_string(is) + " and not " + std::to_string(should) + "\n";
            if (state != State::Talks) continue;
            ++talking;
            for (const auto& device : headsets)
                if ((*call)->m_device && (*call)->m_device->m_path == device->path &&
                    device->muted != phone->muted())
                    faults += name + (device->muted ? ": only the headset is muted\n"
                                                    : ": only the softphone is muted\n");
        }
    }
    if (talking > 1) faults += "several calls are connected\n";
    std::vector<ptCall> connected = callsOn({LINE_TYPE_PSTN, LINE_TYPE_VOIP, LINE_TYPE_MOBILE});
    std::erase_if(connected,
                  [](const ptCall& call) { return call->m_state != INTERNAL_CALL_STATE_CONNECTED; });
    if (connected.size() > 1)
        for (const ptCall& call : connected)
            if (call->GetConferenceCalls().empty())
                faults +=
                    "a call on line " + std::to_string(call->m_lineType) + " is connected beside others\n";
    for (const auto& device : headsets)
        if (isPlugged(*device)) faults += faultsOf(*device);
    return faults;
}

void RandomCalls::run(int seed) {
    random.seed(static_cast<uint32_t>(seed));
    steps.clear();
    headsets.clear();
    phones.clear();
    opened.clear();
    showsOwnCalls = false;
    marker = plug(L"Z");
    for (const char letter : {'V', 'W'}) {
        const Kind& kind = oneOf(kKinds);
        const std::string path = std::string(kind.name) + " " + letter;
        headsets.push_back(plug(wide(path), kind.productId, kind.features));
        headsets.back()->tellsLines = true;
    }
    manager->setActiveDevice(headsets.front()->path.c_str());
    headsets.push_back(marker);
    for (int count = 0; count < 2; ++count) {
        const auto& [name, id] = oneOf(kSoftphones);
        phones.push_back(std::make_unique<PlayedPhone>(name, id, manager));
        phones.back()->manager = manager;
        phones.back()->slowest = slowest;
        showsOwnCalls |= name == std::wstring(PluginName::MicrosoftTeams);
        steps.push_back("phone" + std::to_string(count + 1) + " is " +
                        std::string(name, name + std::char_traits<wchar_t>::length(name)));
    }
    std::string wrong;
    for (int count = 0; count < kSteps && wrong.empty(); ++count) {
        step();
        if (slowest > 0s && below(2) == 0) { // The user does not wait for the softphones.
            Platform::sleepFor(slowest / 4);
            answerAll();
            continue;
        }
        wrong = settle();
        if (wrong.empty()) wrong = faults();
    }
    std::string all;
    for (const std::string& each : steps)
        all += "  " + each + "\n";
    EXPECT_EQ(wrong, "") << "seed " << seed << "\n" << all;

    for (const auto& phone : phones)
        manager->sessionRemoved(&phone->session);
    for (const auto& device : headsets)
        if (isPlugged(*device)) devices.unplug(device);
}

TEST_F(RandomCalls, AllSidesAgree) {
    runAll();
}

TEST_F(RandomCalls, AllSidesAgreeBesidePhoneCallsAndConferences) {
    withPhones = true;
    runAll();
}

/// Time runs slowly enough here to tell a late answer from a click.
class RandomCallsOfSlowSoftphones : public RandomCalls {
protected:
    RandomCallsOfSlowSoftphones() : RandomCalls(50) { slowest = 1s; }
};

TEST_F(RandomCallsOfSlowSoftphones, AllSidesAgree) {
    withPhones = true;
    runAll(4);
}

} // namespace
