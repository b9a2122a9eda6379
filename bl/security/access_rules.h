// Who may enter the areas of the product. An area is a bit, and an operation asks for one or more.
#pragma once

#include "bl/crypto/password_hash.h"
#include "bl/security/authentication.h"
#include "bl/security/facades.h"
#include "ostrel/records/bl_settings.h"

namespace huxwend_common {

using AclRules = std::vector<ost::AclRule>;

enum class PermissionMode : std::uint32_t { NoPermission = 0, Allowed = 1, AskPassword = 2 };

// The stored rules, and one that opens to everyone what isn't protected.
AclRules BuildAclRules(const ost::PasswordProtectionSettings& settings);

tuva_facade::DomainPrincipal ConvertLoginToDomainPrincipal(std::u16string_view login);

// A rule that asks for the password outweighs all that allow. These two throw when a rule can't be judged.
PermissionMode GetPermissionMode(tuva::IServiceLocator& locator, tuva_facade::ISecurityContext& context,
                                 const AclRules& rules, std::uint32_t askedArea);
bool HasPermission(tuva::IServiceLocator& locator, tuva_facade::ISecurityContext& context,
                   const AclRules& rules, std::uint32_t askedArea);

// Tries the product's password, then the Windows account of that login, then the extra accounts. Whatever
// fails refuses.
bool HasPermission(tuva::IServiceLocator& locator, std::u16string_view login,
                   const tuva::sensitive_string16_t& password, std::uint32_t askedArea,
                   const ost::PasswordProtectionSettings& settings, PasswordHashFormat format,
                   authentication::PasswordProtectionMode mode) noexcept;

}  // namespace huxwend_common
