#include "Api/Devices/FWUConfig.h"

#include "Base/TypeConverter.h"
#include "Utility/Installation/PathUtils.h"

#include <cwchar>
#include <utility>

FWUConfig::FWUConfig(const wchar_t* productId, const wchar_t* productName, const wchar_t* filename,
                     const wchar_t* serialNumber, const wchar_t* updateId, const uint16_t& langId,
                     const int& nextComponent, std::wstring lastFirmwareVersion)
    : ProductID(productId), ProductName(productName), Filename(filename), SerialNumber(serialNumber),
      UpdateID(updateId), LastFirmwareVersion(std::move(lastFirmwareVersion)), LangId(langId),
      nextComponent(nextComponent) {}

uint16_t FWUConfig::getPID() const {
    return static_cast<uint16_t>(std::wcstoul(ProductID.c_str(), nullptr, 16));
}

int FWUHelper::getFWUpgradeCfgPath(std::wstring& path) {
    std::string folder;
    if (Corvex::PathUtils::getPstorePath(folder) != 0) return 1;
    folder.pop_back(); // the "/" at its end
    path = wide(folder);
    return 0;
}

int FWUHelper::getFWUpgradeBundlePath(std::wstring& path) {
    return getFWUpgradeCfgPath(path);
}
