/*
 * Runs CheckRules on small sets of rules in fixed circumstances and compares the outcome as text.
 * The helper Check returns "fits" or the reason for the refusal, so one table can cover both,
 * while exceptions pass through it to the test for unknown names.
 */
#include "index_rules.h"

#include <gtest/gtest.h>

#include "tuva/exception.h"
#include "tuva/text.h"

namespace bl::updatable_ui {
namespace {

using product_platform::StartupType;
using product_platform::ViewAge;
using Rules = tuva::vector_t<Rule>;

const Rule kAnyInstall{u"InstallType", u"Any"}, kAnyStart{u"StartupType", u"Any"};

std::string Check(Rules rules, InstallType installType = InstallType::Upgrade) {
    // The start is the first after a reboot, the feature "Used" was last used within a month, and
    // other features never.
    const Circumstances now{installType, StartupType::FirstStartAfterReboot, [](std::string_view feature) {
                                return feature == "Used" ? ViewAge::Month : ViewAge::Never;
                            }};
    tuva::string16_t error;
    const bool fits = CheckRules({.rules = std::move(rules)}, now, error);
    return fits ? "fits" : std::string(tuva::text::Utf16ToUtf8(error));
}

TEST(IndexRulesTest, ChecksInstallationStartAndFeatureUse) {
    constexpr char kInstall[] = "instal type rule check failed", kStart[] = "start type rule check failed",
                   kRule[] = "rule check failed", kFeature[] = "FeatureUsed type rule check failed";
    // Adds rules that match any installation and start, so that the outcome depends on the feature
    // rule alone.
    const auto feature = [](const char16_t* value) {
        return Rules{kAnyInstall, kAnyStart, {u"FeatureUsed", value}};
    };
    // Two InstallType rules are alternatives: with the default Upgrade, "Install" alone fails, but
    // "Install" and "Upgrade" together fit. Rules of the kinds Bundle and Any have no influence.
    const std::pair<Rules, std::string> cases[] = {
        {{kAnyInstall, kAnyStart, {u"Bundle", u"x"}, {u"Any", u"y"}}, "fits"},
        {{}, kInstall},
        {{kAnyInstall}, kStart},
        {{{u"InstallType", u"Install"}, kAnyStart}, kInstall},
        {{{u"InstallType", u"Install"}, {u"InstallType", u"Upgrade"}, kAnyStart}, "fits"},
        {{kAnyInstall, {u"StartupType", u"FirstStartAfterReboot"}}, "fits"},
        {{kAnyInstall, {u"StartupType", u"Unknown"}}, "fits"},
        {{kAnyInstall, {u"StartupType", u"FirstStartAfterInstall"}}, kStart},
        {feature(u"Monthly:Used"), "fits"},
        {feature(u"Weekly:Used"), kRule},
        {feature(u"Forever:Other"), kRule},
        {feature(u"Never:Other"), "fits"},
        {feature(u"Never:Used"), kRule},
        {feature(u"Dayly:"), kFeature},
        {feature(u"Used"), kFeature},
    };
    for (const auto& [rules, expected] : cases) EXPECT_EQ(Check(rules), expected) << &rules - &cases[0].first;
    // An unknown reason for the installation doesn't satisfy a rule that names a certain one.
    EXPECT_EQ(Check({{u"InstallType", u"Install"}, kAnyStart}, InstallType::Any), kInstall);
}

TEST(IndexRulesTest, ThrowsForUnknownRulesAndValues) {
    // The wrong rule comes after two that already match, so this also shows that checking goes on.
    // "Daily" throws because indexes spell it "Dayly".
    for (const Rule& rule : {Rule{u"installtype", u"Any"}, Rule{u"InstallType", u"any"},
                             Rule{u"StartupType", u"Later"}, Rule{u"FeatureUsed", u"Daily:Used"}})
        EXPECT_THROW(Check({kAnyInstall, kAnyStart, rule}), tuva::CheckFailedException);
}

}  // namespace
}  // namespace bl::updatable_ui
