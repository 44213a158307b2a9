#pragma once

#include "Api/Devices/DMResult.h"
#include "Portico/Export.h"

#include <json/value.h>
#include <string>
#include <vector>

class IDevice;

/// A copy of the user's settings of a Vireo device, and its file "VireoSettings.json". It is written back
/// only to the device that it came from. For one thread; a failure is logged and returns DM_RESULT_FAIL.
class TESSEL_API VireoSettings {
public:
    VireoSettings();

    /// `get` and `set` stop at the first setting that fails. The device must be attached.
    virtual DMResult get(IDevice* device);
    /// The device must have the serial number that the document holds, so call `Serialize` or load the file
    /// first. An empty serial number never matches.
    virtual DMResult set(IDevice* device);
    /// These save the values to the file and load them from it. They return the results of `SettingsFile`.
    virtual DMResult serializeToFile();
    virtual DMResult deserializeFromFile();
    virtual ~VireoSettings() = default;

    /// These copy the values to the document and back. What is missing or of the wrong type becomes false or
    /// 0.
    void Serialize();
    void Deserialize();

    /// The file and the table of settings of one family.
    struct Family;

protected:
    explicit VireoSettings(const Family& family);

private:
    const Family& m_family;
    Json::Value m_document;
    std::string m_serialNumber;
    std::vector<uint16_t> m_values; ///< in the order of the family's table; a flag is 0 or 1
};

/// The settings of a Selvane device, in "SelvaneSettings.json". Its language is saved but not written back.
class TESSEL_API SelvaneSettings : public VireoSettings {
public:
    SelvaneSettings();
};
