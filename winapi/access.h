// Tokens, SIDs and access lists of the machine, and access checks.
#pragma once

#include <atomic>
#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "winapi/machine/security.h"
#include "winapi/types.h"

namespace winapi {

// SIDs are stored as text ("S-1-5-18"). Only Windows functions use the binary form.
std::string SidText(const void* sid);
std::vector<BYTE> SidBytes(std::string_view text);  // empty if the text isn't a SID
DWORD SidLength(const void* sid);

inline constexpr DWORD SE_GROUP_ENABLED = 0x04;
inline constexpr DWORD SE_GROUP_OWNER = 0x08;  // members may make it the owner of files
inline constexpr DWORD SE_GROUP_USE_FOR_DENY_ONLY = 0x10;

struct Group {
    std::string sid;
    DWORD attributes = 0x07;  // mandatory, enabled by default, enabled
};

enum class Elevation { Default = 1, Full = 2, Limited = 3 };

enum class Privilege : DWORD {
    LockMemory = 4,
    IncreaseQuota = 5,
    ProfileSingleProcess = 13,
    CreatePermanent = 16,
    Debug = 20,
    ChangeNotify = 23,
};

std::optional<Privilege> FindPrivilege(std::u16string_view name);  // "SeDebugPrivilege"

// The privileges that a token holds, and which of them are enabled. Atomic, because threads share tokens.
class Privileges {
public:
    Privileges() = default;
    Privileges(std::initializer_list<Privilege> held) {
        for (const Privilege privilege : held) held_ |= Bit(privilege);
    }
    Privileges(const Privileges& other) : held_(other.held_.load()), enabled_(other.enabled_.load()) {}

    bool IsEnabled(Privilege privilege) const { return enabled_ & Bit(privilege); }
    // Returns whether it was enabled before, or `std::nullopt` if it isn't held.
    std::optional<bool> Enable(Privilege privilege, bool enable) {
        const std::uint64_t bit = Bit(privilege);
        if (!(held_ & bit)) return std::nullopt;
        return (enable ? enabled_.fetch_or(bit) : enabled_.fetch_and(~bit)) & bit;
    }
    Privileges& operator=(const Privileges& other) {
        held_ = other.held_.load();
        enabled_ = other.enabled_.load();
        return *this;
    }
    void Remove(Privilege privilege) {
        held_ &= ~Bit(privilege);
        enabled_ &= ~Bit(privilege);
    }
    void KeepOnly(Privilege privilege) {
        held_ &= Bit(privilege);
        enabled_ &= Bit(privilege);
    }

private:
    static std::uint64_t Bit(Privilege privilege) {
        const auto number = static_cast<DWORD>(privilege);
        return number < 64 ? std::uint64_t{1} << number : 0;
    }

    std::atomic<std::uint64_t> held_ = 0, enabled_ = 0;
};

inline constexpr DWORD kBadTokenType = 1349;  // a primary token is required

struct Token {
    std::string user;
    std::vector<Group> groups;
    DWORD session = 0;
    bool primary = true;
    Elevation elevation = Elevation::Default;
    Privileges privileges;
};

struct Descriptor {
    std::string owner;
    bool isProtected = false;
    std::optional<std::vector<AccessEntry>> dacl;
    std::string label;  // integrity label; never enforced
};

Descriptor ReadDescriptor(const SECURITY_DESCRIPTOR& descriptor);
std::optional<Descriptor> ReadDescriptor(const SECURITY_ATTRIBUTES* attributes);
std::vector<AccessEntry> ReadAcl(const ACL* acl);
std::vector<BYTE> AclBytes(const std::vector<AccessEntry>& entries);
SecurityInfo Describe(const Descriptor& descriptor);
Descriptor FromInfo(const SecurityInfo& info);
// Returns the object's own entries followed by inherited ones. Protected lists inherit nothing.
std::optional<Descriptor> WithInherited(std::optional<Descriptor> own,
                                        const std::optional<Descriptor>& parent, bool container);

// The rights that the generic bits stand for, by type of object.
struct GenericMapping {
    DWORD read, write, execute, all;
};
inline constexpr GenericMapping kFileRights{0x120089, 0x120116, 0x1200A0, 0x1F01FF};
inline constexpr GenericMapping kKeyRights{0x20019, 0x20006, 0x20019, 0xF003F};
inline constexpr GenericMapping kEventRights{0x20001, 0x20002, 0x120000, 0x1F0003};

DWORD MapGeneric(DWORD access, const GenericMapping& rights);
bool AccessCheck(const Token& token, const Descriptor* descriptor, DWORD access,
                 const GenericMapping& rights);

}  // namespace winapi
