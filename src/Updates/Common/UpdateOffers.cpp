#include "Updates/Common/UpdateOffers.h"

#include "Base/JsonDeSerializer.h"
#include "Base/TypeConverter.h"

namespace {

/// Reads a member as `Value`, for the fields whose type the reader does not know.
template <typename Value>
Value valueOf(const JsonDeSerializer& reader, const char* key) {
    Value value{};
    reader.getValue(key, value);
    return value;
}

std::wstring wideText(const JsonDeSerializer& reader, const char* key) {
    return wide(valueOf<std::string>(reader, key));
}

} // namespace

FileUpdateResponsePayload FileUpdateResponsePayload::deserialize(JsonDeSerializer& reader) {
    FileUpdateResponsePayload offer;
    reader.getValue("policyName", offer.policyName);
    reader.getValue("id", offer.id);
    reader.getValue("type", offer.type);
    reader.getValue("productId", offer.productId);
    reader.getValue("version", offer.version);
    if (offer.version.empty()) reader.getValue("setid", offer.version);
    reader.getValue("releaseDate", offer.releaseDate);
    offer.description = wideText(reader, "description");
    reader.getValue("fileType", offer.fileType);
    offer.size = valueOf<long long>(reader, "size");
    reader.getValue("url", offer.url);
    reader.getValue("releaseNotesUrl", offer.releaseNotesUrl);
    reader.getValue("deployMode", offer.deployMode);
    reader.getValue("allowDecline", offer.allowDecline);
    offer.notificationInterval = valueOf<unsigned long long>(reader, "notificationInterval");
    reader.getValue("scheduleStartDate", offer.scheduleStartDate);
    reader.getValue("scheduleStartTime", offer.scheduleStartTime);
    reader.getValue("scheduleEndTime", offer.scheduleEndTime);
    offer.displayName = wideText(reader, "displayName");
    offer.displayNote = wideText(reader, "displayNote");
    return offer;
}

FWUComponent FWUComponent::deserialize(JsonDeSerializer& reader) {
    FWUComponent component;
    component.description = wideText(reader, "description");
    reader.getValue("version", component.version);
    reader.getValue("fileName", component.fileName);
    component.size = valueOf<long long>(reader, "size");
    reader.getValue("type", component.type);
    reader.getValue("languageId", component.languageId);
    reader.getValue("pid", component.pid);
    reader.getValue("shouldReplug", component.shouldReplug);
    reader.getValue("maxDuration", component.maxDuration);
    reader.getValue("headsetId", component.headsetId);
    return component;
}

FWUResponsePayload FWUResponsePayload::deserialize(JsonDeSerializer& reader) {
    FWUResponsePayload offer{FileUpdateResponsePayload::deserialize(reader), {}, {}};
    reader.getArray("components", offer.components);
    reader.getValue("csrVersion", offer.csrVersion);
    return offer;
}
