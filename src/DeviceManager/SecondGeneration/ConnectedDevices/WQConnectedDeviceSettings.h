#pragma once

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IConnectedDeviceSettings.h"
#include "Api/Devices/IDefaultSettings.h"
#include "Api/Devices/ISilence.h"
#include "Base/SerialQueue.h"
#include "DeviceManager/SecondGeneration/ConnectedDevices/WQConnectedDeviceAddress.h"
#include "DeviceManager/SecondGeneration/Settings/WQDeviceSettings.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

/// The settings of one device behind a base, and its link to that base. It is a part of its
/// `WQConnectedDevice`. Every operation runs the accessor of the attached device's WQ session with the child
/// as its target. For threads and results see `IConnectedDeviceSettings`.
class WQConnectedDeviceSettings final : public IConnectedDeviceSettings,
                                        public ISilence,
                                        public IDefaultSettings {
public:
    /// One running operation. It keeps the child, the attached device and its host command alive.
    class Use {
    public:
        explicit Use(WQConnectedDeviceSettings& settings);
        ~Use();
        Use(const Use&) = delete;
        Use& operator=(const Use&) = delete;

        BaseHostCommand2* host = nullptr;    ///< null once the child has been released
        WQDeviceSettings* session = nullptr; ///< the host's
        WQSession::Target record;            ///< a copy of the child's ids and route

    private:
        WQConnectedDeviceSettings& m_settings;
        std::shared_ptr<void> m_child;
        std::shared_ptr<void> m_operation;
    };

    explicit WQConnectedDeviceSettings(const WQConnectedDeviceAddress& address) : m_address(address) {}
    ~WQConnectedDeviceSettings() override;

    // --- For the child itself -----------------------------------------------------------------------------

    /// Names the object that this one is a part of, before any other operation.
    void setOwner(std::weak_ptr<void> child) { m_owner = std::move(child); }
    WQConnectedDeviceAddress address() const;
    void setWQMetaData(const WQCapabilities& ids);
    /// Counts one more holder. The child lives as long as it has a holder.
    void AddRef();
    /// Whether it has a holder or a running operation.
    bool inUse() const;
    /// Cuts the link to the attached device, without waiting. Returns false, and does nothing, when `device`
    /// is not the attached device or the link has been cut already.
    bool disconnect(IDevice* device);
    bool isMobilePhone() const;
    bool hasUSBPID() const;

    /// Returns `call(session, record)`, or DM_RESULT_FAIL for a released child.
    template <typename Call>
    DMResult forward(Call call) {
        return DM_xcptnet([&] {
            const Use use(*this);
            return use.session ? call(*use.session, use.record) : DM_RESULT_FAIL;
        });
    }

    /// Also true for a released child.
    bool isSilent() override;
    bool canRestoreDefaults() override;

    // --- IConnectedDeviceSettings -------------------------------------------------------------------------

    /// Counts one holder less.
    void Release() override;
    bool isSupported(FeatureType) override { return false; }
    DMResult getData(CustomData kind) override;
    DMResult setData(CustomData kind, const uint8_t* data, int length) override;
    DMResult getMuteToneVolume(VolumeLevel&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMuteToneVolume(VolumeLevel) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getProximity() override;
    DMResult enableProximity(bool on) override;
    DMResult getMuteAlert(MuteAlertValues& value) override;
    DMResult setMuteAlert(MuteAlertValues value) override;
    DMResult getAcousticsReporting(AcousticsReportType kind, bool& on) override;
    DMResult setAcousticsReporting(AcousticsReportType kind, bool on) override;
    DMResult getAALReportingThreshold(AALReportingThreshold& value) override;
    DMResult setAALReportingThreshold(AALReportingThreshold value) override;
    DMResult getTWAReportingPeriod(uint32_t& value) override;
    DMResult setTWAReportingPeriod(uint32_t value) override;
    DMResult getConversationDynamicsPeriod(uint16_t& value) override;
    DMResult setConversationDynamicsPeriod(uint16_t value) override;
    DMResult getLinkQualityEnable(SerNumDevType part, bool& on) override;
    DMResult setLinkQualityEnable(SerNumDevType part, bool on) override;
    DMResult getLinkQualityPeriod(SerNumDevType part, uint16_t& value) override;
    DMResult setLinkQualityPeriod(SerNumDevType part, uint16_t value) override;

    // clang-format off
#define WQ_ACCESSOR(name, CONST, plain, host, child, params, ...) WQ_FORM_##child(DMResult name params, ;)
#include "DeviceManager/SecondGeneration/Settings/WQAccessorList.inc"
    // clang-format on

private:
    DMResult getFeatureLock();
    DMResult setFeatureLock(const uint8_t* data, int length);

    std::weak_ptr<void> m_owner;
    const std::shared_ptr<std::atomic<bool>> m_hasLeft = std::make_shared<std::atomic<bool>>(false);

    mutable std::mutex m_mutex; ///< guards what follows
    WQConnectedDeviceAddress m_address;
    WQCapabilities m_ids;
    int m_uses = 0;
    std::vector<std::shared_ptr<void>> m_holders; ///< one shared pointer to the child for each holder
    std::unique_ptr<Platform::SerialQueue> m_featureLockReads; ///< null until the first one
};
