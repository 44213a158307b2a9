#include "DeviceManager/Common/OutputReports.h"

#include "Api/Devices/IDeviceUsage.h"

#include <algorithm>

DMResult OutputReports::write(IDeviceUsage& report, uint8_t id, bool keep,
                              const std::function<DMResult()>& send) {
    const std::lock_guard lock(m_mutex);
    uint8_t* bytes = nullptr;
    uint32_t length = 0;
    if (const DMResult result = report.GetReport(&bytes, &length)) return result;
    std::vector<uint8_t>& last = m_last[id];
    if (last.size() == length)
        std::ranges::copy(last, bytes);
    else
        bytes[0] = id;
    const DMResult result = send();
    if (keep) last.assign(bytes, bytes + length);
    return result;
}

void OutputReports::forget() {
    const std::lock_guard lock(m_mutex);
    m_last.clear();
}
