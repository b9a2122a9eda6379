/*
 * Simulates a smart card logon through the LSA functions, next to two small helpers for SIDs and
 * unique IDs. A caller registers to get an LSA handle, looks up the number of the Kerberos package
 * and passes both to `LsaLogonUser` with a flat record. That record is read through `Bytes`, which
 * checks every access against its size, and yields the card, whose user gets the new token. The
 * LSA functions return statuses made by `StatusOf`, while the two helpers set the last error.
 */
#include "winapi/logon.h"

#include <string.h>  // explicit_bzero

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "kernel.h"

namespace winapi {
namespace {

// `LsaLookupAuthenticationPackage` hands this number out, and `LsaLogonUser` accepts no other.
constexpr ULONG kKerberos = 2;

// Has no state. Its type alone lets the LSA functions refuse handles of other kinds.
struct LogonProcess final : Object {
    std::string Describe() const override { return "Logon process"; }
};

LUID NewUniqueId() {
    // The first ID is 1001. The counter is shared by all threads and goes on across machines.
    static std::atomic<DWORD> last = 1000;  // above the IDs of the privileges
    return {++last, 0};
}

// A part of the caller's record. Reading beyond its end throws Malformed.
class Bytes {
public:
    struct Malformed {};

    // Doesn't copy the data, so the caller's memory must outlive this object and every part cut
    // from it.
    Bytes(const void* data, std::size_t size) : data_(static_cast<const BYTE*>(data)), size_(size) {}

    Bytes Part(std::uint64_t offset, std::uint64_t size) const {
        // Subtracts instead of adding `offset` and `size`, whose sum could wrap around. With 100
        // bytes, offset 90 and size 20 fail because 20 is more than the 10 left; offset 100 with
        // size 0 is a valid empty part.
        if (offset > size_ || size > size_ - offset) throw Malformed();
        return {data_ + offset, size};
    }
    template <class T>
    T At(std::uint64_t offset) const {
        T value;
        // Copies because a value in the record may lie at an address that isn't aligned for its
        // type.
        std::memcpy(&value, Part(offset, sizeof(T)).data_, sizeof(T));
        return value;
    }
    std::u16string TextAt(std::uint64_t offset) const {
        std::u16string text;
        // A text without a terminator runs into the end of the part, where `At` throws.
        while (const auto unit = At<char16_t>(offset)) {
            text += unit;
            offset += 2;
        }
        return text;
    }
    std::vector<char16_t> Units() const {
        // An odd last byte is dropped: 7 bytes give 3 units.
        std::vector<char16_t> units(size_ / 2);
        std::copy_n(data_, 2 * units.size(), reinterpret_cast<BYTE*>(units.data()));
        return units;
    }

private:
    const BYTE* data_;
    std::size_t size_;
};

// Throws Malformed if the record is inconsistent, and returns nothing if it names another
// provider. What look like pointers in the record are offsets from its start.
std::optional<SmartCard> UnlockCard(const Bytes& record) {
    constexpr DWORD kCertificateLogon = 13, kProviderInformation = 1;
    // Offset and size of the provider's data. Cutting it out first keeps all later reads of the
    // names inside it.
    const Bytes provider = record.Part(record.At<DWORD>(36), record.At<DWORD>(32));
    if (record.At<DWORD>(0) != kCertificateLogon || provider.At<DWORD>(0) != record.At<DWORD>(32) ||
        provider.At<DWORD>(4) != kProviderInformation)
        throw Bytes::Malformed();
    // The field holds an index in UTF-16 units into the text area at byte 40, so 5 means byte 50.
    // The 64-bit factor keeps a huge index from wrapping, so that `Part` rejects it.
    const auto name = [&](int field) { return provider.TextAt(40 + 2ull * provider.At<DWORD>(field)); };
    const std::u16string reader = name(28), container = name(32);
    if (name(36) != u"Microsoft Base Smart Card Crypto Provider") return std::nullopt;

    struct Pin {
        std::vector<char16_t> units;
        // Wipes this copy of the PIN on every way out, exceptions included. A plain `memset`
        // before the release could be optimized away.
        ~Pin() {
            if (!units.empty()) explicit_bzero(units.data(), 2 * units.size());
        }
    } pin{record.Part(record.At<DWORD>(24), record.At<WORD>(20)).Units()};
    return Parts().accounts.UnlockCard(reader, container, {pin.units.data(), pin.units.size()});
}

}  // namespace

// The text is passed to `Enter`, so a fault can be aimed at one SID. The result is a single block
// that the caller frees with `LocalFree`; for an invalid text, `*sid` stays unchanged.
BOOL ConvertStringSidToSidW(const WCHAR* text, PSID* sid) {
    if (const DWORD error = Enter(__func__, View(text))) return Fail(error);
    const std::vector<BYTE> bytes = SidBytes(ToUtf8(View(text)));
    if (bytes.empty()) return Fail(ERROR_INVALID_SID);
    *sid = std::memcpy(std::malloc(bytes.size()), bytes.data(), bytes.size());
    return TRUE;
}

BOOL AllocateLocallyUniqueId(LUID* id) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    *id = NewUniqueId();
    return TRUE;
}

