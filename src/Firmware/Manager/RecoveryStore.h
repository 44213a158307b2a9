#pragma once

#include "Api/Devices/FWUConfig.h"
#include "Api/Firmware/IUpdateRequester.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

/// Keeps what is needed to finish an update after an interruption. Each device has a record ("AC28.xml", an
/// `FWUConfig`) and a copy of the archive ("AC28.zip") in the user's firmware-upgrade folder; those of a
/// second device of the product are named "AC28_2". The archive alone is enough for a repair. A record alone
/// is kept only while it owes settings to its device. Each file is replaced atomically. Faults are logged,
/// and none of the functions throws.
namespace RecoveryStore {

/// The file of a record; empty for none.
using Record = std::filesystem::path;

/// Writes the copy and the record for the attached device of the product of `first`, the first component of
/// the plan. Another device's record stays, and so does one that may be another's because neither tells a
/// serial number. A device in its bootloader goes on with the record whose copy is the archive, or else with
/// that of its port or the latest of its product. The texts may be null. For `port` see `DFURun::port`.
Record save_DFU_params(const char* archivePath, const DFUFileDescriptor& first, const char* updateId,
                       int nextComponent, const char* lastFirmwareVersion, uint32_t port = 0);

/// Returns the record of the attached product, and begins an empty one if it has none. The result is empty
/// when the product is away or in its bootloader.
Record begin(PID_T pid);

/// Returns the record that an update of the attached product would go on with. The result is empty when there
/// is none, or when the product is away or in its bootloader. With a `port` only the device there counts.
Record recordOf(PID_T pid, uint32_t port = 0);

/// Returns an empty record for one that cannot be read.
FWUConfig read(const Record& record);

/// Does nothing for a record that cannot be read, and removes one that is not needed any more.
void change(const Record& record, const std::function<void(FWUConfig&)>& changing);

/// Returns the records that owe settings to their devices.
std::vector<Record> recordsOfChanges();

/// Changes the component at which a recovery begins, as an index among all components of the archive.
void setNextComponent(const Record& record, int nextComponent);

/// Notes whether the device still runs its firmware when the update fails or is cut now. The record gives way
/// to others then.
void noteWorking(const Record& record, bool isWorking = true);

/// Forgets the update of the device with this serial number, after `record` has served for it. Only the
/// settings that are owed to the device outlive that. Returns the device's own record, which holds them; that
/// is empty when `record` belongs to another device and this one has none.
Record remove_DFU_files(const Record& record, const std::wstring& serialNumber);

/// Forgets the interrupted update of the attached product, which has turned out to be whole. Without a serial
/// number the record may be another device's, and stays.
void forgetUpdateOf(PID_T pid);

/// Returns the USB location of the loader for which `findRecoveries` lists this archive, or any one of the
/// product when it is empty. It is 0 when there is none.
uint32_t portOfLoader(PID_T pid, const std::filesystem::path& archive = {});

/// See `IUpdateRequester::GetRecoveriesFromLocalStore`.
IUpdateRequester::RecoveryCheckResult findRecoveries(uint32_t* count,
                                                     IUpdateRequester::DeviceRecoveryData* records);

/// Returns the interrupted update that may be finished although nobody watches. Returns nothing, and logs
/// why, when it is not certain to which of several products the device in its bootloader belongs.
std::optional<IUpdateRequester::DeviceRecoveryData> unattendedRecovery();

} // namespace RecoveryStore
