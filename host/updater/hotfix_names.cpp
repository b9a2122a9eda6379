#include "hotfix_names.h"

#include <algorithm>

#include "tuva/text.h"

namespace host::updater {

using tuva::string16_t;

bool HotfixNames::Has(const string16_t& name) const {
    return std::ranges::any_of(std::array{inForce_.Get(), pending_.Get()}, [&](const string16_t& names) {
        return std::ranges::count(tuva::text::Split(names, u"."), name) != 0;
    });
}

void HotfixNames::Remove(const string16_t& name) {
    for (List* const list : {&inForce_, &pending_}) {
        const std::scoped_lock lock(*list);
        const string16_t names = *list;
        string16_t rest;
        for (const std::u16string_view other : tuva::text::Split(names, u"."))
            if (other != name) rest.append(rest.empty() ? u"" : u".").append(other);
        if (rest != names) *list = rest;
    }
}

}  // namespace host::updater
