#pragma once

#include "Api/Firmware/IUpdateRequester.h"

/// Keeps what is needed to finish an update after an interruption. For each product there is a record
/// ("AC28.xml", an `FWUConfig`) and a copy of the archive ("AC28.zip") in the user's firmware-upgrade folder.
/// Each file is replaced atomically. Faults are logged, and none of the functions throws.
namespace RecoveryStore {

/// Writes the copy and the record for the product of `first`, the first component of the plan. The texts may
/// be null.
void save_DFU_params(const char* archivePath, const DFUFileDescriptor& first, const char* updateId,
                     int nextComponent, const char* lastFirmwareVersion);

/// Changes the component at which a recovery begins, as an index among all components of the archive. Does
/// nothing without a record.
void setNextComponent(PID_T pid, int nextComponent);

void remove_DFU_files(PID_T pid);

/// See `IUpdateRequester::GetRecoveriesFromLocalStore`.
IUpdateRequester::RecoveryCheckResult findRecoveries(uint32_t* count,
                                                     IUpdateRequester::DeviceRecoveryData* records);

} // namespace RecoveryStore
