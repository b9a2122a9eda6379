/*
 * Declares a source of user tokens, with or without a given user name and password. It has no
 * fields, so calls share no state.
 */
#pragma once

#include "tuva/host/token_provider.h"

namespace host {

class TokenProvider final : public tuva::Implements<tuva::ITokenProvider> {
public:
    tuva::result_t CreateUserToken(tuva::InterfacePtr<tuva::IToken>& token) override;
    tuva::result_t CreateThisUserToken(std::u16string_view user, const tuva::sensitive_string16_t& password,
                                       tuva::InterfacePtr<tuva::IToken>& token) override;
};

}  // namespace host
