// The OpenSSL library that the product brings as a file of its own, "crypto_ssl_1_1.dll". It lies beside the
// module, or in the folder that the file "crypto_ssl.config" there names.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "winapi/modules.h"

namespace huxwend_common {

class CryptoSslLoader {
public:
    static std::shared_ptr<CryptoSslLoader> Instance();

    CryptoSslLoader();
    ~CryptoSslLoader();

    // Throws std::runtime_error; the next call tries again.
    void EnsureLoaded();

    // Null when the library or the function is missing.
    template <class Function>
    Function* Resolve(const char* name) noexcept {
        return reinterpret_cast<Function*>(Find(name));
    }

    // The text of the latest failure, for those who look into a report.
    static std::string LastFailure();

private:
    winapi::FARPROC Find(const char* name) noexcept;

    std::mutex mutex_;
    std::atomic<winapi::HMODULE> module_{};
    const std::uint64_t machine_;
};

}  // namespace huxwend_common