NTSTATUS LsaRegisterLogonProcess(const LSA_STRING*, HANDLE* lsa, ULONG* mode) {
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    *lsa = Parts().handles.Add(std::make_shared<LogonProcess>(), 0, __func__);
    *mode = 0;
    return 0;
}

NTSTATUS LsaDeregisterLogonProcess(HANDLE lsa) {
    // Not `Enter`, so that a destructor can deregister while the thread is ending.
    if (const DWORD error = EnterClosing(__func__)) return StatusOf(error);
    return CloseAs<LogonProcess>(lsa) ? 0 : StatusOf(ERROR_INVALID_HANDLE);
}

NTSTATUS LsaLookupAuthenticationPackage(HANDLE lsa, const LSA_STRING* name, ULONG* package) {
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    if (!Parts().handles.Find<LogonProcess>(lsa)) return StatusOf(ERROR_INVALID_HANDLE);
    // The name is counted and needn't have a terminator. The comparison is case-sensitive.
    if (std::string_view(name->Buffer, name->Length) != "Kerberos") return StatusOf(ERROR_NO_SUCH_PACKAGE);
    *package = kKerberos;
    return 0;
}

NTSTATUS LsaLogonUser(HANDLE lsa, const LSA_STRING*, SECURITY_LOGON_TYPE type, ULONG package,
                      const void* record, ULONG recordSize, const TOKEN_GROUPS* extraGroups,
                      const TOKEN_SOURCE*, void** profile, ULONG* profileSize, LUID* logonId, HANDLE* token,
                      QUOTA_LIMITS* quotas, NTSTATUS* subStatus) {
    *profile = nullptr;
    *profileSize = 0;
    *subStatus = 0;
    // The outputs above are cleared before this first exit, so after any failure the profile is
    // null and can still go to `LsaFreeReturnBuffer`. The token and the logon ID are written only
    // on success.
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    if (!Parts().handles.Find<LogonProcess>(lsa)) return StatusOf(ERROR_INVALID_HANDLE);
    if (package != kKerberos) return StatusOf(ERROR_NO_SUCH_PACKAGE);
    if (extraGroups) return StatusOf(ERROR_NOT_SUPPORTED);  // no caller needs them

    std::optional<SmartCard> card;
    try {
        card = UnlockCard({record, recordSize});
    } catch (const Bytes::Malformed&) {
        return StatusOf(ERROR_INVALID_PARAMETER);
    }
    // The new token joins the session of the calling process, even if the thread impersonates
    // another user.
    const DWORD session = CurrentThread().process->token->session;
    auto user = card ? Parts().accounts.MakeToken(card->user, session) : nullptr;
    // A card that wasn't unlocked and a user without a token give the same status.
    if (!user) return StatusOf(ERROR_LOGON_FAILURE);
    // Checked before any output is allocated, so a refusal leaves no handle or profile behind.
    if (!std::ranges::count(card->logonTypes, static_cast<DWORD>(type)))
        return StatusOf(ERROR_LOGON_TYPE_NOT_GRANTED);

    // The profile contains only its type.
    constexpr DWORD kSmartCardProfile = 4;
    *profileSize = sizeof(kSmartCardProfile);
    *profile = std::memcpy(std::malloc(*profileSize), &kSmartCardProfile, *profileSize);
    *logonId = NewUniqueId();
    *quotas = {};
    *token = AddToken(std::move(user), TOKEN_ALL_ACCESS, __func__);
    return 0;
}

// Matches the `malloc` of the profile, and accepts null.
NTSTATUS LsaFreeReturnBuffer(void* buffer) {
    std::free(buffer);
    return 0;
}

}  // namespace winapi
