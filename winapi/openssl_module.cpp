// Exports of "crypto_ssl_1_1.dll", provided by the installed OpenSSL.
#define OPENSSL_SUPPRESS_DEPRECATED  // the DLL exports deprecated functions
#include <openssl/evp.h>
#include <openssl/md5.h>
#include <openssl/sha.h>

#include "kernel.h"

namespace winapi {

std::vector<Export> OpenSslExports() {
    return {{"MD5_Init", &MD5_Init},           {"MD5_Update", &MD5_Update},
            {"MD5_Final", &MD5_Final},         {"SHA256_Init", &SHA256_Init},
            {"SHA256_Update", &SHA256_Update}, {"SHA256_Final", &SHA256_Final},
            {"EVP_sha512", &EVP_sha512},       {"PKCS5_PBKDF2_HMAC", &PKCS5_PBKDF2_HMAC}};
}

}  // namespace winapi
