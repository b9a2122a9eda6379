// Lists and words, as the updater's filters and traces write them.
#pragma once

#include <algorithm>
#include <utility>

#include "tuva/letter_case.h"

namespace bl::updater {

template <class Texts, class Unit>
auto Join(const Texts& texts, const Unit* separator) {
    typename Texts::value_type joined;
    for (bool first = true; const auto& text : texts) {
        if (!std::exchange(first, false)) joined += separator;
        joined += text;
    }
    return joined;
}

inline tuva::string16_t ToUpper(tuva::string16_t text) {
    std::ranges::transform(text, text.begin(), tuva::text::ToUpper);
    return text;
}

constexpr const char* TrueFalse(bool value) {
    return value ? "true" : "false";
}
constexpr const char* YesNo(bool value) {
    return value ? "yes" : "no";
}

}  // namespace bl::updater
