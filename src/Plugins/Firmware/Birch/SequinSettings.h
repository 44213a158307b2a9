#pragma once

#include "Api/Devices/DMResult.h"

#include <cstdint>
#include <json/value.h>
#include <vector>

class IDevice;

/// The settings of a Sequin device, and their file "SequinSettings.json". For one thread.
class SequinSettings {
public:
    virtual ~SequinSettings() = default;

    /// These two exchange nothing with the device.
    DMResult get(IDevice*) { return DM_RESULT_SUCCESS; }
    DMResult set(IDevice*) { return DM_RESULT_SUCCESS; }

    /// These copy the fields to the document and back. What is missing or mistyped becomes false or 0.
    void Serialize();
    void Deserialize();
    /// These write and read the file as well, and return the results of `SettingsFile`.
    DMResult serializeToFile();
    DMResult deserializeFromFile();

    bool antiStartleEnabled = false;
    bool g616Enabled = false;
    int32_t twaPeriod = 0;
    int64_t firstDateUsed = 0;
    int64_t lastDateUsed = 0;
    int64_t lastDateConnected = 0;
    bool incidentReporting = false;
    int16_t incidentGainThreshold = 0;
    uint16_t incidentTimeThreshold = 0;
    bool twaReporting = false;
    uint32_t twaReportingPeriod = 0;
    bool conversationReporting = false;
    uint32_t conversationReportingPeriod = 0;
    std::vector<uint8_t> userDefinedStorage;

private:
    Json::Value m_document;
};
