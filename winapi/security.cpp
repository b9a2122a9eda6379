/*
 * Answers the Windows calls for SIDs, accounts, local policy, access lists, tokens and user
 * profiles from in-process objects. Most calls first ask Enter, or EnterClosing when they release
 * or switch something, and return its nonzero result as the error. Handles lead through a common
 * table to objects, and a Token may be shared by several handles, a process and an impersonating
 * thread, so a change made in place shows to all of them; calls that need an independent token
 * copy it first. Results of varying size report the size needed even when the caller's buffer is
 * too small.
 */
#include "winapi/security.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "kernel.h"

namespace winapi {
namespace {

// Each handle gets its own wrapper and access rights, while the Token inside stays shared. Closing
// one handle therefore doesn't end a token that a process or thread still uses.
struct TokenObject final : Object {
    explicit TokenObject(std::shared_ptr<Token> held) : token(std::move(held)) {}
    std::string Describe() const override { return "Token of " + token->user; }
    const std::shared_ptr<Token> token;
};

// Ties the user's hive to the object's lifetime: it is loaded on construction and unloaded when
// the last reference goes, usually by closing the handle.
struct Profile final : Object {
    explicit Profile(std::string of) : user(std::move(of)) { LoadHive(user); }
    ~Profile() override { UnloadHive(user); }
    std::string Describe() const override { return "Profile of " + user; }
    const std::string user;
};

// Returns a copy that the caller frees with LocalFree.
template <class Char>
Char* LocalText(const std::basic_string<Char>& text) {
    // calloc zeroes the extra element, which becomes the terminator. Three UTF-16 characters take
    // (3 + 1) * 2 = 8 bytes.
    auto* copy = static_cast<Char*>(std::calloc(text.size() + 1, sizeof(Char)));
    std::copy(text.begin(), text.end(), copy);
    return copy;
}

}  // namespace

HANDLE AddToken(std::shared_ptr<Token> token, DWORD access, const char* opener) {
    // MAXIMUM_ALLOWED is a request and not a right of its own. It is turned into concrete rights
    // here, because UseToken later compares single bits.
    if (access & MAXIMUM_ALLOWED) access = TOKEN_ALL_ACCESS;
    return Parts().handles.Add(std::make_shared<TokenObject>(std::move(token)), access, opener);
}

// Every requested bit must be present: a handle opened with TOKEN_QUERY alone fails a request for
// TOKEN_QUERY | TOKEN_DUPLICATE. The returned pointer shares ownership, so the token outlives a
// handle that is closed meanwhile.
std::shared_ptr<Token> UseToken(HANDLE handle, DWORD access) {
    const auto opened = Parts().handles.Find<TokenObject>(handle);
    if (!opened) return Fail<std::shared_ptr<Token>>(ERROR_INVALID_HANDLE);
    if ((opened.access & access) != access) return Fail<std::shared_ptr<Token>>(ERROR_ACCESS_DENIED);
    return opened->token;
}

// --- SIDs ---------------------------------------------------------------------------------------------

namespace {

// The two account types need a domain SID, to whose text the account's number is appended, so a
// domain of S-1-5-21-1-2-3 gives S-1-5-21-1-2-3-500 for the administrator. An empty result stands
// for an unsupported type or a missing domain, and CreateWellKnownSid reports both as an invalid
// parameter.
std::string WellKnownSid(WELL_KNOWN_SID_TYPE type, const void* domainSid) {
    switch (type) {
        case WinWorldSid:
            return kEveryone;
        case WinLocalSystemSid:
            return kLocalSystem;
        case WinAccountAdministratorSid:
            return domainSid ? SidText(domainSid) + "-500" : "";
        case WinAccountGuestSid:
            return domainSid ? SidText(domainSid) + "-501" : "";
    }
    return {};
}

// `size` is the available size on input, and the needed size on output.
bool CopySid(const std::string& text, PSID sid, DWORD* size) {
    const std::vector<BYTE> bytes = SidBytes(text);
    // The needed size is stored before the room is checked, so a failed call still tells the
    // caller what to allocate. With room for 10 bytes and a 28-byte SID, *size becomes 28 and
    // `sid` isn't touched, which is why a size query may pass null for it.
    const DWORD room = std::exchange(*size, static_cast<DWORD>(bytes.size()));
    if (room < bytes.size()) return false;
    std::memcpy(sid, bytes.data(), bytes.size());
    return true;
}

}  // namespace

BOOL CreateWellKnownSid(WELL_KNOWN_SID_TYPE type, const void* domainSid, PSID sid, DWORD* size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const std::string text = WellKnownSid(type, domainSid);
    if (text.empty()) return Fail(ERROR_INVALID_PARAMETER);
    return CopySid(text, sid, size) ? TRUE : Fail(ERROR_INSUFFICIENT_BUFFER);
}

BOOL EqualSid(const void* a, const void* b) {
    // The lengths are compared first so that memcmp never reads past the shorter SID.
    return SidLength(a) == SidLength(b) && std::memcmp(a, b, SidLength(a)) == 0;
}

DWORD GetLengthSid(const void* sid) {
    return SidLength(sid);
}

BOOL ConvertSidToStringSidW(const void* sid, WCHAR** text) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    *text = LocalText(ToUtf16(SidText(sid)));
    return TRUE;
}

