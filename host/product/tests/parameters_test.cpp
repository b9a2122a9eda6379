#include "host/process/installation.h"
#include "testing/product/product_test.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using ParametersTest = ProductTest;

TEST_F(ParametersTest, ResolvesParametersByName) {
    Start();
    Run("clock +90s");
    const std::string guid = "[{]?[-0-9A-Fa-f]{36}[}]?", empty = "The value is empty.";
    const std::pair<std::string, std::string> cases[] = {
        {"OsVersion", "Microsoft Windows 10 10.0.19045 Service Pack 0 Build 19045"},
        {"osVERSION url", "Microsoft%20Windows%2010%2010.0.19045%20Service%20Pack%200%20Build%2019045"},
        {"ApplicationType", "vesp"},
        {"ApplicationID", "[1-9][0-9]*"},
        {"ApplicationVersion", "21.26.1.404"},
        {"ApplicationStatus", "release"},
        {"ZivaId", "0"},
        {"SourceID", "0"},
        {"CountryIsoCode", "US"},
        {"Localization", "en-US"},
        {"Alphabet", "en-US"},
        {"Region", "en-US"},
        {"RebrandingCode", empty},
        {"InstallDate", "[0-9]{10}"},
        {"LifetimeValue", "90"},
        {"ServicePartnerName", "[1-4]"},
        {"GlobalProductHotfix", "0"},
        {"PatchVersion", empty},
        {"OsType", "1"},
        {"OS", "Win"},
        {"ZephParticipant", "[01]"},
        {"UserID", empty},
        {"HardwareId", guid},
        {"ServiceId", "[0-9]+"},
        {"login", empty},
        {"DwelType", "prod"},
        {"PcId", guid},
        {"ProductName", "Norvane VPN"},
        {"ProductVersion", "21.26.1.404"},
        {"InstallationType", "standalone"},
        {"PlatformValue", "Microsoft Windows 10"},
        {"token", "There is no token."},
        {"Nothing", "param: unknown placeholder Nothing"},
    };
    for (const auto& [words, answer] : cases)
        EXPECT_THAT(Run("param " + words), testing::MatchesRegex(answer + "\n")) << words;
}

TEST_F(ParametersTest, FollowsLanguageAndAccountWithoutShowingTheToken) {
    Start();
    Run("portal login ann open-sesame");
    EXPECT_THAT(Run("param login"), HasSubstr("ann"));
    EXPECT_THAT(Run("param UserID"), HasSubstr("-"));
    EXPECT_EQ(Run("param Token url"), "There is a token.\n");

    machine.files().Write(PathIn(kTextsFolder, u"Weblink_de.txt"),
                          "WebLinkAddress=https://norvane.example/<Language>?t=<token>\n");
    Run("locale de");
    EXPECT_EQ(Run("param language"), "de\n");
    const std::string link = machine.files().Read(PathIn(kProductFolder, u"vx_de.url"));
    ASSERT_THAT(link, testing::ContainsRegex("URL=https://norvane.example/de[?]t=.{36}$"));
    EXPECT_THAT(Traces(), testing::Not(HasSubstr(link.substr(link.size() - 36))));
}

TEST_F(ParametersTest, StopsWaitingForATokenAfterATimeout) {
    machine.files().Write(PathIn(kDataFolder, u"portal.json"), R"({"answerMs": 600000000})");
    Start();
    machine.clock().RunThrough([&] { console().Run("param token"); });
    EXPECT_EQ(Settle(), "There is no token.\n");
    EXPECT_THAT(Traces(), HasSubstr("GetDwelPortalAccessToken, rc = 0x80000221"));
}

}  // namespace
}  // namespace host
