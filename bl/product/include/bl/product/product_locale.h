// The product's language and localized texts.
#pragma once

#include "tuva/vector.h"

struct IProductLocale : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB89061A1};
    virtual tuva::string16_t GetString(const char* key) = 0;            // in the current language
    virtual tuva::string8_t GetLocale() = 0;                            // empty if none is set
    virtual tuva::vector_t<tuva::string8_t> GetLocalizationList() = 0;  // installed locales
};

struct IProductLocaleControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x65374A0B};
    // Selects the locale if it's installed, or else the first installed one that matches by prefix, such as
    // "en" for "en-GB". Returns 0x80000040 if there is none.
    virtual tuva::result_t SetLocale(std::string_view locale) = 0;
};

struct IProductLocaleManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB734B253};
    virtual tuva::result_t GetLocale(tuva::string8_t& locale) = 0;
    virtual tuva::result_t GetLocalizationList(tuva::vector_t<tuva::string8_t>& locales) = 0;
    virtual bool IsAutoLocalizationDisabled() = 0;  // the language doesn't follow the system's
};

struct IProductLocaleQuery : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3620C6C9};
    virtual tuva::result_t GetLocale(tuva::string8_t& locale) = 0;
};

struct ILocalizationChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF5FF3383};
    virtual void OnLocalizationChanged(std::string_view oldLocale, std::string_view newLocale) = 0;
};

struct ShortcutInfo {
    tuva::string8_t nameKey;
    tuva::string16_t name;
    tuva::string16_t description;
};
struct ILocalizationShortcut : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD42B374F};
    virtual tuva::result_t GetShortcutInfo(std::string_view shortcut, ShortcutInfo& info) = 0;
};
