// Encrypts passwords that the product must read again, for its settings and for other processes.
#pragma once

#include <span>

#include "tuva/object.h"
#include "tuva/vector.h"

namespace product_platform {

namespace secure {
enum class crypt_mode : std::uint32_t { Encrypt = 0, Decrypt = 1 };
}

// Empty texts stay empty. Failures leave texts unchanged.
struct IPasswordCrypt : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x11FD027E};
    virtual tuva::result_t Crypt(tuva::string16_t& text, secure::crypt_mode mode) = 0;
    virtual tuva::result_t Protect(std::u16string_view text, tuva::vector_t<std::uint8_t>& bytes) = 0;
    // Returns 0x80000042 if the bytes lack the mark that Protect adds, and another failure for other damage.
    virtual tuva::result_t Unprotect(std::span<const std::uint8_t> bytes, tuva::string16_t& text) = 0;
    // Same as Crypt, for the passwords of tasks.
    virtual tuva::result_t LegacyCryptoHelperCryptPassword(tuva::string16_t& text,
                                                           secure::crypt_mode mode) = 0;
};

// Creates the task manager's "CryptoHelperService".
struct ICryptoHelperService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x11364BFA};
    // `slot` receives an IPasswordCrypt; the caller owns the reference.
    virtual tuva::result_t CreateService(void** slot) = 0;
};

}  // namespace product_platform