BOOL ConvertSidToStringSidA(const void* sid, char** text) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    *text = LocalText(SidText(sid));
    return TRUE;
}

// --- Accounts -----------------------------------------------------------------------------------------

namespace {

// On output, `size` includes the terminator only if the text doesn't fit.
bool CopyCounted(std::u16string_view text, WCHAR* buffer, DWORD* size) {
    // CopyText gets the old *size because arguments are evaluated before exchange stores the new
    // value. Sizes count characters, and the text must be shorter than the room to leave space for
    // the terminator: "WORK" fits in 5 but not in 4.
    const DWORD room = std::exchange(*size, CopyText(text, buffer, *size));
    return text.size() < room;
}

}  // namespace

BOOL LookupAccountNameW(const WCHAR*, const WCHAR* name, PSID sid, DWORD* sidSize, WCHAR* domain,
                        DWORD* domainSize, SID_NAME_USE* use) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail(error);
    const auto account = Parts().accounts.Find(View(name));
    if (!account) return Fail(ERROR_NONE_MAPPED);
    // Both copies run before either result is checked, so a single failed call reports both needed
    // sizes. `use` is written only on success.
    const bool sidFits = CopySid(account->sid, sid, sidSize);
    const bool domainFits = CopyCounted(account->domain, domain, domainSize);
    if (!sidFits || !domainFits) return Fail(ERROR_INSUFFICIENT_BUFFER);
    *use = static_cast<SID_NAME_USE>(account->kind);
    return TRUE;
}

BOOL LookupAccountSidW(const WCHAR*, const void* sid, WCHAR* name, DWORD* nameSize, WCHAR* domain,
                       DWORD* domainSize, SID_NAME_USE* use) {
    // The SID is turned into text before Enter, which takes that text as the call's detail.
    const std::string text = SidText(sid);
    if (const DWORD error = Enter(__func__, ToUtf16(text))) return Fail(error);
    const auto account = Parts().accounts.FindSid(text);
    if (!account) return Fail(ERROR_NONE_MAPPED);
    const bool nameFits = CopyCounted(account->name, name, nameSize);
    const bool domainFits = CopyCounted(account->domain, domain, domainSize);
    if (!nameFits || !domainFits) return Fail(ERROR_INSUFFICIENT_BUFFER);
    *use = static_cast<SID_NAME_USE>(account->kind);
    return TRUE;
}

namespace {

struct Policy final : Object {
    std::string Describe() const override { return "Local security policy"; }
};

}  // namespace

// The requested access is stored with the handle and checked only when the policy is queried. Like
// the other NTSTATUS calls here, it returns its error through StatusOf instead of Fail.
NTSTATUS LsaOpenPolicy(const UNICODE_STRING*, const OBJECT_ATTRIBUTES*, DWORD access, LSA_HANDLE* policy) {
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    *policy = Parts().handles.Add<LSA_HANDLE>(std::make_shared<Policy>(), access, __func__);
    return 0;
}

