// The filters by which servers can select installations.
#include "bl/updater/filter_matcher.h"
#include "installation.h"
#include "tuva/text.h"

namespace product_platform {
namespace {

using Text = std::u16string_view;
using tuva::string16_t;

bool MatchLocalization(const Installation& here, Text patterns) {
    const string16_t localization = here.GetCurrentLocalization();
    if (patterns.empty() || localization.empty()) return false;
    return MatchLocalizationPatterns(localization, SplitFilterList(patterns));
}

bool MatchLocalizationList(const Installation& here, Text list) {
    const bool exactly = list.starts_with(u'=');
    return here.MatchLocalizationListRule(SplitFilterList(list.substr(exactly)), exactly);
}

bool MatchZivaId(const Installation& here, Text ranges) {
    return IsInRanges(ranges, here.GetZivaId());
}

bool MatchProductType(const Installation& here, Text types) {
    return here.IsProductTypeIn(SplitFilterList(types));
}

bool MatchRebrandingCode(const Installation& here, Text codes) {
    tuva::LocalePair locale;
    return Succeeded(here.locale.GetLocale(locale)) &&
           SplitListMatches(codes, tuva::text::Cast<string16_t>(locale.rebranding));
}

bool MatchApplicationId(const Installation& here, Text ranges) {
    tuva::Check(here.customBuild != nullptr);
    std::uint32_t id = 0;
    return Succeeded(here.customBuild->GetApplicationId(id)) && IsInRanges(ranges, id);
}

bool MatchProductState(const Installation& here, Text states) {
    return here.MatchProductStates(SplitFilterList(states));
}

bool MatchPcid(const Installation& here, Text part) {
    return here.PcidContains(part);
}

bool MatchUpgradePossibility(const Installation& here, Text wanted) {
    const bool upgradable = here.GetMacroValue(u"%ProductType%") == u"dov";
    return upgradable == (ParseInt32(wanted) != 0);
}

bool MatchDates(const Installation&, Text ranges) {
    return IsNowInDateRanges(ParseFilterDateRanges(ranges));
}

bool MatchProductVersionMin(const Installation& here, Text version) {
    return here.GetProductVersion() >= ParseFilterVersion(version);
}
bool MatchProductVersionMax(const Installation& here, Text version) {
    return here.GetProductVersion() <= ParseFilterVersion(version);
}

bool MatchOsProductType(const Installation& here, Text types) {
    return here.MatchOsType(types);
}
bool MatchOsBuild(const Installation& here, Text ranges) {
    return IsInRanges(ranges, here.os.build);
}
bool MatchOsVersionMin(const Installation& here, Text version) {
    return here.CurrentOsVersion() >= ParseFilterVersion(version);
}
bool MatchOsVersionMax(const Installation& here, Text version) {
    return here.CurrentOsVersion() <= ParseFilterVersion(version);
}

bool MatchProductTier(const Installation& here, Text ranges) {
    return IsInRanges(ranges, here.productTier);
}

constexpr struct {
    Text name;
    bool (*matches)(const Installation& here, Text text);
} kFilters[] = {
    {u"Localization", MatchLocalization},
    {u"LocalizationList", MatchLocalizationList},
    {u"ZivaId", MatchZivaId},
    {u"ProductType", MatchProductType},
    {u"RebrandingCode", MatchRebrandingCode},
    {u"ApplicationID", MatchApplicationId},
    {u"ProductState", MatchProductState},
    {u"PCID", MatchPcid},
    {u"HavePossibilityToUpgrage", MatchUpgradePossibility},
    {u"ViewDates", MatchDates},
    {u"ProductVersionMin", MatchProductVersionMin},
    {u"ProductVersionMax", MatchProductVersionMax},
    {u"OsProductType", MatchOsProductType},
    {u"OsBuild", MatchOsBuild},
    {u"OsVersionMin", MatchOsVersionMin},
    {u"OsVersionMax", MatchOsVersionMax},
    {u"ProductTier", MatchProductTier},
};

}  // namespace

void RegisterProductFilters(FilterMatcher& matcher, const Installation& installation) {
    for (const auto& filter : kFilters)
        matcher[filter.name] = [&installation, matches = filter.matches](Text text) {
            return matches(installation, text);
        };
}

}  // namespace product_platform
