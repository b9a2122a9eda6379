// Generates passwords from selected character classes.
#pragma once

#include "tuva/host/password_library.h"

namespace product_platform {

struct IPasswordGenerator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6C372E37};
    // The password contains each of `classes` (pwdlib::CharacterClasses). Returns 0x80000046 for no or
    // unknown classes, and for a length above 1024 or too short for all of them.
    virtual tuva::result_t GeneratePassword(std::uint32_t length, std::uint32_t classes,
                                            tuva::sensitive_string16_t& password) = 0;
};

}  // namespace product_platform