NTSTATUS LsaQueryInformationPolicy(LSA_HANDLE policy, POLICY_INFORMATION_CLASS what, void** buffer) {
    constexpr DWORD kViewLocalInformation = 1;
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    const auto opened = Parts().handles.Find<Policy>(policy);
    if (!opened) return StatusOf(ERROR_INVALID_HANDLE);
    if (!(opened.access & kViewLocalInformation)) return StatusOf(ERROR_ACCESS_DENIED);
    if (what != PolicyAccountDomainInformation) return StatusOf(ERROR_INVALID_PARAMETER);

    // One block holds the record, the SID and the name.
    const std::vector<BYTE> sid = SidBytes(Parts().accounts.DomainSid());
    const std::u16string name = Parts().facts->computerName;
    const std::size_t nameBytes = name.size() * sizeof(WCHAR);
    // The record's pointers lead into the same allocation, so one LsaFreeMemory call releases
    // everything. With 8-byte pointers the record takes 24 bytes; a 24-byte domain SID then starts
    // at offset 24 and the name at 48. A SID's size is a multiple of four, which keeps the name
    // aligned for WCHAR.
    auto* const block =
        static_cast<BYTE*>(std::calloc(1, sizeof(POLICY_ACCOUNT_DOMAIN_INFO) + sid.size() + nameBytes));
    BYTE* const sidAt = block + sizeof(POLICY_ACCOUNT_DOMAIN_INFO);
    std::memcpy(sidAt, sid.data(), sid.size());
    std::memcpy(sidAt + sid.size(), name.data(), nameBytes);
    // Lengths are in bytes, and no terminator is stored: a computer named "PC" gives 4. Readers
    // must go by the length.
    const auto length = static_cast<WORD>(nameBytes);
    const POLICY_ACCOUNT_DOMAIN_INFO info{
        {length, length, reinterpret_cast<const WCHAR*>(sidAt + sid.size())}, sidAt};
    std::memcpy(block, &info, sizeof(info));
    *buffer = block;
    return 0;
}

NTSTATUS LsaFreeMemory(void* buffer) {
    std::free(buffer);
    return 0;
}

NTSTATUS LsaClose(LSA_HANDLE policy) {
    if (const DWORD error = EnterClosing(__func__)) return StatusOf(error);
    return Parts().handles.Close(static_cast<std::uintptr_t>(policy)) ? 0 : StatusOf(ERROR_INVALID_HANDLE);
}

ULONG LsaNtStatusToWinError(NTSTATUS status) {
    return RtlNtStatusToDosError(status);
}

// --- Access lists and descriptors ---------------------------------------------------------------------

