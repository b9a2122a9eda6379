// Checks who may access the product's areas, which are bits that can be combined.
#pragma once

#include "bl/crypto/password_hash.h"
#include "bl/security/authentication.h"
#include "bl/security/facades.h"
#include "ostrel/records/bl_settings.h"

namespace huxwend_common {

using AclRules = std::vector<ost::AclRule>;

enum class PermissionMode : std::uint32_t { NoPermission = 0, Allowed = 1, AskPassword = 2 };

// Returns the stored rules, and one that allows everyone the unprotected areas.
AclRules BuildAclRules(const ost::PasswordProtectionSettings& settings);

tuva_facade::DomainPrincipal ConvertLoginToDomainPrincipal(std::u16string_view login);

// Rules that ask for the password take precedence. Both functions throw if they can't evaluate a rule.
PermissionMode GetPermissionMode(tuva::IServiceLocator& locator, tuva_facade::ISecurityContext& context,
                                 const AclRules& rules, std::uint32_t askedArea);
bool HasPermission(tuva::IServiceLocator& locator, tuva_facade::ISecurityContext& context,
                   const AclRules& rules, std::uint32_t askedArea);

// Tries the product's password, then the Windows account, then the extra accounts. Returns false on failure.
bool HasPermission(tuva::IServiceLocator& locator, std::u16string_view login,
                   const tuva::sensitive_string16_t& password, std::uint32_t askedArea,
                   const ost::PasswordProtectionSettings& settings, PasswordHashFormat format,
                   authentication::PasswordProtectionMode mode) noexcept;

}  // namespace huxwend_common
