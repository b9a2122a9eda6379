// A narrow secret that crosses an interface.
#pragma once

#include "tuva/secure.h"

namespace tuva {

// A text whose memory is overwritten before it is given back. It can't be traced by accident.
class sensitive_string8_t {
public:
    sensitive_string8_t() = default;
    explicit sensitive_string8_t(std::string_view text) : units_(text.begin(), text.end()) {}

    std::string_view view() const { return {units_.data(), units_.size()}; }
    bool empty() const { return units_.empty(); }

private:
    SecureVector<char> units_;
};

}  // namespace tuva