namespace {

// Returns the end of the entries, or null if the list is invalid.
const BYTE* EndOfEntries(const ACL& acl) {
    // Walks the entries by the size that each one stores at offset 2. A size must reach the
    // minimum and fit in what is left of the list, so the walk always moves forward and can't
    // leave AclSize.
    const auto* at = reinterpret_cast<const BYTE*>(&acl + 1);
    const auto* const end = reinterpret_cast<const BYTE*>(&acl) + acl.AclSize;
    for (int i = 0; i < acl.AceCount; ++i) {
        constexpr int kSmallestEntry = 16;
        WORD size;
        if (end - at < kSmallestEntry) return nullptr;
        std::memcpy(&size, at + 2, sizeof(size));
        if (size < kSmallestEntry || size > end - at) return nullptr;
        at += size;
    }
    // With no entries the loop checks nothing, so this test catches an AclSize smaller than the
    // header itself.
    return at <= end ? at : nullptr;
}

// Appends one entry after the existing ones, so entries keep the order of the calls. The layout is
// type at 0, flags at 1, size at 2, mask at 4 and SID at 8. For example, a 12-byte SID makes a
// 20-byte entry; in an empty list of 28 bytes it starts after the 8-byte header and fills the list
// exactly, and the next one fails with ERROR_ALLOTTED_SPACE_EXCEEDED. A failed call leaves the
// list as it was.
BOOL AddEntry(ACL& acl, BYTE type, DWORD flags, DWORD mask, const void* sid) {
    const BYTE* const end = EndOfEntries(acl);
    if (!end) return Fail(ERROR_INVALID_ACL);
    const DWORD sidSize = SidLength(sid);
    const auto size = static_cast<WORD>(8 + sidSize);
    const std::size_t offset = static_cast<std::size_t>(end - reinterpret_cast<const BYTE*>(&acl));
    if (offset + size > acl.AclSize) return Fail(ERROR_ALLOTTED_SPACE_EXCEEDED);
    BYTE* const at = reinterpret_cast<BYTE*>(&acl) + offset;
    at[0] = type;
    at[1] = static_cast<BYTE>(flags);
    std::memcpy(at + 2, &size, sizeof(size));
    std::memcpy(at + 4, &mask, sizeof(mask));
    std::memcpy(at + 8, sid, sidSize);
    // EndOfEntries trusts this count to find the end, so it goes up only once the entry is
    // completely written.
    ++acl.AceCount;
    return TRUE;
}

constexpr BYTE kAllowed = 0x00, kDenied = 0x01, kMandatoryLabel = 0x11;

}  // namespace

BOOL InitializeAcl(ACL* acl, DWORD size, DWORD revision) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (size < sizeof(ACL)) return Fail(ERROR_INSUFFICIENT_BUFFER);
    // AclSize is a WORD, hence the upper limit. The stored size is rounded down to a multiple of
    // four, so 30 bytes become 28 usable ones. Only the header is written, with an entry count of
    // zero.
    if (size > 0xFFFF || revision != ACL_REVISION) return Fail(ERROR_INVALID_PARAMETER);
    *acl = {.AclRevision = static_cast<BYTE>(revision), .AclSize = static_cast<WORD>(size & ~3u)};
    return TRUE;
}

BOOL AddAccessAllowedAce(ACL* acl, DWORD, DWORD mask, const void* sid) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return AddEntry(*acl, kAllowed, 0, mask, sid);
}

BOOL AddAccessAllowedAceEx(ACL* acl, DWORD, DWORD flags, DWORD mask, const void* sid) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return AddEntry(*acl, kAllowed, flags, mask, sid);
}

BOOL AddAccessDeniedAce(ACL* acl, DWORD, DWORD mask, const void* sid) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return AddEntry(*acl, kDenied, 0, mask, sid);
}

// A label entry has the same layout as the others: the policy bits take the place of the mask, and
// the label's SID that of the account.
BOOL AddMandatoryAce(ACL* acl, DWORD, DWORD flags, DWORD policy, const void* label) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return AddEntry(*acl, kMandatoryLabel, flags, policy, label);
}

BOOL InitializeSecurityDescriptor(SECURITY_DESCRIPTOR* descriptor, DWORD revision) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    // Setting the revision also clears the control bits and both list pointers. SetList refuses a
    // descriptor with another revision, so this call has to come before the ones that attach
    // lists.
    if (revision != SECURITY_DESCRIPTOR_REVISION) return Fail(ERROR_UNKNOWN_REVISION);
    *descriptor = {.Revision = SECURITY_DESCRIPTOR_REVISION};
    return TRUE;
}

namespace {

// The pointer to member selects Dacl or Sacl, so both setters share these rules. Only the address
// of the list is stored, so the ACL must outlive the descriptor. A null list with `present` set
// keeps the present bit, which Windows distinguishes from having no list at all.
BOOL SetList(SECURITY_DESCRIPTOR& descriptor, WORD presentBit, BOOL present, ACL* SECURITY_DESCRIPTOR::* list,
             ACL* acl) {
    if (descriptor.Revision != SECURITY_DESCRIPTOR_REVISION) return Fail(ERROR_UNKNOWN_REVISION);
    descriptor.Control =
        static_cast<WORD>(present ? descriptor.Control | presentBit : descriptor.Control & ~presentBit);
    descriptor.*list = present ? acl : nullptr;
    return TRUE;
}

}  // namespace

