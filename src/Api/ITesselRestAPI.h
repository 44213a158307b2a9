#pragma once

#include "Portico/Export.h"

#include <cstddef>
#include <cstdint>
#include <functional>

enum RTResult : std::int32_t {
    RT_RESULT_SUCCESS = 0,
    RT_RESULT_MALFORMED_PATH = 1,
    RT_RESULT_ANSWER_TOO_LONG = 3,
};

/// The body of a request, which the caller implements.
class ITesselPostData {
public:
    virtual ~ITesselPostData() = default;
    virtual std::size_t GetElementCount() = 0;
    /// Copies at most `size` bytes of the element into `buffer` and returns whether it did. An implementation
    /// either sets `size` to the number of bytes copied or ends them with a zero.
    virtual bool GetElement(std::size_t index, std::size_t& size, char* buffer) = 0;
};

/// The API through which the desktop program's page reaches the framework. Its commands are described in
/// docs/local-api.md.
class ITesselRestAPI {
public:
    virtual ~ITesselRestAPI() = default;

    /// Runs "/tesselapi/<service>/<command>?<fields>". A `postData` with exactly one element brings more form
    /// fields; it may be null. The JSON answer is written with a closing zero. `answer` stays untouched
    /// unless the result is RT_RESULT_SUCCESS. May be called from any thread; callers are served one at a
    /// time. Never throws.
    virtual RTResult Execute(const wchar_t* path, ITesselPostData* postData, wchar_t* answer,
                             int answerSize) = 0;
    /// Sets what shows the page to the user when an update cannot go on without them; an empty function
    /// removes it. It runs on the update's thread, under a lock, so it must only queue.
    virtual void setPageOpener(std::function<void()> openPage) = 0;
};

/// Returns null before `InitTesselSupportModules`, in any running mode but the desktop program's, and after
/// the shut-down.
extern "C" TESSEL_API ITesselRestAPI* getTesselRestAPI();
