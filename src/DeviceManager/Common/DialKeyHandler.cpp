#include "DeviceManager/Common/DialKeyHandler.h"

#include "Api/Devices/IHostCommandInternal.h"

#include <map>
#include <mutex>

namespace {

constexpr uint32_t kNoKey = 255;

struct Entry {
    std::mutex reading; // one key at a time: several objects of one device may ask for it
    DMEvent<IDialedKeyReceiver> receivers;
};

std::mutex s_mutex; // guards the map; its entries stay for good
std::map<std::wstring, Entry> s_entries;

Entry* find(const std::wstring& path) {
    const std::lock_guard lock(s_mutex);
    const auto found = s_entries.find(path);
    return found == s_entries.end() ? nullptr : &found->second;
}

} // namespace

void DialKeyHandler::Register(const std::wstring& path, IDialedKeyReceiver* receiver) {
    std::unique_lock lock(s_mutex);
    Entry& entry = s_entries[path];
    lock.unlock();
    entry.receivers.subscribe(receiver);
}

DMResult DialKeyHandler::UnRegister(const std::wstring& path, IDialedKeyReceiver* receiver) {
    Entry* const entry = find(path);
    return entry ? entry->receivers.cancel_subscription(receiver) : DM_RESULT_FAIL;
}

void DialKeyHandler::DialedKeyArrival(const std::wstring& path, IHostCommandInternal* command) {
    Entry* const entry = find(path);
    if (!entry) return;
    uint32_t key = kNoKey;
    {
        const std::lock_guard lock(entry->reading);
        if (command->retrieveDialedKey(key) != DM_RESULT_SUCCESS) return;
    }
    if (key != kNoKey) entry->receivers.fire(&IDialedKeyReceiver::DialedKeyArrival, key);
}
