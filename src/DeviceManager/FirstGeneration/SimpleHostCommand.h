#pragma once

#include "DeviceManager/Common/FeatureUsages.h"
#include "DeviceManager/Common/HostCommandQuery.h"

#include <string>

/// What the host commands of small devices share: those with a ringer, an audio link and a mute state, and
/// without the other interfaces of a host command.
///
/// All operations may be called from any thread and wait for the device. The device owns the object and
/// outlives it; its attributes exist before.
class SimpleHostCommand : public IHostCommandDisposable {
public:
    explicit SimpleHostCommand(IDevice* device) : m_device(device), m_features(device) {}
    SimpleHostCommand(const SimpleHostCommand&) = delete;
    SimpleHostCommand& operator=(const SimpleHostCommand&) = delete;

    void Release() override { delete this; }
    IHostCommandQuery* getQuery() override { return &m_query; }
    DMResult getMute(bool& muted) const override;

protected:
    ~SimpleHostCommand() override = default;

    // `writeRinger` and `readVersion` let exceptions pass through.
    DMResult writeRinger(bool on);
    /// Reads the version of the base or the remote, such as "1.2.3".
    DMResult readVersion(VersionType type, std::wstring& version) const;

    IDevice* const m_device;
    const FeatureUsages m_features;

private:
    HostCommandQuery m_query{this};
};
