// Lets a thread of the service act as a user.
#pragma once

#include "tuva/sensitive.h"

namespace tuva {

struct IToken : IObject {
    virtual result_t Impersonate() = 0;  // the calling thread keeps the identity
};

struct ITokenProvider : IObject {
    static constexpr InterfaceId kIid{0xE5DB9697};
    // Returns the token of the user at the machine's own screen.
    virtual result_t CreateUserToken(InterfacePtr<IToken>& token) = 0;
    // `user` is "user", "domain\user" or "user@domain". Returns 0x80000045 for a wrong password.
    virtual result_t CreateThisUserToken(std::u16string_view user, const sensitive_string16_t& password,
                                         InterfacePtr<IToken>& token) = 0;
};

}  // namespace tuva
