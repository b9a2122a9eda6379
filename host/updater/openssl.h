// OpenSSL helpers for the signature check and the publisher.
#pragma once

#include <openssl/cms.h>
#include <openssl/err.h>
#include <openssl/pem.h>

#include <memory>

#include "tuva/exception.h"

namespace host::updater {

struct OpenSslFree {
    void operator()(BIO* bio) const { BIO_free(bio); }
    void operator()(BIO_METHOD* method) const { BIO_meth_free(method); }
    void operator()(CMS_ContentInfo* cms) const { CMS_ContentInfo_free(cms); }
    void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
    void operator()(X509* certificate) const { X509_free(certificate); }
    void operator()(STACK_OF(X509) * list) const { sk_X509_free(list); }  // keeps its certificates
};
template <class T>
using Owned = std::unique_ptr<T, OpenSslFree>;

// Takes ownership of `made`. Throws if it is null.
template <class T>
Owned<T> Own(T* made) {
    tuva::Check(made != nullptr);
    return Owned<T>(made);
}

// `bytes` must outlive the result.
inline Owned<BIO> Reading(std::string_view bytes) {
    return Own(BIO_new_mem_buf(bytes.empty() ? "" : bytes.data(), static_cast<int>(bytes.size())));
}

// Clears the thread's OpenSSL errors, which would mislead the next caller.
struct ForgetErrorsAtEnd {
    ~ForgetErrorsAtEnd() { ERR_clear_error(); }
};

// Returns null if the file is missing. Throws if it can't be read or contains no certificate.
Owned<X509> LoadPublisherCertificate();

}  // namespace host::updater
