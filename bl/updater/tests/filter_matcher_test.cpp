/*
 * Checks how FilterMatcher compares textual filters and the targeting rules of patches with the
 * facts of an installation. The fakes supply those facts through a locator: environment variables,
 * product states, the application ID and the brand, while a simulated machine gives the Windows
 * version and the time. Matches looks up a named filter and applies it to a value, and Targets
 * checks a set of rules. The two paths treat trouble differently: a named filter that can't be
 * evaluated fails, whereas an unreadable rule throws.
 */
#include "bl/updater/filter_matcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "bl/core/custom_build_info.h"
#include "bl/notifications/product_states.h"
#include "bl/patches/patch_metadata.h"
#include "bl/product/product_locale.h"
#include "tuva/host/environment.h"
#include "tuva/host/localization.h"
#include "tuva/testing.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/system.h"

namespace product_platform {
namespace {

using patch_metadata::TargetingRules;
using ::testing::HasSubstr;
using tuva::result_t;

// Expands a text that is exactly one known variable. Other text comes back unchanged with sOk, as
// Windows does with an undefined variable.
class Environment final : public tuva::Implements<tuva::IEnvironment> {
public:
    result_t ExpandEnvironmentVars(std::u16string_view text, tuva::string16_t& expanded) override {
        const auto value = values.find(tuva::string16_t(text));
        expanded = value == values.end() ? tuva::string16_t(text) : value->second;
        return tuva::sOk;
    }
    // The installation that the expected results refer to. It has two languages in the list, and
    // its PCID is wrapped in braces.
    std::map<tuva::string16_t, tuva::string16_t> values{
        {u"%Localization%", u"en-US"}, {u"%LocalizationList%", u"en-us;de-DE"},
        {u"%ZivaId%", u"150"},         {u"%ProductType%", u"vesp"},
        {u"%PCID%", u"{00AB-11CD}"},   {u"%ProductVersion%", u"21.3.0.5"},
    };
};

class States final : public tuva::Implements<product_platform::IProductStateProvider> {
public:
    result_t GetStates(tuva::vector_t<tuva::string8_t>&) override { return tuva::eNotImplemented; }
    result_t IsStateSet(std::string_view name, bool& set) override {
        set = names.contains(name);
        return tuva::sOk;
    }
    // The transparent std::less<> lets contains take a string_view without building a string.
    std::set<std::string, std::less<>> names;
};

// Names another language than the environment's en-US, so a test can tell which source was used.
class Locale final : public tuva::Implements<IProductLocale> {
public:
    tuva::string16_t GetString(const char*) override { return {}; }
    tuva::string8_t GetLocale() override { return "de-DE"; }
    tuva::vector_t<tuva::string8_t> GetLocalizationList() override { return {}; }
};

class CustomBuild final : public tuva::Implements<ICustomBuildInfoProvider> {
public:
    result_t CheckCustomBuildInfoVersion() override { return tuva::sOk; }
    // An ID of 0 is a real answer: ApplicationID matches 0 here, but fails even for 0- once the
    // provider is removed.
    result_t GetApplicationId(std::uint32_t& id) override { return id = 0, result; }
    result_t GetCurrentAppInfo(AppInfo&) override { return tuva::eNotFound; }
    result_t GetAppInfo(const char*, const char*, AppInfo&) override { return tuva::eNotFound; }
    result_t GetAppInfos(const char*, tuva::vector_t<AppInfo>&, tuva::vector_t<tuva::string8_t>&) override {
        return tuva::eNotFound;
    }
    result_t result = tuva::sOk;
};

class Cultures final : public tuva::Implements<tuva::ICultureConverter> {
public:
    result_t FromHuxFormat(std::string_view, tuva::Culture& culture) override {
        // The text that RebrandingCode is compared with. Removing the converter makes the brand
        // unknown.
        culture.rebranding = "brand";
        return tuva::sOk;
    }
    result_t GetLanguageIsoName(std::uint32_t, tuva::string8_t& name) override {
        return name = "en", tuva::sOk;
    }
};

struct FilterMatcherTest : ::testing::Test {
    // IProductLocale isn't added here, so the language comes from the environment until a test
    // adds that service.
    FilterMatcherTest() {
        locator->Add(tuva::InterfacePtr<tuva::ITracer>(tracer));
        locator->Add(tuva::InterfacePtr<tuva::IEnvironment>(environment));
        locator->Add(tuva::InterfacePtr<ICustomBuildInfoProvider>(customBuild));
        locator->Add(tuva::InterfacePtr<tuva::ICultureConverter>(tuva::Make<Cultures>()));
        // The expected results for builds and dates hang on these two values: build 19045, and
        // noon on 15 June 2025.
        machine.facts().SetVersion(10, 0, 19045);
        machine.clock().SetTime(winapi::SYSTEMTIME{.wYear = 2025, .wMonth = 6, .wDay = 15, .wHour = 12});
    }

