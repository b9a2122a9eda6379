// Loads the product's own OpenSSL library, "crypto_ssl_1_1.dll", from the module's folder, or from the folder
// that is named there in "crypto_ssl.config".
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

    // Throws std::runtime_error on failure. The next call tries again.
    void EnsureLoaded();

    // Returns null if the library or the function is missing.
    template <class Function>
    Function* Resolve(const char* name) noexcept {
        return reinterpret_cast<Function*>(Find(name));
    }

    static std::string LastFailure();

private:
    winapi::FARPROC Find(const char* name) noexcept;

    std::mutex mutex_;
    std::atomic<winapi::HMODULE> module_{};
    const std::uint64_t machine_;
};

}  // namespace huxwend_common
