// Lists and letter case, as the updater's filters and traces write them.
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

}  // namespace bl::updater
