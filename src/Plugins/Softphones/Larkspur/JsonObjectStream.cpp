#include "Plugins/Softphones/Larkspur/JsonObjectStream.h"

#include "Base/Trace.h"

void JsonObjectStream::add(std::string_view bytes,
                           const std::function<void(const std::string& object)>& complete) {
    for (const char byte : bytes) {
        if (byte == '\0') clear(); // the end of a message, complete or not
        if (m_object.empty() && byte != '{') continue;
        if (append(byte)) {
            const std::string object = std::move(m_object);
            clear();
            complete(object);
        } else if (m_object.size() > kLargestObject) {
            LOG_ERROR("A message is too long and was dropped");
            clear();
        }
    }
}

bool JsonObjectStream::append(char byte) {
    m_object += byte;
    if (m_inText) {
        m_inText = m_escaped || byte != '"';
        m_escaped = !m_escaped && byte == '\\';
        return false;
    }
    if (byte == '"') m_inText = true;
    if (byte == '{') ++m_depth;
    if (byte == '}') --m_depth;
    return m_depth == 0;
}
