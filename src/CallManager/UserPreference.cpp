#include "CallManager/UserPreference.h"

#include "CallManager/CallManager.h"

#include <algorithm>

void UserPreference::Text::set(const wchar_t* text) {
    const std::lock_guard lock(m_mutex);
    const auto known = std::find(m_values.begin(), m_values.end(), text);
    m_current = known != m_values.end() ? known->c_str() : m_values.emplace_back(text).c_str();
}

void UserPreference::setKeepLinkUp(bool on) {
    if (m_keepLinkUp.exchange(on) && !on) m_manager->closeKeptLinks();
}

void UserPreference::setDefaultSoftphone(int32_t pluginId) {
    FUNCLOG;
    const int32_t previous = m_defaultSoftphone;
    if (pluginId == 0 || pluginId == previous) return;
    m_manager->UpdateDefaultSoftphone(pluginId, previous);
    m_defaultSoftphone = pluginId;
}
