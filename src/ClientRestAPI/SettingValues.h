#pragma once

#include "Api/Settings/DeviceSettingDefs.h"
#include "ClientRestAPI/RestService.h"

#include <map>
#include <string>
#include <vector>

/// Device settings as the page reads and writes them.
namespace LocalApi {

/// The settings of one device as they were last read.
struct KnownSettings {
    bool wereRead = false;                      ///< false until all have been asked for once
    bool canRestoreDefaults = false;            ///< known once all have been read
    std::vector<DevSettingDataLockable> values; ///< by ascending id
    std::vector<uint16_t> languages;            ///< the locale ids of the voice prompts that the device holds

    /// The settings stand in the order in which the page shows them.
    Json::Value describe(int productId) const;
    /// Returns what must be written to give the setting "name" the requested "value". Throws Refusal when the
    /// device lacks the setting, when it is locked, and when it cannot have that value.
    DevSettingData requestedChange(const Fields& fields, int productId) const;
    /// Stores the value of a setting that is among `values`, and returns the setting as it was.
    DevSettingData assume(const DevSettingData& change);
    /// Adds or replaces a setting, or removes it.
    void store(const DevSettingDataLockable& setting);
    void remove(NDevSettingId id);

private:
    const DevSettingData& changeable(NDevSettingId id) const;
    DevSettingData requestedAlert(const char* mode) const;
};

/// The settings in the Bluetooth module's own store, by the names and texts of `HCISettingsCoordinator`.
struct KnownModuleSettings {
    enum class State { Unread, Reading, Ready, Failed, NoKeyMap };

    State state = State::Unread;
    std::map<std::string, std::string> values;

    Json::Value describe() const;
    /// Returns what must be written to give the setting "name" the requested "value". Throws Refusal as
    /// `KnownSettings::requestedChange` does.
    std::map<std::string, std::string> requestedChange(const Fields& fields) const;
};

} // namespace LocalApi
