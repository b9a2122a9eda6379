// Encrypts secrets that components exchange, so that only this machine can read them.
#pragma once

#include "tuva/exception.h"
#include "tuva/sensitive.h"

namespace tuva {

// Empty text has an empty block. Returns 0x8000005C for damaged blocks.
struct IDataProtector : IObject {
    static constexpr InterfaceId kIid{0x009EAFAB};
    using Block = std::span<const std::uint8_t>;

    virtual result_t Protect(std::u16string_view text, SecureBytes& block) = 0;
    virtual result_t Unprotect(Block block, sensitive_string16_t& text) = 0;
    virtual result_t Equal(Block a, Block b, bool& equal) = 0;  // compares the decrypted texts
};

// These functions throw on failure.
inline SecureBytes Protect(IDataProtector& protector, std::u16string_view text) {
    SecureBytes block;
    Check(protector.Protect(text, block));
    return block;
}
inline sensitive_string16_t Unprotect(IDataProtector& protector, IDataProtector::Block block) {
    sensitive_string16_t text;
    Check(protector.Unprotect(block, text));
    return text;
}

}  // namespace tuva
