#pragma once

#include "Firmware/Handlers/Dect/DectDFU.h"

#include <atomic>
#include <string>

namespace Dect {

/// Updates a DECT base, or its headsets through it. The base may leave and come back at the same port. The
/// run ends when the base says that the updated devices are up to date, or that one does not respond. It also
/// ends when the base falls silent or begins again too often: with FWU_STATUS_COMPLETED if each updated
/// device has said that its image is complete, and otherwise with FWU_STATUS_RETRY.
class FwuCommonDFU : public DectDFU {
public:
    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDFUEventReceived(const DFUEventArgs& event) override;

protected:
    FwuCommonDFU(std::wstring devicePath, std::wstring fileName, int32_t silenceMilliseconds,
                 IDeviceManager* deviceManager, const AdditionalFWParams* params);

private:
    void RunUpdate() override;
    bool findDataReport(IDevice* device);
    void onTick() override;
    void onTimeLimit() override;

    unsigned StartTimer(unsigned milliseconds) override;
    void Status(unsigned deviceNr, ApiFwuModeIdType mode, DeviceStatusType status) override;
    void Progress(unsigned deviceNr, ApiFwuModeIdType mode, DeviceProgressType kind,
                  unsigned percent) override;
    void TxMessage(ByteView mail) override;
    void TxReport(ByteView report) override { writeReport(report); }

    const int32_t m_silenceMilliseconds;
    const bool m_isForHeadset; ///< the file
    uint8_t m_reportId = 0;
    unsigned m_reportSize = 0; ///< in bytes, including the report id
    unsigned m_highestPercentage = 0;
    std::atomic<bool> m_hasReturned = false;
};

} // namespace Dect
