// Passwords that the product has to be able to read again: encrypted in its settings, protected on their way
// to other processes.
#pragma once

#include <span>

#include "tuva/object.h"
#include "tuva/vector.h"

namespace product_platform {

namespace secure {
enum class crypt_mode : std::uint32_t { Encrypt = 0, Decrypt = 1 };
}

// Empty texts stay empty. After a failure the texts are as before.
struct IPasswordCrypt : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x11FD027E};
    virtual tuva::result_t Crypt(tuva::string16_t& text, secure::crypt_mode mode) = 0;
    virtual tuva::result_t Protect(std::u16string_view text, tuva::vector_t<std::uint8_t>& bytes) = 0;
    // 0x80000042 for bytes that don't even look like those of Protect; damaged ones give another failure.
    virtual tuva::result_t Unprotect(std::span<const std::uint8_t> bytes, tuva::string16_t& text) = 0;
    // The same as Crypt for the passwords of tasks.
    virtual tuva::result_t LegacyCryptoHelperCryptPassword(tuva::string16_t& text,
                                                           secure::crypt_mode mode) = 0;
};

// What stands behind the task manager's "CryptoHelperService".
struct ICryptoHelperService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x11364BFA};
    // The slot gets an IPasswordCrypt, with a reference for the caller.
    virtual tuva::result_t CreateService(void** slot) = 0;
};

}  // namespace product_platform
