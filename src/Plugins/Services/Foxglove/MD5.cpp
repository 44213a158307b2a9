#include "Plugins/Services/Foxglove/MD5.h"

#include "Base/TypeConverter.h"

#include <openssl/evp.h>

MD5::MD5(const std::string& text) : m_input(text) {
    finalize();
}

void MD5::update(const uint8_t* bytes, size_t count) {
    m_input.append(bytes, bytes + count);
}

MD5& MD5::finalize() {
    if (!m_digest.empty()) return *this;
    unsigned char digest[EVP_MAX_MD_SIZE];
    size_t length = 0;
    // "-fips" lifts a system-wide demand for approved algorithms, which is meant for secrets.
    if (EVP_Q_digest(nullptr, "MD5", "-fips", m_input.data(), m_input.size(), digest, &length))
        m_digest = bcdtostr(digest, static_cast<uint32_t>(2 * length));
    return *this;
}

std::string MD5::hexdigest() const {
    return m_digest;
}

std::string md5(const std::string& text) {
    return MD5(text).hexdigest();
}

std::wstring md5(const std::wstring& text) {
    return wide(md5(utf8(text)));
}
