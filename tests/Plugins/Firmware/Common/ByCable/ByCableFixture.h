#pragma once

#include "Firmware/Manager/DFUDevice.h"
#include "Portico/PatientWaits.h"
#include "tests/Support/FirmwareUpdates.h"

#include <gmock/gmock.h>

#include <string>
#include <vector>

/// Makes handlers as the factory does, for the devices on a virtual bus.
class ByCableFixture : public testing::Test {
protected:
    using Bytes = std::vector<uint8_t>;
    using Reports = std::vector<std::string>;

    /// The caller releases it, as `runHandler` does.
    template <typename Handler>
    Handler* make(const AdditionalFWParams& params, const Bytes& file = {}) {
        DeviceManager* const manager = updates.devices.manager;
        return new Handler(DFUHelper::DFUDevice::GetDevPath(params.pid).c_str(),
                           firmwareFile({file.begin(), file.end()}).c_str(), manager, manager, &params);
    }

    static AdditionalFWParams component(PID_T pid, const wchar_t* kind, const wchar_t* version,
                                        int language = 0) {
        AdditionalFWParams params{.languageId = language, .pid = pid};
        setTextField(params.kind, kind);
        setTextField(params.version, version);
        return params;
    }

    const Platform::PatientWaits patience;
    FirmwareUpdates updates{20};
};
