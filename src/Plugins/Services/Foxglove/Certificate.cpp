#include "Plugins/Services/Foxglove/Certificate.h"

#include "Base/Guarded.h"
#include "Base/TypeConverter.h"
#include "Plugins/Services/Foxglove/Http/HttpServer.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

#include <filesystem>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>

namespace fs = std::filesystem;

namespace {

constexpr char PEM_CERTIFICATE[] = "cvxlocalcert.pem";
constexpr int kDaysValid = 3650;

template <typename Object>
std::unique_ptr<Object, void (*)(Object*)> owned(Object* object, void (*release)(Object*)) {
    if (!object) throw std::runtime_error("OpenSSL cannot make a certificate");
    return {object, release};
}

void addExtension(X509* certificate, int id, const char* value) {
    X509_add_ext(certificate,
                 owned(X509V3_EXT_conf_nid(nullptr, nullptr, id, value), X509_EXTENSION_free).get(), -1);
}

/// The certificate vouches for no other site, so a browser may safely trust it.
std::string makeKeyAndCertificate() {
    const auto key = owned(EVP_EC_gen("P-256"), EVP_PKEY_free);
    const auto certificate = owned(X509_new(), X509_free);
    X509* const made = certificate.get();
    uint64_t serialNumber = 0;
    RAND_bytes(reinterpret_cast<unsigned char*>(&serialNumber), sizeof serialNumber);
    ASN1_INTEGER_set_uint64(X509_get_serialNumber(made), serialNumber);
    X509_set_version(made, X509_VERSION_3);
    X509_time_adj_ex(X509_getm_notBefore(made), -1, 0, nullptr);
    X509_time_adj_ex(X509_getm_notAfter(made), kDaysValid, 0, nullptr);
    X509_NAME* const name = X509_get_subject_name(made);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("localhost"),
                               -1, -1, 0);
    X509_set_issuer_name(made, name);
    X509_set_pubkey(made, key.get());
    addExtension(made, NID_subject_alt_name, "IP:127.0.0.1,DNS:localhost");
    addExtension(made, NID_basic_constraints, "critical,CA:FALSE");

    const auto text = owned(BIO_new(BIO_s_mem()), BIO_vfree);
    if (!X509_sign(made, key.get(), EVP_sha256()) ||
        !PEM_write_bio_PrivateKey(text.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr) ||
        !PEM_write_bio_X509(text.get(), made))
        throw std::runtime_error("OpenSSL cannot sign the certificate");
    char* bytes = nullptr;
    const long length = BIO_get_mem_data(text.get(), &bytes);
    return {bytes, static_cast<size_t>(length)};
}

/// Returns the content of the file, or an empty text when there is no file or a server cannot use it.
std::string usableContent(const fs::path& file) {
    const std::optional<std::string> content = Corvex::readStoredFile(file);
    if (!content) return {};
    const std::string failure = "The certificate " + file.string() + " cannot be used: ";
    const bool isUsable = guarded(failure.c_str(), [&] { Http::Server({}).setSSLKeyFile(*content); });
    return isUsable ? *content : "";
}

} // namespace

std::string findOrMakeCertificate() {
    const fs::path installed = utf8(Corvex::PathUtils::getPathForResourceWithName(PEM_CERTIFICATE));
    if (const std::string content = usableContent(installed); !content.empty()) return content;

    std::string folder;
    Corvex::PathUtils::getUserAppDataDirectory(folder);
    const fs::path own = folder.empty() ? fs::path() : fs::path(folder) / PEM_CERTIFICATE;
    if (const std::string content = usableContent(own); !content.empty()) return content;

    const std::string made = makeKeyAndCertificate();
    Corvex::FileReplacement file(own);
    if (!file.isOpen() || !file.commit(made, 0600))
        LOG_WARN("The certificate cannot be saved as " + own.string());
    return made;
}
