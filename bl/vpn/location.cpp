#include "bl/vpn/location.h"

#include "tuva/exception.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace vesp {
namespace {

char16_t Simplify(char16_t unit) {
    switch (unit) {
        case u' ':
        case u'-':
            return u'_';
        case u'\u00E1':
            return u'a';
        case u'\u00E9':
            return u'e';
        case u'\u00ED':
            return u'i';
        default:
            return unit;
    }
}

tuva::string8_t NormalizeCityName(std::string_view city) {
    tuva::string16_t name;
    tuva::Check(tuva::text::Utf8ToUtf16(city, name));
    std::erase(name, u'\'');
    std::ranges::transform(name, name.begin(), Simplify);
    return tuva::text::Utf16ToUtf8(name);
}

}  // namespace

tuva::string8_t MakeLocationId(std::string_view region, std::string_view city) {
    tuva::string8_t id = tuva::text::ToLowerAscii(region);
    if (id.empty() || city.empty()) return id;
    id += '_';
    id += NormalizeCityName(city);
    return id;
}

}  // namespace vesp
