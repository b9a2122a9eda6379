// The host's password generator.
#pragma once

#include "tuva/object.h"
#include "tuva/sensitive.h"

namespace pwdlib {

enum CharacterClasses : std::uint32_t {
    kLowerCase = 1,
    kUpperCase = 2,
    kDigits = 4,
    kSigns = 8,
    kAllClasses = 15,
};

struct IPasswordGenerator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6C372E38};
    // Returns a secure random password with at least one character of each class, or 0x80000046 if `length`
    // is too small for that.
    virtual tuva::result_t Generate(std::uint32_t length, std::uint32_t classes,
                                    tuva::sensitive_string16_t& password) = 0;
};

}  // namespace pwdlib