BOOL SetSecurityDescriptorDacl(SECURITY_DESCRIPTOR* descriptor, BOOL present, ACL* acl, BOOL) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return SetList(*descriptor, SE_DACL_PRESENT, present, &SECURITY_DESCRIPTOR::Dacl, acl);
}

BOOL SetSecurityDescriptorSacl(SECURITY_DESCRIPTOR* descriptor, BOOL present, ACL* acl, BOOL) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return SetList(*descriptor, SE_SACL_PRESENT, present, &SECURITY_DESCRIPTOR::Sacl, acl);
}

BOOL SetSecurityDescriptorControl(SECURITY_DESCRIPTOR* descriptor, WORD changed, WORD set) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    // Only the protected bit can be changed, and `set` may not contain bits outside `changed`. The
    // bit is cleared and then merged back from `set`, so passing 0 there turns it off while the
    // present bits survive.
    if (changed != SE_DACL_PROTECTED || (set & ~changed)) return Fail(ERROR_INVALID_PARAMETER);
    descriptor->Control = static_cast<WORD>((descriptor->Control & ~changed) | set);
    return TRUE;
}

// --- Tokens -------------------------------------------------------------------------------------------

BOOL OpenProcessToken(HANDLE handle, DWORD access, HANDLE* token) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    // The new handle refers to the process's own token and not to a copy, so adjusting privileges
    // through it affects the process itself.
    const auto process = UseProcess(handle, PROCESS_QUERY_LIMITED_INFORMATION);
    if (!process) return FALSE;
    *token = AddToken(process->token, access, __func__);
    return TRUE;
}

BOOL OpenThreadToken(HANDLE handle, DWORD access, BOOL, HANDLE* token) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const ThreadState& current = CurrentThread();
    const auto thread = Parts().handles.Find<Thread>(handle);
    if (thread.object != current.thread) return Fail(ERROR_INVALID_HANDLE);  // callers only open their own
    // A thread that isn't impersonating has no token of its own. Callers can tell this case by
    // ERROR_NO_TOKEN and open the process token instead.
    if (!current.impersonation) return Fail(ERROR_NO_TOKEN);
    *token = AddToken(current.impersonation, access, __func__);
    return TRUE;
}

BOOL DuplicateTokenEx(HANDLE handle, DWORD access, const SECURITY_ATTRIBUTES*, SECURITY_IMPERSONATION_LEVEL,
                      TOKEN_TYPE type, HANDLE* duplicate) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto token = UseToken(handle, TOKEN_DUPLICATE);
    if (!token) return FALSE;
    // The copy separates the two tokens: later changes to privileges or session in one don't reach
    // the other. The access of the new handle comes from the caller's request, not from the source
    // handle.
    auto copy = std::make_shared<Token>(*token);
    copy->primary = type == TokenPrimary;
    *duplicate = AddToken(std::move(copy), access, __func__);
    return TRUE;
}

BOOL ImpersonateLoggedOnUser(HANDLE handle) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);  // destructors call this
    // The right to query comes first, since the token's kind decides which further right is
    // needed: TOKEN_DUPLICATE for a primary token, which gets copied, or TOKEN_IMPERSONATE for one
    // used directly. If either check fails, the thread keeps the impersonation it had.
    auto token = UseToken(handle, TOKEN_QUERY);
    if (!token || !UseToken(handle, token->primary ? TOKEN_DUPLICATE : TOKEN_IMPERSONATE)) return FALSE;
    if (token->primary) {
        // Clearing `primary` on the shared token would change it for its process too, so the
        // thread gets a copy.
        token = std::make_shared<Token>(*token);
        token->primary = false;
    }
    CurrentThread().impersonation = std::move(token);
    return TRUE;
}

