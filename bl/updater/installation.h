// Facts about this installation for filters from servers.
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

    // Returns the value of "%Name%". Throws if it's unknown or empty.
    tuva::string16_t GetMacroValue(std::u16string_view name) const;

    tuva::string16_t GetCurrentLocalization() const;
    // Returns whether the list contains all languages of the product and, with `exactly`, no others.
    bool MatchLocalizationListRule(const TextList& list, bool exactly) const;
    bool MatchProductStates(const TextList& list) const;
    // Returns whether one of the listed types begins with the product's type.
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

// Names of processor architectures in filters. The module always counts as built for "i386".
std::u16string_view GetSystemArchitecture();  // throws for unknown processors
inline constexpr std::u16string_view kProductArchitecture = u"i386";

class FilterMatcher;
void RegisterProductFilters(FilterMatcher& matcher, const Installation& installation);

}  // namespace product_platform
