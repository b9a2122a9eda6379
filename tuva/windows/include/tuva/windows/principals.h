// Users and groups by their SIDs, and lists of who may do what.
#pragma once

#include "tuva/vector.h"
#include "tuva/windows/handle.h"
#include "winapi/security.h"

namespace tuva::security {

using PrincipalId = vector_t<std::uint8_t>;  // a binary SID

enum class WellKnownPrincipal : std::uint32_t {
    Administrator = 0,  // the account, of this machine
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

// "User", "BUILTIN\Users". A name that the computer has too means the user.
result_t GetPrincipalIdByName(std::u16string_view name, PrincipalId& sid, winapi::SID_NAME_USE& use);
// Whatever the system takes the name for. Asks so many times when the name of the domain keeps growing.
result_t LookUpAccount(std::u16string_view name, int attempts, PrincipalId& sid, winapi::SID_NAME_USE& use);
// "BUILTIN\Users"
result_t GetPrincipalName(const PrincipalId& sid, string16_t& name, winapi::SID_NAME_USE& use);
result_t ConvertPrincipalIdToString(const PrincipalId& sid, string16_t& text);
result_t SidToString(const PrincipalId& sid, string8_t& text);

// What the SIDs of all local users begin with, as text: another one on every computer. Throws.
string8_t GetMachineDomainSid();

using AclPtr = windows::LocalPtr<winapi::ACL>;

// Collects who is let in.
class AclBuilder {
public:
    void AddAllowed(WellKnownPrincipal kind, std::uint32_t accessMask);
    void AddAllowed(PrincipalId sid, std::uint32_t accessMask);

    // Folders and keys hand the entries down to what lies in them.
    AclPtr Build() const;

private:
    struct Entry {
        PrincipalId sid;
        std::uint32_t accessMask;
    };
    std::vector<Entry> entries_;
};

// For a new object that only those on the list may open. Has to live until the object is made.
class SecurityAttributes {
public:
    explicit SecurityAttributes(AclPtr acl, bool inheritHandle = false);
    SecurityAttributes(const SecurityAttributes&) = delete;
    SecurityAttributes& operator=(const SecurityAttributes&) = delete;

    // Lets in programs of low integrity too, where the system knows such.
    void AddLowIntegrityLabel();

    // Null without a list, or when the system refused. Then there must be no object: made without attributes
    // it would be open to others.
    const winapi::SECURITY_ATTRIBUTES* get() const { return complete_ ? &attributes_ : nullptr; }

private:
    AclPtr acl_;
    AclPtr label_;
    winapi::SECURITY_DESCRIPTOR descriptor_{};
    winapi::SECURITY_ATTRIBUTES attributes_;
    bool complete_;
};

// Lets in one account and nobody else.
SecurityAttributes SecurityAttributesForWellKnownSid(winapi::WELL_KNOWN_SID_TYPE account,
                                                     std::uint32_t accessMask, bool inheritHandle);

}  // namespace tuva::security
