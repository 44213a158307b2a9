#include "Programs/TesselClientHost/Bridge/CCustomHandler.h"

#include "Base/TypeConverter.h"
#include "Programs/TesselClientHost/Bridge/RestLogger.h"

#include <json/json.h>

#include <algorithm>

namespace ClientHost {
namespace {

constexpr size_t kLongestBody = 0x20000;
constexpr int kAnswerSize = 16384;

bool refuse(const char* reason) {
    RestLogger::Log_error(reason, "<>", "<>");
    return false;
}

} // namespace

std::string PageRequest::path() const {
    const std::string address = url.substr(0, url.find_first_of("?#"));
    const size_t host = address.find("://");
    const size_t start = host == std::string::npos ? 0 : address.find('/', host + 3);
    return start == std::string::npos ? std::string() : address.substr(start);
}

std::string PageRequest::query() const {
    const std::string address = url.substr(0, url.find('#'));
    const size_t mark = address.find('?');
    return mark == std::string::npos ? std::string() : address.substr(mark + 1);
}

bool TesselPostData::GetElement(std::size_t index, std::size_t& size, char* buffer) {
    if (!buffer || size == 0 || index >= m_elements.size() || m_elements[index].empty()) return false;
    size = m_elements[index].copy(buffer, size);
    return true;
}

std::optional<std::string> CCustomHandler::singleElement(const PageRequest& request) {
    if (request.bodyElements.size() != 1) return {};
    return request.bodyElements.front().substr(0, kLongestBody);
}

bool CCustomHandler::getPostDataValueString(const PageRequest& request, const std::string& key,
                                            std::string& value) {
    const std::optional<std::string> body = singleElement(request);
    if (!body) return refuse("Too many post elements. Expected one.");
    try {
        Json::Value object;
        if (!Json::Reader().parse(*body, object) || !object[key].isString())
            return refuse("Bad post data. Memeber not found or not string type.");
        value = object[key].asString();
        return true;
    } catch (const Json::Exception&) {
        return refuse("Error parsing JSON in CopyToClipboard.");
    }
}

std::optional<std::string> CRestHandler::ProcessRequest(const PageRequest& request) {
    ITesselRestAPI* const api = m_api();
    if (!api) return {};
    const std::string query = request.query();
    const std::string target = request.path() + (query.empty() ? "" : "?" + query);
    TesselPostData body(request);
    std::vector<wchar_t> answer(kAnswerSize);
    if (api->Execute(wide(target).c_str(), body.GetPostData(), answer.data(), kAnswerSize) !=
        RT_RESULT_SUCCESS)
        return "";
    return utf8(answer.data());
}

} // namespace ClientHost
