#include "Updates/Common/UpdatesStatus.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/VersionKinds.h"
#include "Base/JsonTextMembers.h"
#include "Base/TypeConverter.h"
#include "Updates/Common/CloudCommon.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <functional>
#include <sstream>

namespace {

using Versions = FirmwareVersionPayload;
using Status = ScheduledUpdateStatusPayload;

constexpr unsigned kVersionLength = 200;

// clang-format off
constexpr JsonTextMember<Versions> kVersionTexts[] = {
    {"setid",     &Versions::setid},
    {"usb",       &Versions::usb},
    {"base",      &Versions::base},
    {"headset",   &Versions::headset},
    {"bluetooth", &Versions::bluetooth},
    {"pic",       &Versions::pic},
    {"tuning",    &Versions::tuning},
};

constexpr std::pair<VersionType, std::string Versions::*> kComponents[] = {
    {VERSION_TYPE_USB,       &Versions::usb},
    {VERSION_TYPE_BASE,      &Versions::base},
    {VERSION_TYPE_REMOTE,    &Versions::headset},
    {VERSION_TYPE_BLUETOOTH, &Versions::bluetooth},
    {VERSION_TYPE_TUNING,    &Versions::tuning},
    {kPicVersion,            &Versions::pic},
};

constexpr JsonTextMember<Status> kStatusTexts[] = {
    {"deviceId",         &Status::deviceId},
    {"clientInstanceId", &Status::clientInstanceId},
    {"type",             &Status::type},
    {"eventTime",        &Status::eventTime},
    {"name",             &Status::name},
    {"reason",           &Status::reason},
    {"updateId",         &Status::updateId},
};
// clang-format on

bool changeFile(const std::function<void(std::vector<Status>&)>& edit) {
    const std::string path = Corvex::PathUtils::getUpdatesStatusJsonFilePath();
    if (path.empty()) return false;
    Corvex::FileReplacement file(path);
    if (!file.isOpen()) return false;
    std::vector<Status> statuses = UpdatesStatusFile::read();
    edit(statuses);
    if (statuses.empty()) return std::remove(path.c_str()) == 0 || errno == ENOENT;

    JsonSerializer writer;
    writer.setArray("statuses", statuses);
    std::ostringstream text;
    writer.serializeToFile(text);
    return file.commit(text.str());
}

} // namespace

Versions FirmwareVersionPayload::Create(const DeviceDecorator& device) {
    IHostCommand* const command = xcptnet(nullptr, [&] { return device.getHostCommand(); });
    Versions versions;
    versions.setid = CloudCommon::MakeSetId(command, device.device()->getProductID());
    for (const auto& [type, text] : kComponents)
        versions.*text = CloudCommon::GetFirmwareVersion(command, type);
    return versions;
}

Versions FirmwareVersionPayload::Create(IConnectedDevice* child) {
    Versions versions;
    wchar_t text[kVersionLength] = {};
    if (child && child->getVersion(VERSION_TYPE_USB, text, kVersionLength) == DM_RESULT_SUCCESS)
        versions.setid = versions.usb = utf8(text);
    return versions;
}

void FirmwareVersionPayload::serialize(JsonSerializer& writer, const Versions& versions) {
    writeTextMembers(writer, kVersionTexts, versions);
}

Versions FirmwareVersionPayload::deserialize(JsonDeSerializer& reader) {
    return readTextMembers(reader, kVersionTexts);
}

void ScheduledUpdateStatusPayload::serialize(JsonSerializer& writer, const Status& status) {
    writeTextMembers(writer, kStatusTexts, status);
    writer.setValue("isOffline", status.isOffline);
    writer.setValue("fwVersion", status.fwVersion);
}

Status ScheduledUpdateStatusPayload::deserialize(JsonDeSerializer& reader) {
    Status status = readTextMembers(reader, kStatusTexts);
    reader.getValue("isOffline", status.isOffline);
    reader.getValue("fwVersion", status.fwVersion);
    return status;
}

std::vector<Status> UpdatesStatusFile::read() {
    std::vector<Status> statuses;
    if (const auto text = Corvex::readStoredFile(Corvex::PathUtils::getUpdatesStatusJsonFilePath()))
        JsonDeSerializer(*text).getArray("statuses", statuses);
    return statuses;
}

bool UpdatesStatusFile::append(const Status& status) {
    return changeFile([&](std::vector<Status>& statuses) { statuses.push_back(status); });
}

bool UpdatesStatusFile::removeFirst(size_t count) {
    return changeFile([=](std::vector<Status>& statuses) {
        statuses.erase(statuses.begin(), statuses.begin() + std::ptrdiff_t(std::min(count, statuses.size())));
    });
}
