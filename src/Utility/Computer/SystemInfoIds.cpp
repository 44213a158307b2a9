#include "Utility/Computer/SystemInfo.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Platform/Machine.h"
#include "Utility/Computer/CvxMacSystemInfo.h"
#include "Utility/Processes/SystemUtils.h"

namespace Corvex {
namespace {

using SystemUtils::RegTypeUser;

/// Four bytes for each character, the low one first.
std::string littleEndianBytes(const std::wstring& text) {
    std::string bytes;
    for (const wchar_t character : text) {
        for (int shift = 0; shift < 32; shift += 8)
            bytes += static_cast<char>(static_cast<uint32_t>(character) >> shift);
    }
    return bytes;
}

std::wstring currentUser() {
    std::wstring user;
    SystemInfo::getCurrentUserId(user);
    return user;
}

} // namespace

void SystemInfo::getSystemId(std::wstring& id) {
    FUNCLOG;
    std::wstring enabled;
    SystemUtils::GetRegValueForKey(RegTypeUser, L"SystemId", id);
    SystemUtils::GetRegValueForKey(RegTypeUser, L"SystemEnabled", enabled);
    if (!id.empty() || enabled == L"false") return;
    const std::wstring generated = generateNewSystemIDValue();
    if (SystemUtils::SetRegValueForKey(RegTypeUser, L"SystemId", generated))
        id = generated;
    else
        LogWriter_error("Failed to set SystemId to Defaults", "getSystemId", "<>");
}

std::wstring SystemInfo::generateNewSystemIDValue() {
    FUNCLOG;
    return std::to_wstring(CvxMacSystemInfo::hash(Platform::serialNumber()));
}

void SystemInfo::getClientId(std::wstring& id, const std::wstring& text, const std::wstring& systemId,
                             bool flag) {
    FUNCLOG;
    getClientIdForUser(id, text, currentUser(), systemId, flag);
}

void SystemInfo::getClientId(std::wstring& id, const std::wstring& text, bool flag) {
    FUNCLOG;
    getClientIdForUser(id, text, currentUser(), flag);
}

void SystemInfo::getClientIdForUser(std::wstring& id, const std::wstring& text, const std::wstring& user,
                                    const std::wstring& systemId, bool) {
    FUNCLOG;
    if (systemId.empty()) {
        LogWriter_error("SystemId empty, skipping clientinstanceId generation", "getClientIdForUser", "<>");
        return;
    }
    id = std::to_wstring(CvxMacSystemInfo::hash(littleEndianBytes(text + user + systemId)));
}

void SystemInfo::getClientIdForUser(std::wstring& id, const std::wstring& text, const std::wstring& user,
                                    bool flag) {
    FUNCLOG;
    std::wstring systemId;
    getSystemId(systemId);
    getClientIdForUser(id, text, user, systemId, flag);
}

} // namespace Corvex