    // Builds a new matcher for each call, so changes to the environment and states take effect at
    // once. An unknown filter name is reported and gives false instead of a null dereference.
    bool Matches(std::u16string_view name, std::u16string_view value) {
        FilterMatcher matcher(*locator, states.get());
        const FilterFunction* const filter = matcher.Find(name);
        EXPECT_NE(filter, nullptr);
        return filter && matcher.MatchNamedFilter(*filter, name, value);
    }
    // Starts from default rules, so a case sets just the rule it is about; unset rules restrict
    // nothing.
    bool Targets(const std::function<void(TargetingRules&)>& set) {
        TargetingRules rules;
        set(rules);
        return FilterMatcher(*locator, states.get()).CheckPatchTargetingRules(rules);
    }

    winapi::Machine machine;
    tuva::InterfacePtr<tuva::testing::Locator> locator = tuva::Make<tuva::testing::Locator>();
    tuva::InterfacePtr<tuva::testing::RecordingTracer> tracer =
        tuva::Make<tuva::testing::RecordingTracer>(700);
    tuva::InterfacePtr<Environment> environment = tuva::Make<Environment>();
    tuva::InterfacePtr<CustomBuild> customBuild = tuva::Make<CustomBuild>();
    tuva::InterfacePtr<States> states = tuva::Make<States>();
};

struct FilterCase {
    const char16_t *name, *value;
    bool matches;
};

// Localization takes wildcards and must match the whole text: en-US has one hyphen, so *-*-*
// fails, as does en. LocalizationList must name both installed languages, in whatever order and
// case, and may name more; with a leading = the two sets must be equal, so an extra fr-fr fails.
// ProductType allows digits after the type, so VESP2 fits vesp, but ves doesn't. PCID looks for a
// part of the ID, which the empty text, written as a backslash, always satisfies.
TEST_F(FilterMatcherTest, MatchesFiltersAgainstTheInstallation) {
    // BasesOldGrace is what the provider has to report for the filter value BasesOutOfDate to
    // match; UpdateNotAuto has the same name on both sides.
    states->names = {"BasesOldGrace", "UpdateNotAuto"};
    // Number ranges include both ends and may be open, as in 22000-. A date range stays valid for
    // 24 hours after its end: with the clock at noon on 15 June, an end at noon on 14 June matches
    // and one a second earlier doesn't. Absent version parts count as 0, so the maximum 21.3 lies
    // below 21.3.0.5. Values that can't be parsed, such as 1,x or a single date, fail with and
    // without negation.
    const FilterCase cases[] = {
        {u"Localization", u"en-*", true},
        {u"Localization", u"de-*;EN-us", true},
        {u"Localization", u"en", false},
        {u"Localization", u"?n-*s", true},
        {u"Localization", u"*-*-*", false},
        {u"Localization", u"\\", false},
        {u"LocalizationList", u"de-de;fr-fr;EN-US", true},
        {u"LocalizationList", u"en-us", false},
        {u"LocalizationList", u"=DE-de;en-us", true},
        {u"LocalizationList", u"=en-us;de-de;fr-fr", false},
        {u"ZivaId", u"100-200", true},
        {u"ZivaId", u"!100-200", false},
        {u"ZivaId", u"1,x", false},
        {u"ZivaId", u"!1,x", false},
        {u"ProductType", u"dov;VESP2", true},
        {u"ProductType", u"ves", false},
        {u"RebrandingCode", u"x;BRAND", true},
        {u"RebrandingCode", u"brand2", false},
        {u"ApplicationID", u"0", true},
        {u"ApplicationID", u"1-", false},
        {u"ProductState", u"x;BasesOutOfDate", true},
        {u"ProductState", u"basesoutofdate", false},
        {u"ProductState", u"ProductFunctionalityDisabled;ProductNotProtected", false},
        {u"ProductState", u"UpdateNotAuto", true},
        {u"PCID", u"00ab", true},
        {u"PCID", u"\\", true},
        {u"PCID", u"ab-12", false},
        {u"HavePossibilityToUpgrage", u"0", true},
        {u"HavePossibilityToUpgrage", u"1", false},
        {u"HavePossibilityToUpgrage", u"yes", false},
        {u"HavePossibilityToUpgrage", u"!yes", false},
        {u"ViewDates", u"2025-06-15T12:00:00Z-", true},
        {u"ViewDates", u"2025-06-15T12:00:01Z-", false},
        {u"ViewDates", u"2030-01-01T00:00:00Z-;-2001-01-01T00:00:00Z", false},
        {u"ViewDates", u"2026-01-01T00:00:00Z-2024-01-01T00:00:00Z,,-2001-01-01T00:00:00Z", true},
        {u"ViewDates", u"2025-06-14T12:00:00Z-2025-06-14T12:00:00Z", true},
        {u"ViewDates", u"2025-06-14T11:59:59Z-2025-06-14T11:59:59Z", false},
        {u"ViewDates", u"2024-01-01T00:00:00Z", false},
        {u"ViewDates", u"!2024-01-01T00:00:00Z", false},
        {u"ProductVersionMin", u"21", true},
        {u"ProductVersionMin", u"21.3.0.6", false},
        {u"ProductVersionMax", u"21.3", false},
        {u"ProductVersionMax", u"99999999999", true},
        {u"OsProductType", u"w", true},
        {u"OsProductType", u"S", false},
        {u"OsProductType", u"S;W", true},
        {u"OsBuild", u"19041-19045,22000-", true},
        {u"OsBuild", u"22000-", false},
        {u"OsVersionMin", u"6.1", true},
        {u"OsVersionMin", u"10.0.19045.1", false},
        {u"OsVersionMax", u"10.0.19045", true},
        {u"OsVersionMax", u"10.0.19044", false},
        {u"ProductTier", u"0", true},
        {u"ProductTier", u"1-", false},
    };
    // The message names filter and value, as the line of a failure is the same for all rows.
    for (const auto& [name, value, matches] : cases)
        EXPECT_EQ(Matches(name, value), matches) << testing::PrintToString(std::u16string(name)) << " "
                                                 << testing::PrintToString(std::u16string(value));
}

TEST_F(FilterMatcherTest, FailsFiltersWhenFactsAreMissing) {
    // Not a number, so not even the open range 0- may match.
    environment->values[u"%ZivaId%"] = u"none";
    environment->values[u"%ProductType%"] = u"";
    // The variable now expands to its own name, %PCID%.
    environment->values.erase(u"%PCID%");
    // From now on Matches passes a null provider. UpdateNotAuto and its negation then both fail,
    // because an unknown state isn't the same as one that isn't set.
    states.reset();
    locator->Remove(ICustomBuildInfoProvider::kIid);
    locator->Remove(tuva::ICultureConverter::kIid);
    const FilterCase cases[] = {
        {u"ZivaId", u"0-", false},
        {u"ProductType", u"vesp", false},
        {u"PCID", u"ab", false},
        {u"ProductState", u"UpdateNotAuto", false},
        {u"ApplicationID", u"0-", false},
        {u"RebrandingCode", u"brand", false},
        {u"RebrandingCode", u"!x", true},  // a product with an unknown brand isn't x
        {u"ProductState", u"!UpdateNotAuto", false},
    };
    for (const auto& [name, value, matches] : cases)
        EXPECT_EQ(Matches(name, value), matches) << testing::PrintToString(std::u16string(name));

    locator->Remove(tuva::IEnvironment::kIid);
    // The constructor itself needs the environment and throws without it, whereas the services
    // removed earlier make single filters fail.
    EXPECT_THROW(FilterMatcher(*locator, nullptr), tuva::GetInterfaceException);
}

TEST_F(FilterMatcherTest, PrefersTheProductLocaleToTheEnvironment) {
    locator->Add(tuva::InterfacePtr<IProductLocale>(tuva::Make<Locale>()));
    // The environment still says en-US, so a match can come only from the added service.
    EXPECT_TRUE(Matches(u"Localization", u"de-*"));
}

TEST_F(FilterMatcherTest, ParsesNegatedAndEscapedValues) {
    FilterMatcher matcher(*locator, nullptr);
    std::optional<bool> answer;
    std::u16string seen;
    // Captures by reference: it records the text it is given and returns whatever answer holds at
    // the time of the call.
    const FilterFunction filter = [&](std::u16string_view text) { return seen = text, answer; };
    // One leading ! negates and is removed; a second one belongs to the text. A backslash protects
    // a leading ! or backslash and, standing alone, means the empty text. Behind a ! nothing is
    // unescaped, so the backslash in the sixth row reaches the filter.
    const struct {
        const char16_t *value, *text;
        bool negated;
    } cases[] = {{u"x", u"x", false},       {u"!x", u"x", true}, {u"\\!x", u"!x", false},
                 {u"\\\\x", u"\\x", false}, {u"\\", u"", false}, {u"!\\x", u"\\x", true},
                 {u"!!x", u"!x", true}};
    for (const auto& [value, text, negated] : cases) {
        // The three answers cover the outcomes: the one that fits the negation passes, its
        // opposite fails, and no answer fails whether the value is negated or not.
        answer = !negated;
        EXPECT_TRUE(matcher.MatchNamedFilter(filter, u"F", value));
        EXPECT_EQ(seen, text);
        answer = negated;
        EXPECT_FALSE(matcher.MatchNamedFilter(filter, u"F", value));
        answer.reset();
        EXPECT_FALSE(matcher.MatchNamedFilter(filter, u"F", value));
    }
    // The filter would agree, so the failures below come from the values: an empty one, a negation
    // of nothing, and a backslash before an ordinary character.
    answer = true;
    for (const char16_t* malformed : {u"", u"!", u"\\x"}) {
        EXPECT_FALSE(matcher.MatchNamedFilter(filter, u"F", malformed));
        EXPECT_THAT(tracer->lines().back(), HasSubstr("Filter failed F="));
    }
    EXPECT_THAT(tracer->lines(), ::testing::IsSupersetOf(
                                     {"Filter failed F= exception:Filter 'F' is empty",
                                      "Filter failed F=! exception:Failed to parse filter 'F' with value '!'",
                                      "Failed to parse filter 'F' with value '\\x'"}));
    // Calling an empty std::function throws std::bad_function_call, but the caller must get false
    // and no exception.
    EXPECT_FALSE(matcher.MatchNamedFilter(FilterFunction(), u"F", u"x"));
}

TEST_F(FilterMatcherTest, FindsFiltersByExactNameAndAllowsReplacingThem) {
    FilterMatcher matcher(*locator, nullptr);
    EXPECT_EQ(matcher.Find(u"localization"), nullptr);
    // Replaces the built-in filter for this matcher; the text anything wouldn't match the real
    // PCID.
    matcher[u"PCID"] = [](std::u16string_view) { return true; };
    EXPECT_TRUE(matcher.MatchNamedFilter(*matcher.Find(u"PCID"), u"PCID", u"anything"));
}

TEST_F(FilterMatcherTest, ChecksTheTargetingRulesOfPatches) {
    // Makes the rule value ProductFunctionalityDisabled match in the table below.
    states->names = {"TasksDisabled"};
    // Read once and captured by the date cases. The range from now to now is a single tick long,
    // so the clock must not move before the check.
    const std::uint64_t now = tuva::DateTime::Now().ticks();
    // Rules differ from the named filters in places. Locales take no wildcards, so en-* and de-*
    // fail although they would cover both languages. In os_versions the third part, the build,
    // decides: 1.1.19045 matches Windows 10.0.19045, and 6.1 with a wildcard as build does too.
    // Architectures are compared with case, so X64 isn't x64. Ranges include both ends, so 100 to
    // 150 holds for the ID 150.
    const std::pair<std::function<void(TargetingRules&)>, bool> cases[] = {
        {[](auto&) {}, true},
        {[](auto& rules) { rules.product_locales = {u"EN-us", u"de-de", u"fr"}; }, true},
        {[](auto& rules) { rules.product_locales = {u"en-us"}; }, false},
        {[](auto& rules) { rules.product_locales = {u"en-*", u"de-*"}; }, false},
        {[](auto& rules) {
             // The same kind of list passes above, as further languages are allowed there. An
             // exact match makes the uninstalled fr count.
             rules.product_locales = {u"en-us", u"de-de", u"fr"};
             rules.product_locale_exact_match = true;
         },
         false},
        {[](auto& rules) { rules.ziva_id_ranges = {{100, 150}}; }, true},
        {[](auto& rules) { rules.ziva_id_ranges = {{100, 149}}; }, false},
        {[](auto& rules) { rules.product_types = {u"x", u"VESP12"}; }, true},
        {[](auto& rules) { rules.product_types = {u"ves"}; }, false},
        {[](auto& rules) { rules.product_states = {u"ProductFunctionalityDisabled"}; }, true},
        {[](auto& rules) { rules.product_states = {u"BasesOutOfDate"}; }, false},
        {[](auto& rules) { rules.pcid = u"11cd"; }, true},
        {[](auto& rules) { rules.pcid = u"12cd"; }, false},
        {[=](auto& rules) { rules.dates_ranges = {{now, now}}; }, true},
        {[=](auto& rules) { rules.dates_ranges = {{now + 1, now + 2}}; }, false},
        {[](auto& rules) { rules.product_version_min = u"21.3.0.5"; }, true},
        {[](auto& rules) { rules.product_version_min = u"21.4"; }, false},
        {[](auto& rules) { rules.product_version_max = u"21.2.9999"; }, false},
        {[](auto& rules) { rules.os_type = u"W;S"; }, true},
        {[](auto& rules) { rules.os_type = u"S"; }, false},
        {[](auto& rules) { rules.os_versions = {u"6.1.7601.*.*.*.*", u"1.1.19045.*.*.*.*"}; }, true},
        {[](auto& rules) { rules.os_versions = {u"6.1.*.*.*.*.*"}; }, true},
        {[](auto& rules) { rules.os_versions = {u"10.0.22000.*.*.*.*"}; }, false},
        {[](auto& rules) { rules.os_version_min = u"10.0"; }, true},
        {[](auto& rules) { rules.os_version_max = u"10.0.19044"; }, false},
        {[](auto& rules) { rules.product_tier_ranges = {{1, 2}}; }, false},
        {[](auto& rules) { rules.system_architecture = u"x64"; }, true},
        {[](auto& rules) { rules.system_architecture = u"X64"; }, false},
        {[](auto& rules) { rules.product_architecture = u"i386"; }, true},
        {[](auto& rules) { rules.product_architecture = u"x64"; }, false},
    };
    // Functions can't be printed in a useful way, so a failure names the index of the case.
    for (std::size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(Targets(cases[i].first), cases[i].second) << "case " << i;
}

TEST_F(FilterMatcherTest, SelectsMatchingPatchesFromAManifest) {
    const std::pair<std::string, std::string> patches[] = {
        {"WEND10-SP1", "<product_version_list max='21.2'/>"},
        {"WEND11_12_3", "<os_type>W</os_type><ziva_id_ranges>100-</ziva_id_ranges>"},
        {"TRIVO11", "<dates_ranges>2030-01-01T00:00:00Z-</dates_ranges>"},
        {"WEND10-0-MR2", "<product_version_list min='21.3' max='21.-1'/>"},
    };
    std::string manifest = "<update_metadata version='1.0'><patch_list>";
    // The patches share one GUID, so the result has to tell them apart by family.
    for (const auto& [family, rules] : patches)
        manifest += "<patch guid='00112233-4455-6677-8899-AABBCCDDEEFF' family='" + family +
                    "'><filter_rules>" + rules + "</filter_rules></patch>";
    manifest += "</patch_list></update_metadata>";

    patch_metadata::PatchMetadataList read;
    const auto reader = patch_metadata::CreateMetadataProvider(*locator);
    // The I/O object is a temporary that ends with this statement, while the list is used
    // afterwards, so the list must not point into it.
    ASSERT_EQ(reader->GetMetadataFromTuvaIo(tuva::CreateIOFromCopy(manifest).get(), read), tuva::sOk);
    const FilterMatcher matcher(*locator, states.get());
    std::vector<tuva::string8_t> ours;
    for (const auto& patch : read)
        if (matcher.CheckPatchTargetingRules(patch.targeting_rules))
            ours.push_back(PatchFamilyToDisplayString(patch.family));
    // The patches keep the order of the manifest, and the display text has underscores where the
    // manifest has hyphens.
    EXPECT_THAT(ours, ::testing::ElementsAre("WEND11_12_3", "WEND10_0_MR2"));
}

TEST_F(FilterMatcherTest, ThrowsWhenARuleCannotBeRead) {
    // A version pattern has seven parts. The short one throws, although the second pattern would
    // match every system.
    EXPECT_THROW(Targets([](auto& rules) { rules.os_versions = {u"1.2.3", u"*.*.*.*.*.*.*"}; }),
                 tuva::CheckFailedException);
    // The same value made the named filter ZivaId fail quietly; as a rule it ends in an exception.
    environment->values[u"%ZivaId%"] = u"none";
    EXPECT_THROW(Targets([](auto& rules) { rules.ziva_id_ranges = {{0, 9}}; }), std::bad_cast);
    // The first rule that fails ends the check.
    EXPECT_FALSE(Targets([](auto& rules) {
        // The locale rule fails first, so the unreadable ID is never looked at and nothing is
        // thrown. What counts is the order inside the check, not the order of these assignments.
        rules.product_locales = {u"x"};
        rules.ziva_id_ranges = {{0, 9}};
    }));
    EXPECT_EQ(tracer->lines().back(), "Filter is not passed");
}

}  // namespace
}  // namespace product_platform
