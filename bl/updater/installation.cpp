#include "installation.h"

#include <algorithm>

#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/windows/system.h"

namespace product_platform {
namespace {

using tuva::string16_t;

tuva::LocaleProvider MakeLocaleProvider(tuva::IServiceLocator& locator, tuva::ITracer* tracer) {
    try {
        return tuva::LocaleProvider(locator);
    } catch (const std::exception&) {
        TUVA_TRACE(tracer, 500) << "Error getting LocaleProvider";
        return {};
    }
}

std::vector<std::u16string> LowercaseItems(const TextList& list) {
    std::vector<std::u16string> items(list.begin(), list.end());
    for (std::u16string& item : items) std::ranges::transform(item, item.begin(), tuva::text::ToLower);
    return items;
}

bool CompareLocalizationLists(const TextList& product, const TextList& given, bool exactly) {
    auto ours = LowercaseItems(product), listed = LowercaseItems(given);
    std::ranges::sort(ours);
    std::ranges::sort(listed);
    return exactly ? ours == listed : std::ranges::includes(listed, ours);
}

// Names of states in filters from servers, and in the product.
constexpr struct {
    std::u16string_view listed;
    std::string_view state;
} kStates[] = {
    {u"BasesOutOfDate", "BasesOld"},
    {u"BasesOutOfDate", "BasesOldGrace"},
    {u"ProductFunctionalityDisabled", "TasksDisabled"},
    {u"ProductNotProtected", "ProductNotProtected"},
    {u"ThreatsSuspiciousUntreated", "ThreatsSuspiciousUntreated"},
    {u"ThreatsRiskwareUntreated", "ThreatsRiskwareUntreated"},
    {u"ProductNotAutoRun", "ProductNotAutoRun"},
    {u"UpdateNotAuto", "UpdateNotAuto"},
    {u"ProtectionSafeMode", "ProtectionSafeMode"},
};

}  // namespace

Installation::Installation(tuva::IServiceLocator& locator,
                           product_platform::IProductStateProvider* stateProvider)
    : environment(tuva::Get<tuva::IEnvironment>(locator)),
      productLocale(tuva::TryGet<IProductLocale>(locator)),
      states(stateProvider),
      customBuild(tuva::TryGet<ICustomBuildInfoProvider>(locator)) {
    const auto tracer = tuva::TryGet<tuva::ITracer>(locator);
    if (!customBuild) {
        TUVA_TRACE(tracer.get(), 500) << "Error getting CustomBuildInfo iface";
    }
    locale = MakeLocaleProvider(locator, tracer.get());
    std::ignore = tuva::sys_info::GetOsInfo(os);  // if this fails, the version is 0
}

string16_t Installation::GetMacroValue(std::u16string_view name) const {
    string16_t value;
    tuva::Check(environment->ExpandEnvironmentVars(name, value));
    if (value.empty() || value.find(u'%') != string16_t::npos)
        throw tuva::CheckFailedException() << "No value for " << name;
    return value;
}

string16_t Installation::GetCurrentLocalization() const {
    return productLocale ? tuva::text::Cast<string16_t>(productLocale->GetLocale())
                         : GetMacroValue(u"%Localization%");
}

bool Installation::MatchLocalizationListRule(const TextList& list, bool exactly) const {
    const string16_t installed = GetMacroValue(u"%LocalizationList%");
    return CompareLocalizationLists(SplitFilterList(installed), list, exactly);
}

bool Installation::MatchProductStates(const TextList& list) const {
    tuva::Check(states != nullptr);
    return std::ranges::any_of(kStates, [&](const auto& entry) {
        bool set = false;
        if (std::ranges::count(list, entry.listed) > 0) std::ignore = states->IsStateSet(entry.state, set);
        return set;
    });
}

bool Installation::IsProductTypeIn(const TextList& list) const {
    const string16_t ours = GetMacroValue(u"%ProductType%");
    return std::ranges::any_of(
        list, [&](std::u16string_view type) { return tuva::text::StartsWithIgnoreCase(type, ours); });
}

bool Installation::PcidContains(std::u16string_view part) const {
    return tuva::text::ContainsIgnoreCase(GetMacroValue(u"%PCID%"), part);
}

std::uint64_t Installation::GetZivaId() const {
    return static_cast<std::uint64_t>(ParseInt64(GetMacroValue(u"%ZivaId%")));
}

tuva::Version Installation::GetProductVersion() const {
    return ParseFilterVersion(GetMacroValue(u"%ProductVersion%"));
}

tuva::Version Installation::CurrentOsVersion() const {
    winapi::OSVERSIONINFOEXW version{};
    std::ignore = tuva::system::GetOsVersion(version);
    const std::uint32_t servicePack = version.wServicePackMajor | version.wServicePackMinor << 16;
    return {os.major, os.minor, os.build, servicePack};
}

bool Installation::MatchOsType(std::u16string_view types) const {
    return SplitListMatches(types, os.isServer ? u"S" : u"W");
}

std::u16string_view GetSystemArchitecture() {
    tuva::sys_info::OsInfo os;
    tuva::Check(tuva::sys_info::GetOsInfo(os));
    switch (os.architecture) {
        case tuva::sys_info::kX86:
            return u"i386";
        case tuva::sys_info::kX64:
            return u"x64";
        case tuva::sys_info::kArm64:
            return u"a64";
        default:
            throw tuva::CheckFailedException();
    }
}

}  // namespace product_platform
