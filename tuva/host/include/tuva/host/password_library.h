// The host's library that makes up passwords.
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
    // From a secure source; each class occurs. 0x80000046 for a length that has no room for that.
    virtual tuva::result_t Generate(std::uint32_t length, std::uint32_t classes,
                                    tuva::sensitive_string16_t& password) = 0;
};

}  // namespace pwdlib
