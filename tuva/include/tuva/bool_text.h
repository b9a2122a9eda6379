// A bool in words; a trace prints it as a number.
#pragma once

namespace tuva {

constexpr const char* YesOrNo(bool value) {
    return value ? "yes" : "no";
}

constexpr const char* TrueOrFalse(bool value) {
    return value ? "true" : "false";
}

}  // namespace tuva
