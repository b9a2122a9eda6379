// The product's language, as the installation defines it.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace tuva {

struct ICultureConverter;
struct IEnvironment;
struct IServiceLocator;

struct LocalePair {
    string8_t tag;         // "en-US", or the language alone
    string8_t rebranding;  // code of the brand, mostly empty

    auto operator<=>(const LocalePair&) const = default;
};
// Empty without a tag; else the tag, and after a dash the code where it is wanted.
string16_t LocalePairToText(const LocalePair& locale, bool withRebranding);

// May give messages inside the product another tag than the product's. No host has to serve it.
struct IIpmLocaleCustomizer : IObject {
    static constexpr InterfaceId kIid{0xC87F4FC1};
    virtual result_t CustomizeLocale(const LocalePair& locale, string8_t& tag) = 0;
};

class LocaleProvider {
public:
    LocaleProvider();                                   // knows no locale
    explicit LocaleProvider(IServiceLocator& locator);  // throws when a service is missing
    LocaleProvider(LocaleProvider&&) noexcept;
    LocaleProvider& operator=(LocaleProvider&&) noexcept;
    ~LocaleProvider();

    result_t GetLocale(LocalePair& locale) const;

private:
    InterfacePtr<IEnvironment> environment_;
    InterfacePtr<ICultureConverter> converter_;
};

}  // namespace tuva