BOOL LogonUserW(const WCHAR* user, const WCHAR* domain, const WCHAR* password, DWORD type, DWORD provider,
                HANDLE* token) {
    if (const DWORD error = Enter(__func__, View(user))) return Fail(error);
    if (type != LOGON32_LOGON_INTERACTIVE || provider != LOGON32_PROVIDER_DEFAULT)
        return Fail(ERROR_INVALID_PARAMETER);
    std::u16string_view name = View(user), place = View(domain);
    // A name of the form user@place is split only if no domain was passed, and at the last sign:
    // "a@b@pc" gives the name "a@b" and the place "pc". The place is taken first because the next
    // step shortens the name.
    if (const std::size_t sign = name.rfind(u'@'); !domain && sign != name.npos) {
        place = name.substr(sign + 1);
        name = name.substr(0, sign);
    }
    // Only this computer's accounts can log on, under "." or the computer name in any case. A
    // foreign place and a wrong password give the same error. The new token joins the session of
    // the calling process.
    const bool local = place == u"." || EqualNoCase(place, Parts().facts->computerName);
    if (!local || !Parts().accounts.HasPassword(name, View(password))) return Fail(ERROR_LOGON_FAILURE);
    *token = AddToken(Parts().accounts.MakeToken(name, CurrentThread().process->token->session),
                      TOKEN_ALL_ACCESS, __func__);
    return TRUE;
}

BOOL RevertToSelf() {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    // Drops only the thread's reference; handles to the same token stay valid.
    CurrentThread().impersonation = nullptr;
    return TRUE;
}

namespace {

// Writes the SIDs and their attributes after `headSize` bytes. Returns them, or null if the buffer is too
// small.
SID_AND_ATTRIBUTES* WriteSids(const std::vector<Group>& groups, std::size_t headSize, void* buffer,
                              DWORD size, DWORD* needed) {
    // The buffer holds the head, then the array, then the SIDs packed one after another. One
    // 12-byte SID without a head takes 16 + 12 = 28 bytes where pointers have 8 bytes.
    std::size_t total = headSize + groups.size() * sizeof(SID_AND_ATTRIBUTES);
    for (const Group& group : groups) total += SidBytes(group.sid).size();
    *needed = static_cast<DWORD>(total);
    if (size < total) return Fail<SID_AND_ATTRIBUTES*>(ERROR_INSUFFICIENT_BUFFER);

    auto* const entries = reinterpret_cast<SID_AND_ATTRIBUTES*>(static_cast<BYTE*>(buffer) + headSize);
    auto* at = reinterpret_cast<BYTE*>(entries + groups.size());
    for (std::size_t i = 0; i < groups.size(); ++i) {
        const std::vector<BYTE> sid = SidBytes(groups[i].sid);
        std::memcpy(at, sid.data(), sid.size());
        // The entry points into the caller's buffer, so its contents can't simply be copied
        // elsewhere as bytes.
        entries[i] = {at, groups[i].attributes};
        at += sid.size();
    }
    return entries;
}

// Writes fixed-size answers. The needed size is set before the check, and memcpy puts no demand on
// the buffer's alignment.
template <class T>
BOOL WriteValue(const T& value, void* buffer, DWORD size, DWORD* needed) {
    *needed = sizeof(value);
    if (size < sizeof(value)) return Fail(ERROR_INSUFFICIENT_BUFFER);
    std::memcpy(buffer, &value, sizeof(value));
    return TRUE;
}

BOOL WriteLinkedToken(const Token& token, void* buffer, DWORD size, DWORD* needed) {
    // Only tokens with a limited or full elevation come in pairs; a default one has no
    // counterpart.
    if (token.elevation == Elevation::Default) return Fail(ERROR_NO_SUCH_LOGON_SESSION);
    const auto user = Parts().accounts.FindSid(token.user);
    if (!user) return Fail(ERROR_NO_SUCH_LOGON_SESSION);
    // Checked before the counterpart is made, because AddToken creates a handle that the caller
    // would never learn about if the write failed. The empty value only serves to report the size
    // and the error.
    if (size < sizeof(TOKEN_LINKED_TOKEN)) return WriteValue(TOKEN_LINKED_TOKEN{}, buffer, size, needed);
    // The last argument is true just when this token is the limited one, so the result is the
    // other half of the pair. Each successful query adds a new handle, which the caller has to
    // close.
    auto other = Parts().accounts.MakeToken(user->name, token.session, token.elevation == Elevation::Limited);
    return WriteValue(TOKEN_LINKED_TOKEN{AddToken(std::move(other), TOKEN_ALL_ACCESS, "GetTokenInformation")},
                      buffer, size, needed);
}

}  // namespace

