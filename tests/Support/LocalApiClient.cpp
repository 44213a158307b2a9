#include "tests/Support/LocalApiClient.h"

#include "Base/TypeConverter.h"
#include "tests/Support/Eventually.h"

#include <json/reader.h>

#include <algorithm>

Json::Value LocalApiClient::operator()(const std::string& request) const {
    const std::wstring path = L"/tesselapi/" + wide(request);
    std::vector<wchar_t> answer(16384);
    (m_api ? m_api : getTesselRestAPI())->Execute(path.c_str(), nullptr, answer.data(), answer.size());
    Json::Value parsed;
    Json::Reader().parse(utf8(answer.data()), parsed);
    return parsed;
}

Json::Value LocalApiClient::takeChange(const std::string& kind) {
    Json::Value taken;
    (void)eventually([&] {
        const Json::Value polled = (*this)("changes/poll?since=" + std::to_string(m_nextChange));
        m_nextChange = polled["next"].asInt64();
        m_changes.insert(m_changes.end(), polled["changes"].begin(), polled["changes"].end());
        const auto found =
            std::ranges::find_if(m_changes, [&](const Json::Value& each) { return each["kind"] == kind; });
        if (found == m_changes.end()) return false;
        taken = *found;
        m_changes.erase(found);
        return true;
    });
    return taken;
}
