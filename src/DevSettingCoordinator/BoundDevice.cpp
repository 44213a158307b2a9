#include "DevSettingCoordinator/BoundDevice.h"

#include "Api/Devices/ConnectedDeviceDecorator.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IConnectedDeviceSettings.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceSettingsExt.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/ISilence.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Api/Devices/Usages.h"
#include "Api/Settings/FeatureLockConversion.h"
#include "DevSettingCoordinator/SettingTable.h"
#include "Portico/Clock.h"

#include <chrono>
#include <future>
#include <set>

using namespace std::chrono_literals;

namespace DeviceSettings {

namespace {

constexpr auto kShortWait = 300ms;
constexpr auto kLongWait = 1s;

/// Leaves the future valid when the answer does not come in time.
template <typename T>
std::optional<T> await(std::future<T>& answer, Platform::Duration limit) {
    if (!answer.valid() || answer.wait_for(Platform::realDuration(limit)) != std::future_status::ready)
        return std::nullopt;
    return answer.get();
}

/// Second-generation devices and children name their locked settings.
std::optional<Locks> awaitLockList(std::future<std::set<unsigned>>& answer, Platform::Duration limit) {
    const auto ids = await(answer, limit);
    if (!ids || ids->contains(SETTING_NONE)) return std::nullopt; // the question was not sent
    Locks locked;
    for (const unsigned id : *ids)
        locked.insert(static_cast<NDevSettingId>(id));
    return locked;
}

bool featureSupported(const IHostCommand& command, NDevSettingId id) {
    // clang-format off
    switch (id) {
    case SETTING_ANTI_STARTLE: return command.isSupported(FEATURE_TYPE_ANTI_STARTLE);
    case SETTING_TWA:          return command.isSupported(FEATURE_TYPE_AUDIO_LIMITING);
    case SETTING_G616:         return command.isSupported(FEATURE_TYPE_G616);
    case SETTING_TWA_PERIOD:   return command.isSupported(FEATURE_TYPE_TWA_PERIOD);
    default:                   return true;
    }
    // clang-format on
}

Locks locksOfWord(unsigned word) {
    Locks locked;
    for (int number = 0; number < SETTING_NONE; ++number)
        if (const auto id = static_cast<NDevSettingId>(number); word & to_feature_mask(id)) locked.insert(id);
    return locked;
}

constexpr uint16_t kSecondGenerationInterval = 0x4F;

// clang-format off
/// The reports into which numbers are written. A setting in seconds may have a field that counts minutes.
constexpr struct {
    NDevSettingId id;
    ICapabilities* (IDeviceAttributes::*report)();
    uint16_t page;
    uint16_t usage;
    int32_t unit = 1;
} kFields[] = {
    {SETTING_MUTE_REMINDER_FREQUENCY2, &IDeviceAttributes::GetFeatureCaps, kVendorPage,           VendorUsage::kMuteReminderInterval},
    {SETTING_MUTE_REMINDER_FREQUENCY2, &IDeviceAttributes::GetOutputCaps,  kSecondGenerationPage, kSecondGenerationInterval},
    {SETTING_MUTE_REMINDER_FREQUENCY,  &IDeviceAttributes::GetFeatureCaps, kVendorPage,           VendorUsage::kMuteReminderInterval, 60},
    {SETTING_MUTE_PROMPT_INTERVAL,     &IDeviceAttributes::GetFeatureCaps, kVendorPage,           VendorUsage::kMuteReminderInterval, 60},
};
// clang-format on

/// Returns the largest number that the device's field can hold, or INT32_MAX when no field tells.
int32_t largestInField(IDevice& device, NDevSettingId id) {
    IDeviceAttributes* attributes = nullptr;
    if (device.getDeviceAttributes(&attributes) != DM_RESULT_SUCCESS || !attributes) return INT32_MAX;
    for (const auto& field : kFields) {
        if (field.id != id) continue;
        const ValueCap* const declared =
            (attributes->*field.report)()->GetValueUsage(field.page, field.usage);
        if (declared && declared->BitSize < 16) return ((1 << declared->BitSize) - 1) * field.unit;
    }
    return INT32_MAX;
}

template <typename Part>
bool knowsOfSilence(Part* part) {
    auto* const silence = interfaceOf<ISilence>(part);
    return silence && silence->isSilent();
}

template <typename Settings>
bool hasNoLanguageToChoose(Settings* settings) {
    uint16_t languages[128] = {};
    uint32_t count = std::size(languages);
    return settings && (settings->getSupportedLanguages(languages, count) != DM_RESULT_SUCCESS || count < 2);
}

class AttachedDevice final : public BoundDevice, private OwnedDeviceDecorator {
public:
    template <typename Source>
    AttachedDevice(Source source, bool inDfuMode) : OwnedDeviceDecorator(source), m_inDfuMode(inDfuMode) {
        try {
            Init();
        } catch (...) {
            Deinit();
            throw;
        }
    }
    ~AttachedDevice() override { Deinit(); }

    bool isChild() const override { return false; }
    PID_T productId() const override { return static_cast<PID_T>(device()->getProductID()); }
    std::wstring serialNumber() const override { return getSerialNumber(); }
    std::wstring path() const override { return getDevicePath(); }

    DMResult read(DevSettingData& data) override {
        data.largest = largestInField(*device(), data.id);
        return GetDevSet(getHostCommand(), &data, productId());
    }

    DMResult write(const DevSettingData& data) override {
        IHostCommand* const command = getHostCommand();
        if (data.id == SETTING_LANGUAGE && hasNoLanguageToChoose(interfaceOf<IDeviceSettingsExt>(command)))
            return DM_RESULT_NOT_SUPPORTED;
        return SetDevSet(command, &data);
    }

