// Secrets on their way between components, as blocks that only this machine can read.
#pragma once

#include "tuva/exception.h"
#include "tuva/sensitive.h"

namespace tuva {

// No bytes are the empty text. A damaged block gives 0x8000005C.
struct IDataProtector : IObject {
    static constexpr InterfaceId kIid{0x009EAFAB};
    using Block = std::span<const std::uint8_t>;

    virtual result_t Protect(std::u16string_view text, SecureBytes& block) = 0;
    virtual result_t Unprotect(Block block, sensitive_string16_t& text) = 0;
    virtual result_t Equal(Block a, Block b, bool& equal) = 0;  // their texts: one text has many blocks
};

// The same for those who throw.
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
