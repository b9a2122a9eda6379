// Services for Windows logons and system information.
#pragma once

#include "tuva/object.h"
#include "tuva/sensitive.h"
#include "tuva/windows/os_info.h"
#include "tuva/windows/principals.h"

namespace huxwend_common::tuva_facade {

using tuva::security::PrincipalId;

struct DomainPrincipal {
    tuva::string16_t user;
    tuva::string16_t domain;  // empty: this machine
};

// A Windows logon: its token and, if loaded, the user's profile. Both are released with it.
struct ISecurityContext : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x62BCF120};
    virtual tuva::result_t GetPrincipal(PrincipalId& user) = 0;
    // Returns 0 for the user and their groups, including deny-only ones, and 1 for others.
    virtual tuva::result_t IsMemberOf(const PrincipalId& principal) = 0;
    // Both affect the calling thread.
    virtual tuva::result_t Impersonate() = 0;
    virtual tuva::result_t RevertImpersonation() = 0;
};

// Failed calls leave `context` unchanged.
struct ISecurityFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x25121127};
    using Context = tuva::InterfacePtr<ISecurityContext>;
    using Secret = tuva::sensitive_string16_t;

    virtual tuva::result_t ComparePrincipals(const PrincipalId& a, const PrincipalId& b) = 0;  // 0: equal
    virtual tuva::result_t GetWellKnownPrincipal(tuva::security::WellKnownPrincipal kind,
                                                 PrincipalId& principal) = 0;

    virtual tuva::result_t GetCurrentThreadEffectiveSecurityContext(Context& context) = 0;
    virtual tuva::result_t GetSessionSecurityContext(std::uint32_t session, Context& context) = 0;
    virtual tuva::result_t GetProcessSecurityContext(std::uint32_t processId, Context& context) = 0;

    // `login`: "domain\user", "user@domain", or "user". Returns 0x8007052E for a wrong password.
    virtual tuva::result_t LogonDomainUser(std::u16string_view login, const Secret& password,
                                           bool loadProfile, Context& context) = 0;
    virtual tuva::result_t LogonDomainUser(const DomainPrincipal& principal, const Secret& password,
                                           bool loadProfile, Context& context) = 0;
    // Also loads the profile.
    virtual tuva::result_t LogonDomainUser(const DomainPrincipal& principal, const Secret& password,
                                           Context& context) = 0;
    virtual tuva::result_t LogonSmartCard(std::u16string_view readerName, std::u16string_view containerName,
                                          const Secret& pin, Context& context) = 0;
};

struct ISysInfoFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC4616AA1};
    // Server editions installed as a client don't count as servers.
    virtual tuva::result_t GetOsInfo(tuva::sys_info::OsInfo& info) = 0;
    virtual tuva::result_t IsMultiSessionClient(bool& isOne) = 0;
};

}  // namespace huxwend_common::tuva_facade
