// Languages, and the product's localized texts.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace tuva {

// A default Culture holds language 0, not this value, so a comparison with it doesn't detect a
// Culture that was never filled in.
inline constexpr std::uint32_t kUnknownLanguage = 8;

struct Culture {
    std::uint32_t language = 0;
    string8_t region;
    string8_t rebranding;
};
struct ICultureConverter : IObject {
    static constexpr InterfaceId kIid{0x465EBE3F};
    virtual result_t FromHuxFormat(std::string_view locale, Culture& culture) = 0;  // "en-US"
    virtual result_t GetLanguageIsoName(std::uint32_t language, string8_t& name) = 0;
};
// Has no interface ID here; it comes from ILocalizerFactory::CreateLocalizer, which takes the
// component and culture, so GetString needs only the key.
struct ILocalizer : IObject {
    virtual result_t GetString(std::u16string_view key, string16_t& text) = 0;
};
struct ILocalizerFactory : IObject {
    static constexpr InterfaceId kIid{0x9E168F3F};
    virtual result_t CreateLocalizer(std::u16string_view component, const Culture& culture,
                                     InterfacePtr<ILocalizer>& localizer) = 0;
};

}  // namespace tuva
