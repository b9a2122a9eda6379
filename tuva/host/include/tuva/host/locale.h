// The product's current language.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace tuva {

struct ICultureConverter;
struct IEnvironment;
struct IServiceLocator;

struct LocalePair {
    string8_t tag;         // "en-US", or only the language
    string8_t rebranding;  // brand code, usually empty

    auto operator<=>(const LocalePair&) const = default;
};
// Returns the tag, with "-" and the brand code if requested. Returns an empty text if there is no tag.
string16_t LocalePairToText(const LocalePair& locale, bool withRebranding);

// Can choose another language tag for in-product messages. Optional service.
struct IIpmLocaleCustomizer : IObject {
    static constexpr InterfaceId kIid{0xC87F4FC1};
    virtual result_t CustomizeLocale(const LocalePair& locale, string8_t& tag) = 0;
};

class LocaleProvider {
public:
    LocaleProvider();                                   // GetLocale then fails
    explicit LocaleProvider(IServiceLocator& locator);  // throws if a service is missing
    LocaleProvider(LocaleProvider&&) noexcept;
    LocaleProvider& operator=(LocaleProvider&&) noexcept;
    ~LocaleProvider();

    result_t GetLocale(LocalePair& locale) const;

private:
    InterfacePtr<IEnvironment> environment_;
    InterfacePtr<ICultureConverter> converter_;
};

}  // namespace tuva