    bool isSilent() override { return knowsOfSilence(device()) || knowsOfSilence(getHostCommand()); }

    bool readsLocks() const override { return !m_inDfuMode; }
    bool takesLocks() const override { return getHostCommand() != nullptr; }
    bool enforcesLocks() const override { return isSecondGeneration(); }

    bool lacksFeatureOf(NDevSettingId id) const override {
        return readsLocks() && takesLocks() && !isSecondGeneration() &&
               !featureSupported(*getHostCommand(), id);
    }

    std::optional<Locks> askLocks() override { return ask(kShortWait); }

    bool isAnswerInDoubt() const override { return m_lockWordWasZero; }

    std::optional<Locks> askLocksAgain() override {
        const std::optional<Locks> late = awaitLocks(0s);
        return late ? late : ask(kLongWait);
    }

    DMResult sendLocks(const Locks& locked) override {
        if (isSecondGeneration()) return HID2_SetFeatureLock({locked.begin(), locked.end()});
        unsigned word = 0;
        for (const NDevSettingId id : locked)
            word |= to_feature_mask(id);
        return HID1_SetFeatureLock(word);
    }

    std::optional<std::string> askPassword() override {
        std::future<std::string> answer = GetPassword();
        const std::optional<std::string> padded = await(answer, kLongWait);
        return padded ? std::optional<std::string>(padded->c_str()) : std::nullopt;
    }

    void sendPassword(const char* password) override { SetPassword(password); }

private:
    void Init() {
        if (m_inDfuMode) return;
        device()->attach();
        if (IHostCommand* const command = getHostCommand()) command->registerCommand(REGISTRATION_ATTACH);
    }

    void Deinit() {
        FUNCLOG;
        if (m_inDfuMode || !device()->isAttached()) return;
        void_xcptnet([this] {
            if (IHostCommand* const command = getHostCommand()) command->registerCommand(REGISTRATION_DETACH);
        });
        void_xcptnet([this] { device()->detach(); });
    }

    bool isSecondGeneration() const { return getHostCommand()->isSupported(FEATURE_TYPE_HID2); }

    std::optional<Locks> ask(Platform::Duration limit) {
        if (m_inDfuMode || !takesLocks()) return std::nullopt;
        if (isSecondGeneration())
            m_lockList = HID2_GetFeatureLock();
        else
            m_lockWord = HID1_GetFeatureLock();
        return awaitLocks(limit);
    }

    std::optional<Locks> awaitLocks(Platform::Duration limit) {
        const auto word = await(m_lockWord, limit);
        m_lockWordWasZero = word == 0u;
        return word ? locksOfWord(*word) : awaitLockList(m_lockList, limit);
    }

    const bool m_inDfuMode;
    bool m_lockWordWasZero = false;
    // At most one of the two futures is valid: the one whose question is still open.
    std::future<unsigned> m_lockWord;
    std::future<std::set<unsigned>> m_lockList;
};

class ChildDevice final : public BoundDevice {
public:
    explicit ChildDevice(std::shared_ptr<IConnectedDevice> device) : m_device(std::move(device)) {}

    bool isChild() const override { return true; }
    PID_T productId() const override { return static_cast<PID_T>(m_device->getProductID()); }
    std::wstring serialNumber() const override { return m_decorator.getSerialNumber(); }
    std::wstring path() const override { return m_decorator.getOriginDevicePath(); }

    DMResult read(DevSettingData& data) override {
        return GetDevSet(m_decorator.getDeviceSettings(), &data, 0);
    }

    DMResult write(const DevSettingData& data) override {
        IConnectedDeviceSettings* const settings = m_decorator.getDeviceSettings();
        if (data.id == SETTING_LANGUAGE && hasNoLanguageToChoose(settings)) return DM_RESULT_NOT_SUPPORTED;
        return SetDevSet(settings, &data);
    }

    bool isSilent() override { return knowsOfSilence(m_decorator.getDeviceSettings()); }

    std::optional<Locks> askLocks() override {
        m_lockList = m_decorator.GetFeatureLock();
        return awaitLockList(m_lockList, kLongWait);
    }

    std::optional<Locks> askLocksAgain() override {
        const std::optional<Locks> late = awaitLockList(m_lockList, 0s);
        return late ? late : askLocks();
    }

    DMResult sendLocks(const Locks& locked) override {
        return m_decorator.SetFeatureLock({locked.begin(), locked.end()});
    }

private:
    const std::shared_ptr<IConnectedDevice> m_device; ///< outlives the decorator, which only borrows it
    ConnectedDeviceDecorator m_decorator{m_device.get()};
    std::future<std::set<unsigned>> m_lockList;
};

} // namespace

std::unique_ptr<BoundDevice> BoundDevice::attached(PID_T productId, bool inDfuMode) {
    return std::make_unique<AttachedDevice>(static_cast<eProductID>(productId), inDfuMode);
}

std::unique_ptr<BoundDevice> BoundDevice::attached(const std::wstring& path, bool inDfuMode) {
    return std::make_unique<AttachedDevice>(path, inDfuMode);
}

std::unique_ptr<BoundDevice> BoundDevice::attached(IDevice* owned, bool inDfuMode) {
    return std::make_unique<AttachedDevice>(owned, inDfuMode);
}

std::unique_ptr<BoundDevice> BoundDevice::child(std::shared_ptr<IConnectedDevice> device) {
    return device ? std::make_unique<ChildDevice>(std::move(device)) : nullptr;
}

} // namespace DeviceSettings
