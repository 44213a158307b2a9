#pragma once

#include "Plugins/Services/Foxglove/CJSONSerializer.h"

#include <cstdint>
#include <memory>
#include <string>

/// Why a request failed. Handlers keep it in a shared pointer that stays empty while the request succeeds.
class CRestError : public ITextSerializable {
public:
    enum RestErrorType : int32_t {
        REST_ERROR_SESSION = 1,  ///< no or an unknown session, or no device uid
        REST_ERROR_COMMAND = 2,  ///< the framework refused or is not there; the code is its result, or -1
        REST_ERROR_PLUGIN = 3,   ///< the client's state could not be set; the code is the framework's result
        REST_ERROR_ARGUMENT = 5, ///< a missing or invalid argument, or a locked preference
    };

    CRestError(RestErrorType type, std::string description, int errorCode)
        : m_type(type), m_description(std::move(description)), m_errorCode(errorCode) {}

    void serialize(CJSONSerializer& serializer) const override;

private:
    const RestErrorType m_type;
    const std::string m_description;
    const int m_errorCode;
};

using RestErrorPtr = std::shared_ptr<CRestError>;

/// The "Type" of an answer. Lists of integers are sent as REST_TYPE_STRING_ARRAY, which clients expect.
enum RestResponseType : int32_t {
    REST_TYPE_UNKNOWN,
    REST_TYPE_ERROR,
    REST_TYPE_BOOL,
    REST_TYPE_INTEGER,
    REST_TYPE_DEVICE_INFO,
    REST_TYPE_DEVICE_INFO_ARRAY,
    REST_TYPE_DEVICE_EVENT_ARRAY,
    REST_TYPE_SESSION_HASH,
    REST_TYPE_STRING,
    REST_TYPE_CALL_MANAGER_STATE,
    REST_TYPE_CALL_STATE_ARRAY,
    REST_TYPE_CONTACT_ARRAY,
    REST_TYPE_STRING_ARRAY,
};

/// The "Type_Name" of an answer.
const char* restTypeName(RestResponseType type);

/// The envelope of every answer. It holds either the payload under "Result" or the error under "Err".
template <typename T>
class CRestResponse : public ITextSerializable {
public:
    CRestResponse(RestResponseType type, T result, std::string description, RestErrorPtr error)
        : m_type(error ? REST_TYPE_ERROR : type), m_result(std::move(result)),
          m_description(error ? "" : std::move(description)), m_error(std::move(error)) {}

    void serialize(CJSONSerializer& serializer) const override {
        serializer.addValue("Type", static_cast<int>(m_type));
        serializer.addValue("isError", m_error != nullptr);
        serializer.addValue("Type_Name", restTypeName(m_type));
        serializer.addValue("Description", m_description);
        if (m_error)
            serializer.addValue("Err", TextSerializablePtr(m_error));
        else
            serializer.addValue("Result", m_result);
    }

private:
    const RestResponseType m_type;
    const T m_result;
    const std::string m_description;
    const RestErrorPtr m_error;
};

/// `result` is whatever `CJSONSerializer::addValue` takes.
template <typename T>
TextSerializablePtr makeResponse(RestResponseType type, T result, std::string description,
                                 RestErrorPtr error = nullptr) {
    return std::make_shared<CRestResponse<T>>(type, std::move(result), std::move(description),
                                              std::move(error));
}