BOOL GetTokenInformation(HANDLE handle, TOKEN_INFORMATION_CLASS what, void* buffer, DWORD size,
                         DWORD* needed) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto token = UseToken(handle, TOKEN_QUERY);
    if (!token) return FALSE;
    DWORD ignored;
    // Gives the helpers a place to write the size, so they needn't check for null.
    if (!needed) needed = &ignored;
    switch (what) {
        case TokenUser:
            return WriteSids({{token->user, 0}}, 0, buffer, size, needed) != nullptr;
        case TokenGroups: {
            // The SIDs go in first, starting at the Groups array; the count before it is filled in
            // only when everything fits.
            if (!WriteSids(token->groups, offsetof(TOKEN_GROUPS, Groups), buffer, size, needed)) return FALSE;
            static_cast<TOKEN_GROUPS*>(buffer)->GroupCount = static_cast<DWORD>(token->groups.size());
            return TRUE;
        }
        case TokenGroupsAndPrivileges: {
            constexpr std::size_t kHead = sizeof(TOKEN_GROUPS_AND_PRIVILEGES);
            // On success *needed holds the total, so subtracting the head leaves the bytes of the
            // array and SIDs. Two 12-byte SIDs give 2 * 16 + 24 = 56 with 8-byte pointers.
            SID_AND_ATTRIBUTES* const sids = WriteSids(token->groups, kHead, buffer, size, needed);
            if (!sids) return FALSE;
            *static_cast<TOKEN_GROUPS_AND_PRIVILEGES*>(buffer) = {
                .SidCount = static_cast<DWORD>(token->groups.size()),
                .SidLength = static_cast<DWORD>(*needed - kHead),
                .Sids = sids};
            return TRUE;
        }
        case TokenSessionId:
            return WriteValue(token->session, buffer, size, needed);
        case TokenElevationType:
            // The cast relies on Elevation having the same values as TOKEN_ELEVATION_TYPE, so keep
            // the two in step.
            return WriteValue(static_cast<TOKEN_ELEVATION_TYPE>(token->elevation), buffer, size, needed);
        case TokenLinkedToken:
            return WriteLinkedToken(*token, buffer, size, needed);
    }
    return Fail(ERROR_INVALID_PARAMETER);
}

BOOL SetTokenInformation(HANDLE handle, TOKEN_INFORMATION_CLASS what, const void* value, DWORD size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (what != TokenSessionId) return Fail(ERROR_INVALID_PARAMETER);
    // The value is copied straight into the field, so its size must match exactly. The change is
    // made in the shared token and thus reaches a process that runs with it.
    if (size != sizeof(Token::session)) return Fail(ERROR_BAD_LENGTH);
    const auto token = UseToken(handle, TOKEN_ADJUST_SESSIONID);
    if (!token) return FALSE;
    if (!token->primary) return Fail(kBadTokenType);
    std::memcpy(&token->session, value, size);
    return TRUE;
}

BOOL CreateRestrictedToken(HANDLE handle, DWORD flags, DWORD disableCount, const SID_AND_ATTRIBUTES*,
                           DWORD deleteCount, const LUID_AND_ATTRIBUTES*, DWORD restrictCount,
                           const SID_AND_ATTRIBUTES*, HANDLE* restricted) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if ((flags & ~DISABLE_MAX_PRIVILEGE) || disableCount || deleteCount || restrictCount)
        return Fail(ERROR_NOT_SUPPORTED);  // no caller needs it
    const auto token = UseToken(handle, TOKEN_DUPLICATE);
    if (!token) return FALSE;
    auto copy = std::make_shared<Token>(*token);
    // The privileges are reduced in the copy only, so the source token keeps its own. The new
    // handle inherits the access of the source handle, since the caller has no parameter for it.
    if (flags & DISABLE_MAX_PRIVILEGE) copy->privileges.KeepOnly(Privilege::ChangeNotify);
    *restricted = AddToken(std::move(copy), Parts().handles.Find<TokenObject>(handle).access, __func__);
    return TRUE;
}

