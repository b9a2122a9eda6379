// Makes up passwords for whoever needs a good one.
#pragma once

#include "tuva/host/password_library.h"

namespace product_platform {

struct IPasswordGenerator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6C372E37};
    // `classes` are pwdlib::CharacterClasses, each of which occurs. 0x80000046 without any, and for a length
    // that has no room for them.
    virtual tuva::result_t GeneratePassword(std::uint32_t length, std::uint32_t classes,
                                            tuva::sensitive_string16_t& password) = 0;
};

}  // namespace product_platform
