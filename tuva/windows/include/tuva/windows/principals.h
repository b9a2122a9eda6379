// SIDs of users and groups, and access control lists.
#pragma once

#include "tuva/vector.h"
#include "tuva/windows/handle.h"
#include "winapi/security.h"

namespace tuva::security {

using PrincipalId = vector_t<std::uint8_t>;  // a binary SID

enum class WellKnownPrincipal : std::uint32_t {
    Administrator = 0,  // the account on this machine, not the group
    Guest = 1,
    Everyone = 2,
    Administrators = 3,
    Users = 4,
    Guests = 5,
    LocalSystem = 6,
    LocalService = 7,
    NetworkService = 8,
};
result_t GetWellKnownPrincipalSid(WellKnownPrincipal kind, PrincipalId& sid);

// Accepts "User" and "BUILTIN\Users". If the computer has the same name, finds the user.
result_t GetPrincipalIdByName(std::u16string_view name, PrincipalId& sid, winapi::SID_NAME_USE& use);
// Finds any kind of account. `attempts` limits the calls if the domain's name keeps growing.
result_t LookUpAccount(std::u16string_view name, int attempts, PrincipalId& sid, winapi::SID_NAME_USE& use);
// Gets a name such as "BUILTIN\Users".
result_t GetPrincipalName(const PrincipalId& sid, string16_t& name, winapi::SID_NAME_USE& use);
result_t ConvertPrincipalIdToString(const PrincipalId& sid, string16_t& text);
result_t SidToString(const PrincipalId& sid, string8_t& text);

// Returns the beginning of the SIDs of all local users, which differs between computers. Throws if Windows
// doesn't return it. Returns an empty text if it can't be converted.
string8_t GetMachineDomainSid();

using AclPtr = windows::LocalPtr<winapi::ACL>;

// Builds a list of the accounts that have access.
class AclBuilder {
public:
    void AddAllowed(WellKnownPrincipal kind, std::uint32_t accessMask);
    void AddAllowed(PrincipalId sid, std::uint32_t accessMask);

    // Everything in a folder or registry key inherits the entries.
    AclPtr Build() const;

private:
    struct Entry {
        PrincipalId sid;
        std::uint32_t accessMask;
    };
    std::vector<Entry> entries_;
};

// Lets only the accounts on the list open a new object. Must exist until the object is created.
class SecurityAttributes {
public:
    explicit SecurityAttributes(AclPtr acl, bool inheritHandle = false);
    SecurityAttributes(const SecurityAttributes&) = delete;
    SecurityAttributes& operator=(const SecurityAttributes&) = delete;

    // Also gives access to programs of low integrity, if Windows has integrity levels.
    void AddLowIntegrityLabel();

    // Returns null if the list is missing or Windows rejected it. Don't create the object then: others could
    // open it.
    const winapi::SECURITY_ATTRIBUTES* get() const { return complete_ ? &attributes_ : nullptr; }

private:
    AclPtr acl_;
    AclPtr label_;
    winapi::SECURITY_DESCRIPTOR descriptor_{};
    winapi::SECURITY_ATTRIBUTES attributes_;
    bool complete_;
};

// Gives access to only one account.
SecurityAttributes SecurityAttributesForWellKnownSid(winapi::WELL_KNOWN_SID_TYPE account,
                                                     std::uint32_t accessMask, bool inheritHandle);

}  // namespace tuva::security
