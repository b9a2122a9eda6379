// What the check of signatures and the publisher share.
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
    void operator()(STACK_OF(X509) * list) const { sk_X509_free(list); }  // not its certificates
};
template <class T>
using Owned = std::unique_ptr<T, OpenSslFree>;

// For what can only fail for lack of memory.
template <class T>
Owned<T> Own(T* made) {
    tuva::Check(made != nullptr);
    return Owned<T>(made);
}

// The bytes have to live longer.
inline Owned<BIO> Reading(std::string_view bytes) {
    return Own(BIO_new_mem_buf(bytes.empty() ? "" : bytes.data(), static_cast<int>(bytes.size())));
}

// Errors stay with their thread, where they would mislead the library's next user.
struct ForgetErrorsAtEnd {
    ~ForgetErrorsAtEnd() { ERR_clear_error(); }
};

// Null when there is none. Throws when the file can't be read, or holds no certificate.
Owned<X509> LoadPublisherCertificate();

}  // namespace host::updater
