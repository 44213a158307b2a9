#pragma once

#include "Api/Configuration/IConfigurationManager.h"
#include "Utility/Log/Logger.h"

#include <string>

class JsonDeSerializer;
class JsonSerializer;

/// The configuration as the two files hold it. A reader leaves alone what is missing in the file or of
/// another type there; a writer adds its members to the document.

// What both files hold.
void CreateCommonConfig(Configuration& configuration, const JsonDeSerializer& file);
void CreateRawCommonConfig(const Configuration& configuration, JsonSerializer& file);
// What only the default file holds.
void CreateDefaultConfig(Configuration& configuration, const JsonDeSerializer& file);
void CreateRawDefaultConfig(const Configuration& configuration, JsonSerializer& file);
// What only the user's file holds.
void CreateUserConfig(Configuration& configuration, const JsonDeSerializer& file);
void CreateRawUserConfig(const Configuration& configuration, JsonSerializer& file);

const char* GetClientModeStr(ClientMode mode);
const char* GetTenantTypeStr(TenantType type);
/// Returns TesselLogLevelUnknown for any text other than "off", "low", "medium", "high" and "verbose".
TesselLogLevel GetTesselLogLevel(const std::string& level);

/// The configuration for the log, without its secrets.
std::string describe(const Configuration& configuration);
