#include "Plugins/Firmware/Common/OverTheAir/HandleFile.h"

#include "Base/Trace.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <json/json.h>

#include <cctype>
#include <filesystem>
#include <sstream>

namespace HandleFile {

namespace {

bool isLetterOrDigit(wchar_t character) {
    return character < 0x80 && std::isalnum(static_cast<int>(character));
}

} // namespace

DMResult GetMarkerFileLocation(const std::wstring& serialNumber, std::string& path) {
    if (Corvex::PathUtils::getUserAppDataDirectory(path) != 0) {
        LOG_ERROR("Failed to get user app directory.");
        return DM_RESULT_FAIL;
    }
    path += "/Corvex/Tesselkit/FWUpgrade/handle";
    if (!serialNumber.empty()) path += '-';
    for (const wchar_t each : serialNumber)
        path += isLetterOrDigit(each) ? static_cast<char>(each) : '_';
    path += ".json";
    return DM_RESULT_SUCCESS;
}

void SaveHandle(const std::wstring& serialNumber, uint32_t fileHandle, uint32_t crc) {
    std::string path;
    if (GetMarkerFileLocation(serialNumber, path) != DM_RESULT_SUCCESS) return;
    Json::Value record;
    record["fileHandle"] = fileHandle;
    record["crc"] = crc;
    std::ostringstream text;
    Json::StyledStreamWriter("\t").write(text, record);

    std::error_code error;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), error);
    Corvex::FileReplacement file(path);
    if (!file.isOpen() || !file.commit(text.str())) LOG_ERROR("Cannot write " + path);
}

DMResult RestoreHandle(const std::wstring& serialNumber, uint32_t& fileHandle, uint32_t& crc) {
    std::string path;
    if (GetMarkerFileLocation(serialNumber, path) != DM_RESULT_SUCCESS) return DM_RESULT_FAIL;
    const std::optional<std::string> text = Corvex::readStoredFile(path);
    if (!text && !serialNumber.empty()) return RestoreHandle({}, fileHandle, crc);
    if (!text) {
        LOG_INFO("Marker file does not exist.");
        return DM_RESULT_FAIL;
    }
    try {
        Json::Value record;
        std::istringstream stream(*text);
        Json::parseFromStream(Json::CharReaderBuilder(), stream, &record, nullptr);
        fileHandle = record["fileHandle"].asUInt();
        crc = record["crc"].asUInt();
        return DM_RESULT_SUCCESS;
    } catch (const std::exception&) {
        LOG_ERROR("Deserializing from file failed.");
        return DM_RESULT_FAIL;
    }
}

DMResult RemoveHandle(const std::wstring& serialNumber) {
    std::string path;
    std::error_code error;
    if (GetMarkerFileLocation(serialNumber, path) != DM_RESULT_SUCCESS) return DM_RESULT_FAIL;
    if (!std::filesystem::remove(path, error))
        return serialNumber.empty() ? DM_RESULT_FAIL : RemoveHandle({});
    LOG_INFO("Remove handle marker file successfull.");
    return DM_RESULT_SUCCESS;
}

} // namespace HandleFile
