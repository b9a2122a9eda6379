#include "testing/certificates.h"

#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

#include "tuva/datetime.h"
#include "winapi/machine/certificates.h"

namespace vesp {
namespace {

Certificate Make(const std::string& name, const CertificateTerms& terms, const Certificate* signer) {
    const Certificate made{{X509_new(), X509_free}, {EVP_EC_gen("P-256"), EVP_PKEY_free}};
    const Certificate& issuer = signer ? *signer : made;
    X509* const x509 = made.x509.get();
    std::uint32_t serial = 0;
    RAND_bytes(reinterpret_cast<unsigned char*>(&serial), sizeof serial);
    std::time_t now = tuva::DateTime::Now().ToEpochSeconds();

    X509_set_version(x509, X509_VERSION_3);
    ASN1_INTEGER_set(X509_get_serialNumber(x509), serial + 1L);
    X509_time_adj_ex(X509_getm_notBefore(x509), terms.from.count(), 0, &now);
    X509_time_adj_ex(X509_getm_notAfter(x509), terms.until.count(), 0, &now);
    X509_NAME_add_entry_by_txt(X509_get_subject_name(x509), "CN", MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>(name.c_str()), -1, -1, 0);
    X509_set_issuer_name(x509, X509_get_subject_name(issuer.x509.get()));
    X509_set_pubkey(x509, made.key.get());

    X509V3_CTX context;
    X509V3_set_ctx(&context, issuer.x509.get(), x509, nullptr, nullptr, 0);
    const auto extend = [&](int kind, const std::string& value) {
        const std::shared_ptr<X509_EXTENSION> extension(
            X509V3_EXT_conf_nid(nullptr, &context, kind, value.c_str()), X509_EXTENSION_free);
        tuva::Check(extension && X509_add_ext(x509, extension.get(), -1));
    };
    // Key IDs distinguish roots with the same name.
    extend(NID_subject_key_identifier, "hash");
    if (signer) extend(NID_authority_key_identifier, "keyid");
    extend(NID_basic_constraints, terms.authority ? "critical,CA:TRUE" : "CA:FALSE");
    if (!terms.authority) {
        extend(NID_ext_key_usage, terms.usage);
        extend(NID_subject_alt_name,
               (name.find_first_not_of("0123456789.") == name.npos ? "IP:" : "DNS:") + name);
    }
    tuva::Check(X509_sign(x509, issuer.key.get(), EVP_sha256()) > 0);
    return made;
}

}  // namespace

Certificate Certificate::MakeRoot(const std::string& name) {
    return Make(name, {.authority = true}, nullptr);
}

Certificate Certificate::Issue(const std::string& name, const CertificateTerms& terms) const {
    return Make(name, terms, this);
}

void Certificate::Trust() const {
    winapi::AddRootCertificate(Der());
}

std::vector<std::uint8_t> Certificate::Der() const {
    std::vector<std::uint8_t> der(i2d_X509(x509.get(), nullptr));
    std::uint8_t* at = der.data();
    i2d_X509(x509.get(), &at);
    return der;
}

std::string Certificate::Pem() const {
    const std::shared_ptr<BIO> memory(BIO_new(BIO_s_mem()), BIO_free);
    PEM_write_bio_X509(memory.get(), x509.get());
    char* text = nullptr;
    const long size = BIO_get_mem_data(memory.get(), &text);
    return std::string(text, size);
}

}  // namespace vesp
