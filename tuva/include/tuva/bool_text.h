// Words for bools, which traces print as numbers.
#pragma once

namespace tuva {

constexpr const char* YesOrNo(bool value) {
    return value ? "yes" : "no";
}

constexpr const char* TrueOrFalse(bool value) {
    return value ? "true" : "false";
}

}  // namespace tuva
