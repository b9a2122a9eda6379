// Creates the three kinds of tokens. They are immutable, and leave all checks to the manager.
#pragma once

#include "bl/security/authentication.h"

namespace huxwend_common::authentication {

using TokenPtr = tuva::InterfacePtr<IAuthenticationToken>;

TokenPtr MakePasswordToken(tuva::IServiceLocator& locator, std::u16string_view login,
                           ProtectedBlock password);
TokenPtr MakeCurrentUserToken(tuva::IServiceLocator& locator, tuva_facade::ISecurityContext& context);
TokenPtr MakeSmartCardToken(tuva::IServiceLocator& locator, std::u16string_view readerName,
                            std::u16string_view containerName, ProtectedBlock pin, std::u16string_view login);

}  // namespace huxwend_common::authentication
