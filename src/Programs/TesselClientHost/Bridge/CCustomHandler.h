#pragma once

#include "Api/ITesselRestAPI.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace ClientHost {

/// A request that the page makes of the program.
struct PageRequest {
    std::string url; ///< absolute and percent-encoded, with any scheme and host
    std::vector<std::string> bodyElements;

    std::string path() const;
    /// Returns the query without its "?".
    std::string query() const;
};

/// The body of a request, as the framework reads it. The request outlives this object.
class TesselPostData final : public ITesselPostData {
public:
    explicit TesselPostData(const PageRequest& request) : m_elements(request.bodyElements) {}

    std::size_t GetElementCount() override { return m_elements.size(); }
    /// Copies at most `size` bytes of the element, and sets `size` to the number copied. Fails for an empty
    /// element.
    bool GetElement(std::size_t index, std::size_t& size, char* buffer) override;
    /// Returns this object, or null when there is no element.
    ITesselPostData* GetPostData() { return m_elements.empty() ? nullptr : this; }

private:
    const std::vector<std::string>& m_elements;
};

/// Answers one kind of request. Each handler has a worker thread of its own and is called there, for one
/// request at a time.
class CCustomHandler {
public:
    virtual ~CCustomHandler() = default;

    /// Returns the JSON answer, which reaches the page with status 200. Returning nothing makes the page's
    /// request fail.
    virtual std::optional<std::string> ProcessRequest(const PageRequest& request) = 0;

    /// Returns the first 128 KiB of a body that has exactly one element, and nothing for any other body.
    static std::optional<std::string> singleElement(const PageRequest& request);
    /// Reads the text member `key` of the JSON object in the body. Logs why when it returns false.
    static bool getPostDataValueString(const PageRequest& request, const std::string& key,
                                       std::string& value);
};

/// Passes requests to the framework's local REST API.
class CRestHandler final : public CCustomHandler {
public:
    /// `api` is asked at each request. While it gives null, requests fail.
    explicit CRestHandler(std::function<ITesselRestAPI*()> api) : m_api(std::move(api)) {}

    /// The answer is empty when the path is malformed, or the answer has 16384 bytes or more.
    std::optional<std::string> ProcessRequest(const PageRequest& request) override;

private:
    const std::function<ITesselRestAPI*()> m_api;
};

} // namespace ClientHost
