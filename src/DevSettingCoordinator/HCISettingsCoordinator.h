#pragma once

#include "Api/Devices/DMResult.h"

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

class IDeviceManager;
class IDisposable;
class IHCISettings;

/// Reads and writes the settings that a product keeps in its Bluetooth module, under the names and values of
/// the user interface. Only the module's firmware-update handler reaches them, and it restarts the device for
/// that, so an operation may take half a minute. One object serves one request, on one thread.
///
/// Both operations return the handler's result, or DM_RESULT_FAIL when there is no device manager or no
/// handler with `IHCISettings`. Neither throws.
class HCISettingsCoordinator {
public:
    using Settings = std::map<std::string, std::string>;
    /// Makes the USB firmware-update handler of a product, or returns null. Dropping the pointer releases the
    /// handler, and then whatever has loaded it.
    using HandlerMaker = std::function<std::shared_ptr<IDisposable>(int productId, IDeviceManager& manager)>;

    /// The device manager is not owned. An empty `makeHandler` finds no handler.
    HCISettingsCoordinator(int productId, IDeviceManager* deviceManager, HandlerMaker makeHandler);
    /// Takes the product id as a hexadecimal text.
    HCISettingsCoordinator(const std::string& productId, IDeviceManager* deviceManager,
                           HandlerMaker makeHandler);

    /// Adds all settings that the module has, whatever `names` holds. A failure leaves `settings` unchanged.
    DMResult getSettings(const std::vector<std::string>& names, Settings& settings);
    /// Fails before the module is opened for more than 30 settings, and for a text of over 255 characters.
    DMResult setSettings(const Settings& settings);

    /// Returns the module's name for a setting, or an empty text when it has none.
    std::string deviceSettingFromUIsetting(const std::string& uiName) const;
    /// These return the value of an unknown setting unchanged.
    static std::string ConvertValuesForUI(const std::string& uiName, const std::string& moduleValue);
    static std::string ConvertValuesFromUI(const std::string& moduleName, const std::string& uiValue);

private:
    DMResult withModule(const std::function<DMResult(IHCISettings&)>& operation) const;

    const int m_productId;
    IDeviceManager* const m_deviceManager;
    const HandlerMaker m_makeHandler;
};
