#include "Plugins/Firmware/Birch/SequinSettings.h"

#include "Base/Trace.h"
#include "Plugins/Firmware/Common/ByCable/SettingsFile.h"

#include <utility>

namespace {

constexpr const char* kFile = "SequinSettings.json";
constexpr const char* kStorageKey = "userDefinedStorage";

template <typename Visitor>
void forEachField(SequinSettings& settings, Visitor visit) {
    // clang-format off
    visit("antiStartleEnabled",                        settings.antiStartleEnabled);
    visit("g616Enabled",                               settings.g616Enabled);
    visit("twaPeriod",                                 settings.twaPeriod);
    visit("firstDateUsed",                             settings.firstDateUsed);
    visit("lastDateUsed",                              settings.lastDateUsed);
    visit("lastDateConnected",                         settings.lastDateConnected);
    visit("AALAcousticIncidentReportingEnable",        settings.incidentReporting);
    visit("AALAcousticIncidentReportingGainThreshold", settings.incidentGainThreshold);
    visit("AALAcousticIncidentReportingTimeThreshold", settings.incidentTimeThreshold);
    visit("AALTWAReportingEnable",                     settings.twaReporting);
    visit("AALTWAReportingTimePeriod",                 settings.twaReportingPeriod);
    visit("ConversationDynamicsReportingEnable",       settings.conversationReporting);
    visit("ConversationDynamicsReportingTimePeriod",   settings.conversationReportingPeriod);
    // clang-format on
}

} // namespace

void SequinSettings::Serialize() {
    m_document = Json::objectValue;
    forEachField(*this, [this](const char* key, auto field) { m_document[key] = field; });
    Json::Value& storage = m_document[kStorageKey] = Json::arrayValue;
    for (const uint8_t byte : userDefinedStorage)
        storage.append(byte);
}

void SequinSettings::Deserialize() {
    forEachField(*this, [this]<typename T>(const char* key, T& field) {
        field = SettingsFile::member<T>(m_document, key);
    });
    userDefinedStorage.clear();
    const Json::Value& storage = std::as_const(m_document)[kStorageKey];
    if (!storage.isArray()) {
        LOG_ERROR("userDefinedStorage is not found");
        return;
    }
    for (const Json::Value& byte : storage)
        userDefinedStorage.push_back(static_cast<uint8_t>(byte.isUInt() ? byte.asUInt() : 0));
}

DMResult SequinSettings::serializeToFile() {
    Serialize();
    return SettingsFile::save(kFile, m_document, "Failed to save settings to file");
}

DMResult SequinSettings::deserializeFromFile() {
    const DMResult result = SettingsFile::load(kFile, m_document, "Deserializing from file failed");
    if (result == DM_RESULT_SUCCESS) Deserialize();
    return result;
}
