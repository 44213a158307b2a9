#include "ClientRestAPI/RestService.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Base/UriTools.h"

#include <json/writer.h>

#include <charconv>
#include <utility>

namespace LocalApi {
namespace {

/// Leaves room for "count" within the 16384 characters that callers provide.
constexpr size_t kLongestPortion = 16000;

std::string decoded(std::string_view encoded) {
    std::string text(encoded);
    std::ranges::replace(text, '+', ' ');
    return Corvex::UriTools::UriDecode(text);
}

} // namespace

void Fields::add(std::string_view form) {
    while (!form.empty()) {
        const std::string_view field = form.substr(0, form.find('&'));
        form.remove_prefix(std::min(field.size() + 1, form.size()));
        const std::string_view name = field.substr(0, field.find('='));
        m_values[decoded(name)] = decoded(field.substr(std::min(name.size() + 1, field.size())));
    }
}

const std::string& Fields::text(const std::string& name) const {
    const auto found = m_values.find(name);
    if (found == m_values.end()) throw Refusal("The field \"" + name + "\" is missing.");
    return found->second;
}

std::string Fields::textOr(const std::string& name, const std::string& fallback) const {
    return has(name) ? text(name) : fallback;
}

bool Fields::boolean(const std::string& name) const {
    const std::string& value = text(name);
    if (value != "true" && value != "false")
        throw Refusal("The field \"" + name + "\" must be true or false.");
    return value == "true";
}

int64_t Fields::number(const std::string& name, int64_t least, int64_t most, int base) const {
    std::string_view digits = text(name);
    if (base == 16 && digits.starts_with("0x")) digits.remove_prefix(2);
    int64_t value = 0;
    const char* const last = digits.data() + digits.size();
    const auto [end, error] = std::from_chars(digits.data(), last, value, base);
    if (error != std::errc() || end != last || value < least || value > most) {
        throw Refusal("Enter a whole number from " + std::to_string(least) + " to " + std::to_string(most) +
                      ".");
    }
    return value;
}

Json::Value object(std::initializer_list<std::pair<const char*, Json::Value>> members) {
    Json::Value made(Json::objectValue);
    for (const auto& [name, value] : members)
        made[name] = value;
    return made;
}

Json::Value inPortions(Json::Value answer, const char* list, const Fields& fields) {
    const int64_t from = fields.has("from") ? fields.number("from", 0, 0xFFFF) : 0;
    const Json::Value entries = std::exchange(answer[list], Json::Value(Json::arrayValue));
    const size_t otherMembers = compactText(answer).size();
    size_t length = otherMembers;
    int count = 0;
    for (const Json::Value& entry : entries) {
        const size_t size = compactText(entry).size();
        if (otherMembers + size > kLongestPortion) {
            LOG_ERROR("An entry of \"%s\" is too long for an answer: %zu characters", list, size);
        } else if (count++ >= from) {
            length += size;
            if (length <= kLongestPortion) answer[list].append(entry);
        }
    }
    answer["count"] = count;
    return answer;
}

Json::Value done() {
    return object({{"status", "ok"}});
}

std::string compactText(const Json::Value& value) {
    Json::StreamWriterBuilder writer;
    writer["indentation"] = "";
    writer["emitUTF8"] = true;
    return Json::writeString(writer, value) + "\n";
}

} // namespace LocalApi