BOOL LookupPrivilegeValueW(const WCHAR*, const WCHAR* name, LUID* id) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail(error);
    // The enum value becomes the low part of the LUID, and AdjustTokenPrivileges casts it back, so
    // both must use the same numbering.
    const auto privilege = FindPrivilege(View(name));
    if (!privilege) return Fail(ERROR_NO_SUCH_PRIVILEGE);
    *id = {static_cast<DWORD>(*privilege), 0};
    return TRUE;
}

BOOL AdjustTokenPrivileges(HANDLE handle, BOOL disableAll, const TOKEN_PRIVILEGES* wanted, DWORD,
                           TOKEN_PRIVILEGES* previous, DWORD*) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (disableAll || previous) return Fail(ERROR_NOT_SUPPORTED);  // no caller needs it
    const auto token = UseToken(handle, TOKEN_ADJUST_PRIVILEGES);
    if (!token) return FALSE;
    bool all = true;
    for (DWORD i = 0; i < wanted->PrivilegeCount; ++i) {
        const LUID_AND_ATTRIBUTES& entry = wanted->Privileges[i];
        const bool enable = entry.Attributes & SE_PRIVILEGE_ENABLED;
        // `&=` doesn't short-circuit, so the remaining entries are still applied after one that
        // the token lacks. An empty result from Enable marks such a missing privilege.
        all &= token->privileges.Enable(static_cast<Privilege>(entry.Luid.LowPart), enable).has_value();
    }
    // The call returns TRUE even if some privileges were missing, so callers have to read the last
    // error. That is why success sets it explicitly instead of leaving an older value. With one
    // privilege held and one not, the first is changed and the error is ERROR_NOT_ALL_ASSIGNED.
    SetLastError(all ? ERROR_SUCCESS : ERROR_NOT_ALL_ASSIGNED);
    return TRUE;
}

NTSTATUS RtlAdjustPrivilege(ULONG privilege, BYTE enable, BYTE ofThread, BYTE* wasEnabled) {
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    const ThreadState& thread = CurrentThread();
    if (ofThread && !thread.impersonation) return StatusOf(ERROR_NO_TOKEN);
    // Changes the chosen token in place, without a handle or its access check. `wasEnabled` gets
    // the earlier state, which lets the caller restore it, and is written only on success.
    Token& token = ofThread ? *thread.impersonation : *thread.process->token;
    const auto before = token.privileges.Enable(static_cast<Privilege>(privilege), enable);
    if (!before) return StatusOf(ERROR_PRIVILEGE_NOT_HELD);
    *wasEnabled = *before;
    return 0;
}

// --- Profiles -----------------------------------------------------------------------------------------

BOOL LoadUserProfileW(HANDLE handle, PROFILEINFOW* profile) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (profile->dwSize != sizeof(PROFILEINFOW)) return Fail(ERROR_INVALID_PARAMETER);
    // All three rights are needed on the same handle; a missing one fails the call before any hive
    // is loaded.
    const auto token = UseToken(handle, TOKEN_QUERY | TOKEN_DUPLICATE | TOKEN_IMPERSONATE);
    if (!token) return FALSE;
    profile->hProfile = Parts().handles.Add(std::make_shared<Profile>(token->user), 0, __func__);
    return TRUE;
}

// The token handle is ignored, because the Profile object already knows its user. Closing it as a
// Profile keeps handles of other kinds from being closed here.
BOOL UnloadUserProfile(HANDLE, HANDLE profile) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    return CloseAs<Profile>(profile);
}

}  // namespace winapi
