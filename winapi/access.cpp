/*
 * Converts SIDs, access lists and security descriptors between their Windows layout and the
 * structures used here, and decides whether a token may access an object. Descriptors are read
 * from the caller's memory, merged with what the parent passes on, and then checked against a
 * token entry by entry. Throughout, a missing DACL differs from an empty one: the first grants
 * everything, the second nothing beyond the owner's rights. The order of entries also matters, so
 * the conversions and the merge keep it.
 */
#include "access.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <iterator>

#include "text.h"
#include "winapi/security.h"

namespace winapi {

// Byte 1 holds the count of 4-byte parts after the 8-byte head. S-1-5-18 has one part, thus 12
// bytes.
DWORD SidLength(const void* sid) {
    return 8 + 4 * DWORD{static_cast<const BYTE*>(sid)[1]};
}

std::string SidText(const void* sid) {
    const auto* bytes = static_cast<const BYTE*>(sid);
    std::uint64_t authority = 0;
    // The authority is stored with its highest byte first, unlike the parts below, which are
    // copied in the machine's own order.
    for (int i = 2; i < 8; ++i) authority = (authority << 8) | bytes[i];
    std::string text = "S-" + std::to_string(bytes[0]) + "-" + std::to_string(authority);
    for (int i = 0; i < bytes[1]; ++i) {
        DWORD part;
        std::memcpy(&part, bytes + 8 + 4 * i, 4);
        text += "-" + std::to_string(part);
    }
    return text;
}

std::vector<BYTE> SidBytes(std::string_view text) {
    if (!text.starts_with("S-1-")) return {};
    std::vector<std::uint64_t> numbers;
    const char* at = text.data() + 4;
    const char* const end = text.data() + text.size();
    for (;;) {
        std::uint64_t number;
        const auto [next, error] = std::from_chars(at, end, number);
        // The first number is the authority and has 48 bits, the others have 32. Signs, blanks and
        // empty parts fail in from_chars, so "S-1-5-" is refused.
        if (error != std::errc() || number > (numbers.empty() ? 0xFFFFFFFFFFFFull : 0xFFFFFFFFull)) return {};
        numbers.push_back(number);
        if (next == end) break;
        if (*next != '-') return {};
        at = next + 1;
    }
    // One authority and at most 15 parts.
    if (numbers.size() > 16) return {};
    std::vector<BYTE> bytes(8 + 4 * (numbers.size() - 1));
    bytes[0] = 1;
    bytes[1] = static_cast<BYTE>(numbers.size() - 1);
    for (int i = 0; i < 6; ++i) bytes[7 - i] = static_cast<BYTE>(numbers[0] >> (8 * i));
    for (std::size_t i = 1; i < numbers.size(); ++i) {
        const auto part = static_cast<DWORD>(numbers[i]);
        // Index 0 is the authority, so part 1 goes to offset 8, right after the head.
        std::memcpy(bytes.data() + 4 + 4 * i, &part, 4);
    }
    return bytes;
}

std::optional<Privilege> FindPrivilege(std::u16string_view name) {
    constexpr std::pair<std::u16string_view, Privilege> kNames[] = {
        {u"SeLockMemoryPrivilege", Privilege::LockMemory},
        {u"SeIncreaseQuotaPrivilege", Privilege::IncreaseQuota},
        {u"SeProfileSingleProcessPrivilege", Privilege::ProfileSingleProcess},
        {u"SeCreatePermanentPrivilege", Privilege::CreatePermanent},
        {u"SeDebugPrivilege", Privilege::Debug},
        {u"SeChangeNotifyPrivilege", Privilege::ChangeNotify},
    };
    for (const auto& [known, privilege] : kNames)
        if (EqualNoCase(known, name)) return privilege;
    return std::nullopt;
}

// Type 0 is an allow entry, and any other type is read as a deny entry. The list must be well
// formed, because its count and sizes are used as they are.
std::vector<AccessEntry> ReadAcl(const ACL* acl) {
    std::vector<AccessEntry> entries;
    const auto* at = reinterpret_cast<const BYTE*>(acl + 1);
    for (int i = 0; i < acl->AceCount; ++i) {
        WORD size;
        AccessEntry entry{.allow = at[0] == 0, .flags = at[1]};
        std::memcpy(&size, at + 2, 2);
        std::memcpy(&entry.mask, at + 4, 4);
        entry.sid = SidText(at + 8);
        entries.push_back(std::move(entry));
        // Follows the stored size, as an entry may be longer than its SID.
        at += size;
    }
    return entries;
}

// The reverse of ReadAcl. Space for the header is reserved first and filled last, when the total
// size is known. One entry for S-1-5-18 takes 8 + 12 bytes, and the list 28 with its header.
std::vector<BYTE> AclBytes(const std::vector<AccessEntry>& entries) {
    std::vector<BYTE> bytes(sizeof(ACL));
    for (const AccessEntry& entry : entries) {
        const std::vector<BYTE> sid = SidBytes(entry.sid);
        const auto size = static_cast<WORD>(8 + sid.size());
        BYTE head[8] = {static_cast<BYTE>(entry.allow ? 0 : 1), entry.flags};
        std::memcpy(head + 2, &size, 2);
        std::memcpy(head + 4, &entry.mask, 4);
        bytes.insert(bytes.end(), head, head + sizeof(head));
        bytes.insert(bytes.end(), sid.begin(), sid.end());
    }
    const ACL list{ACL_REVISION, 0, static_cast<WORD>(bytes.size()), static_cast<WORD>(entries.size()), 0};
    std::memcpy(bytes.data(), &list, sizeof(list));
    return bytes;
}

Descriptor ReadDescriptor(const SECURITY_DESCRIPTOR& descriptor) {
    Descriptor result;
    if (descriptor.Owner) result.owner = SidText(descriptor.Owner);
    result.isProtected = descriptor.Control & SE_DACL_PROTECTED;
    // A DACL that is absent and one that is present but null both stay unset, which AccessCheck
    // treats as full access. A present list without entries becomes an empty vector instead.
    if ((descriptor.Control & SE_DACL_PRESENT) && descriptor.Dacl) result.dacl = ReadAcl(descriptor.Dacl);
    // If there are several entries, the last SID remains.
    if ((descriptor.Control & SE_SACL_PRESENT) && descriptor.Sacl)
        for (const AccessEntry& entry : ReadAcl(descriptor.Sacl)) result.label = entry.sid;
    return result;
}

std::optional<Descriptor> ReadDescriptor(const SECURITY_ATTRIBUTES* attributes) {
    if (!attributes || !attributes->lpSecurityDescriptor) return std::nullopt;
    return ReadDescriptor(*static_cast<const SECURITY_DESCRIPTOR*>(attributes->lpSecurityDescriptor));
}

// The entries alone can't tell a missing list from an empty one, so that goes into a separate
// flag, which FromInfo reads back.
SecurityInfo Describe(const Descriptor& descriptor) {
    return {descriptor.owner, descriptor.dacl.has_value(), descriptor.isProtected,
            descriptor.dacl.value_or(std::vector<AccessEntry>{}), descriptor.label};
}

Descriptor FromInfo(const SecurityInfo& info) {
    Descriptor result{info.owner, info.isProtected, std::nullopt, info.label};
    if (info.hasDacl) result.dacl = info.entries;
    return result;
}

namespace {

Descriptor Inherited(const Descriptor& parent, bool container) {
    constexpr BYTE kObjects = 0x01, kContainers = 0x02, kNoPropagate = 0x04, kOnly = 0x08, kInherited = 0x10;
    Descriptor result{.owner = parent.owner};
    if (!parent.dacl) return result;
    result.dacl.emplace();
    for (AccessEntry entry : *parent.dacl) {
        if (!(entry.flags & (container ? kContainers : kObjects))) {
            // Folders inherit entries for objects only to pass them on.
            if (!container || !(entry.flags & kObjects) || (entry.flags & kNoPropagate)) continue;
            // An entry with flags 0x01 becomes 0x19 in a folder: it has no effect on the folder
            // itself, but still reaches the files below.
            entry.flags |= kOnly | kInherited;
        } else {
            // The entry takes effect on this child, even if it was inherit-only in the parent:
            // 0x0B becomes 0x13 in a folder.
            entry.flags = static_cast<BYTE>((entry.flags & ~kOnly) | kInherited);
            // Files have no children, and no-propagate ends the inheritance here, so just the
            // inherited mark is left.
            if (!container || (entry.flags & kNoPropagate)) entry.flags = kInherited;
        }
        result.dacl->push_back(std::move(entry));
    }
    return result;
}

}  // namespace

std::optional<Descriptor> WithInherited(std::optional<Descriptor> own,
                                        const std::optional<Descriptor>& parent, bool container) {
    if (!parent || (own && own->isProtected)) return own;
    Descriptor inherited = Inherited(*parent, container);
    if (!own) return inherited;
    if (own->owner.empty()) own->owner = inherited.owner;
    if (!inherited.dacl) return own;
    if (!own->dacl) own->dacl.emplace();
    // Own entries stay in front, so an own allow entry wins over an inherited deny entry for the
    // same right.
    std::ranges::move(*inherited.dacl, std::back_inserter(*own->dacl));
    return own;
}

// Replaces the top four bits by the rights that they stand for. For files, GENERIC_READ becomes
// 0x120089.
DWORD MapGeneric(DWORD access, const GenericMapping& rights) {
    DWORD mapped = access & 0x0FFFFFFF;
    if (access & GENERIC_READ) mapped |= rights.read;
    if (access & GENERIC_WRITE) mapped |= rights.write;
    if (access & GENERIC_EXECUTE) mapped |= rights.execute;
    if (access & GENERIC_ALL) mapped |= rights.all;
    return mapped;
}

bool AccessCheck(const Token& token, const Descriptor* descriptor, DWORD access,
                 const GenericMapping& rights) {
    constexpr BYTE kInheritOnly = 0x08;
    if (!descriptor || !descriptor->dacl) return true;
    const auto holds = [&](const std::string& sid, bool allow) {
        if (sid == token.user || sid == kEveryone) return true;
        for (const Group& group : token.groups) {
            if (group.sid != sid) continue;
            // A deny-only group matches deny entries but not allow entries. MakeToken uses this
            // for administrators who run without elevation.
            const DWORD counts = allow ? SE_GROUP_ENABLED : SE_GROUP_ENABLED | SE_GROUP_USE_FOR_DENY_ONLY;
            if (group.attributes & counts) return true;
        }
        return false;
    };
    // MAXIMUM_ALLOWED isn't a right that ordinary entries grant, so it would otherwise remain
    // missing.
    DWORD missing = MapGeneric(access, rights) & ~MAXIMUM_ALLOWED;
    // The owner gets these two rights before the list is read, so deny entries can't take them
    // away.
    if (!descriptor->owner.empty() && holds(descriptor->owner, true)) missing &= ~(READ_CONTROL | WRITE_DAC);
    for (const AccessEntry& entry : *descriptor->dacl) {
        if (!missing) break;
        if ((entry.flags & kInheritOnly) || !holds(entry.sid, entry.allow)) continue;
        const DWORD mask = MapGeneric(entry.mask, rights);
        // A deny entry counts only for rights that no earlier entry has granted. If write is
        // allowed first and denied later, write is granted.
        if (!entry.allow && (mask & missing)) return false;
        if (entry.allow) missing &= ~mask;
    }
    return missing == 0;
}

}  // namespace winapi
