// Secrets that cross an interface or stand in a record.
#pragma once

#include "tuva/secure.h"
#include "tuva/structure.h"

namespace tuva {

// A text whose memory is overwritten before it is given back. It can't be traced by accident.
class sensitive_string16_t {
public:
    sensitive_string16_t() = default;
    explicit sensitive_string16_t(std::u16string_view text) : units_(text.size() + 1) {
        text.copy(units_.data(), text.size());
    }

    std::u16string_view view() const { return {c_str(), units_.empty() ? 0 : units_.size() - 1}; }
    const char16_t* c_str() const { return units_.empty() ? u"" : units_.data(); }
    bool empty() const { return view().empty(); }

private:
    SecureVector<char16_t> units_;  // with the terminator
};

template <>
struct detail::IsVector<SecureBytes> : std::true_type {};

}  // namespace tuva
