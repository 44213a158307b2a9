#include "Plugins/Services/Foxglove/CRestResponse.h"

void CRestError::serialize(CJSONSerializer& serializer) const {
    serializer.addValue("Type", static_cast<int>(m_type));
    serializer.addValue("Description", m_description);
    serializer.addValue("Error_Code", m_errorCode);
}

const char* restTypeName(RestResponseType type) {
    constexpr const char* kNames[] = {
        "Unknown",          "Error",       "Bool",   "Integer",          "DeviceInfo",     "DeviceInfoArray",
        "DeviceEventArray", "SessionHash", "String", "CallManagerState", "CallStateArray", "ContactArray",
        "StringArray",
    };
    return kNames[type];
}
