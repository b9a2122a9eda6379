/*
 * Encrypts and decrypts UTF-16 text with the data protection functions of Windows. Empty text and
 * an empty block stand for each other without a call to Windows. Windows allocates each result,
 * and an Output owns it until it has been copied into the caller's container.
 */
#include "host/framework/data_protector.h"

#include "winapi/base.h"
#include "winapi/crypto.h"

namespace host {
namespace {

using namespace winapi;
using tuva::result_t;

// The data is bound to the machine and not to a user, so another account on it can decrypt the
// data. Windows fails instead of showing a prompt.
constexpr DWORD kFlags = CRYPTPROTECT_LOCAL_MACHINE | CRYPTPROTECT_UI_FORBIDDEN;

// Windows only reads this data.
template <class T>
DATA_BLOB Input(std::span<const T> data) {
    return {static_cast<DWORD>(data.size_bytes()), reinterpret_cast<BYTE*>(const_cast<T*>(data.data()))};
}

struct Output : DATA_BLOB {
    // Starts as null and 0, so the destructor finds defined values if the call fails.
    Output() : DATA_BLOB() {}
    Output(const Output&) = delete;
    ~Output() {
        // Has to come before the release, because the buffer may hold clear text.
        tuva::Wipe(pbData, cbData);
        LocalFree(pbData);
    }
};

}  // namespace

result_t DataProtector::Protect(std::u16string_view text, tuva::SecureBytes& block) {
    if (text.empty()) return block = tuva::SecureBytes(), tuva::sOk;
    const DATA_BLOB clear = Input<char16_t>(text);
    Output sealed;
    if (!CryptProtectData(&clear, nullptr, nullptr, nullptr, nullptr, kFlags, &sealed))
        return tuva::windows::ResultCodeFromLastError();
    return tuva::Guarded(nullptr,
                         [&] { block = tuva::SecureBytes(sealed.pbData, sealed.pbData + sealed.cbData); });
}

result_t DataProtector::Unprotect(Block block, tuva::sensitive_string16_t& text) {
    if (block.empty()) return text = {}, tuva::sOk;
    const DATA_BLOB sealed = Input(block);
    Output clear;
    if (!CryptUnprotectData(&sealed, nullptr, nullptr, nullptr, nullptr, kFlags, &clear))
        return GetLastError() == ERROR_INVALID_DATA ? tuva::eInvalidSize
                                                    : tuva::windows::ResultCodeFromLastError();
    // UTF-16 needs an even number of bytes. The division below would silently cut 7 bytes to 3
    // units.
    if (clear.cbData % sizeof(char16_t) != 0) return tuva::eInvalidSize;
    const std::u16string_view units(reinterpret_cast<const char16_t*>(clear.pbData),
                                    clear.cbData / sizeof(char16_t));
    return tuva::Guarded(nullptr, [&] { text = tuva::sensitive_string16_t(units); });
}

result_t DataProtector::Equal(Block a, Block b, bool& equal) {
    return tuva::Guarded(nullptr, [&] {
        // Encrypting the same text twice gives different blocks, so only the decrypted texts can
        // be compared.
        equal = tuva::EqualSecrets(tuva::Unprotect(*this, a).view(), tuva::Unprotect(*this, b).view());
    });
}

}  // namespace host
