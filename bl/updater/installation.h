// This installation, as conditions from outside see it.
#pragma once

#include "bl/core/custom_build_info.h"
#include "bl/notifications/product_states.h"
#include "bl/product/product_locale.h"
#include "filter_values.h"
#include "tuva/host/environment.h"
#include "tuva/host/locale.h"
#include "tuva/service_locator.h"
#include "tuva/windows/os_info.h"

namespace product_platform {

struct Installation {
    Installation(tuva::IServiceLocator& locator, product_platform::IProductStateProvider* stateProvider);

    // The value of "%Name%". Throws when the environment doesn't know it, or it is empty.
    tuva::string16_t GetMacroValue(std::u16string_view name) const;

    tuva::string16_t GetCurrentLocalization() const;
    // Whether the list names all languages of the product; `exactly`: and no others.
    bool MatchLocalizationListRule(const TextList& list, bool exactly) const;
    // Whether the product is in one of the listed states.
    bool MatchProductStates(const TextList& list) const;
    // Whether one of the listed types begins with the product's.
    bool IsProductTypeIn(const TextList& list) const;
    bool PcidContains(std::u16string_view part) const;
    std::uint64_t GetZivaId() const;
    tuva::Version GetProductVersion() const;
    tuva::Version CurrentOsVersion() const;             // the last part is the service pack
    bool MatchOsType(std::u16string_view types) const;  // "W" for workstations, "S" for servers

    tuva::InterfacePtr<tuva::IEnvironment> environment;
    tuva::InterfacePtr<IProductLocale> productLocale;                    // may be missing
    tuva::InterfacePtr<product_platform::IProductStateProvider> states;  // may be missing
    tuva::InterfacePtr<ICustomBuildInfoProvider> customBuild;            // may be missing
    tuva::LocaleProvider locale;
    tuva::sys_info::OsInfo os;
    std::uint32_t productTier = 0;  // this product has no tiers
};

// The words for processors that servers use. The module counts as built for "i386" whatever it runs on.
std::u16string_view GetSystemArchitecture();  // throws for processors without a word
inline constexpr std::u16string_view kProductArchitecture = u"i386";

// Makes the filters that every matcher knows.
class FilterMatcher;
void RegisterProductFilters(FilterMatcher& matcher, const Installation& installation);

}  // namespace product_platform
