#pragma once

#include "Base/TypeConverter.h"

#include <json/value.h>

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

/// The services of the local REST API. docs/local-api.md describes their commands.
namespace LocalApi {

/// Refuses a request. Its text is a sentence for the user, and becomes the "error" of the answer.
struct Refusal : std::runtime_error {
    using std::runtime_error::runtime_error;
};

/// Returns the part of the framework that a command needs, or throws Refusal when it does not run.
template <typename Part>
Part& required(Part* part) {
    if (!part) throw Refusal("This part of the program is not running.");
    return *part;
}

/// The form fields of one request, decoded, in UTF-8. The getters throw Refusal for a field that is missing
/// or is not of their type.
class Fields {
public:
    /// Adds the fields of "name=value&name=value". A later value of a name replaces the earlier one.
    void add(std::string_view form);

    bool has(const std::string& name) const { return m_values.contains(name); }
    const std::string& text(const std::string& name) const;
    std::string textOr(const std::string& name, const std::string& fallback) const;
    bool boolean(const std::string& name) const;
    int64_t number(const std::string& name, int64_t least, int64_t most, int base = 10) const;

private:
    std::map<std::string, std::string> m_values;
};

/// A service runs one command at a time, on the caller's thread, and never waits for a device or the network.
class RestService {
public:
    virtual ~RestService() = default;
    /// Returns an empty object for a command that the service does not know.
    virtual Json::Value execute(const std::string& command, const Fields& fields) = 0;
};

/// A row of a service's table of commands.
template <typename Service>
struct Command {
    std::string_view name;
    Json::Value (Service::*run)(const Fields&);
};

template <typename Service, size_t Count>
Json::Value dispatch(Service& service, const Command<Service> (&commands)[Count], const std::string& name,
                     const Fields& fields) {
    const auto found = std::ranges::find(commands, name, &Command<Service>::name);
    return found == std::end(commands) ? Json::Value(Json::objectValue) : (service.*found->run)(fields);
}

Json::Value object(std::initializer_list<std::pair<const char*, Json::Value>> members);

/// Makes an array of what `describe` returns for each item.
template <typename Items, typename Describe>
Json::Value arrayOf(const Items& items, Describe describe) {
    Json::Value array(Json::arrayValue);
    for (const auto& item : items)
        array.append(describe(item));
    return array;
}

/// Keeps an answer with a list of any length short enough. Adds "count", the number of entries in the array
/// `list`, and cuts that array to as many as fit, beginning at the index in the field "from". An entry that
/// fits no answer is left out and not counted.
Json::Value inPortions(Json::Value answer, const char* list, const Fields& fields);

/// The answer of a command that has nothing to return.
Json::Value done();

/// The JSON text of an answer: compact, in UTF-8, with a closing line break.
std::string compactText(const Json::Value& value);

} // namespace LocalApi
