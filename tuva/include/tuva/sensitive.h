// Strings for secrets in interfaces and records.
#pragma once

#include "tuva/secure.h"
#include "tuva/structure.h"

namespace tuva {

// A string that wipes its memory. It can't be traced by accident.
template <class Char>
class basic_sensitive_string_t {
public:
    basic_sensitive_string_t() = default;
    explicit basic_sensitive_string_t(std::basic_string_view<Char> text) : units_(text.size() + 1) {
        text.copy(units_.data(), text.size());
    }

    std::basic_string_view<Char> view() const { return {c_str(), units_.empty() ? 0 : units_.size() - 1}; }
    const Char* c_str() const { return units_.empty() ? &kTerminator : units_.data(); }
    bool empty() const { return view().empty(); }

private:
    static constexpr Char kTerminator{};
    SecureVector<Char> units_;  // includes the terminator
};
using sensitive_string8_t = basic_sensitive_string_t<char>;
using sensitive_string16_t = basic_sensitive_string_t<char16_t>;

template <>
struct detail::IsVector<SecureBytes> : std::true_type {};

}  // namespace tuva
