/*
 * Declares the password generator, which has no fields, so its calls share no state.
 */
#pragma once

#include "tuva/host/password_library.h"

namespace host::security {

class PasswordLibrary final : public tuva::Implements<pwdlib::IPasswordGenerator> {
public:
    tuva::result_t Generate(std::uint32_t length, std::uint32_t classes,
                            tuva::sensitive_string16_t& password) override;
};

}  // namespace host::security
