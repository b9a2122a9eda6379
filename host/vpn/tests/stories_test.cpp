// What the user chose holds, and what he is told is true: told as commands and what the console then says.
#include "testing/product/product_test.h"

namespace host {
namespace {

struct Line {
    const char* command;
    const char* says = "";   // patterns
    const char* never = "";  // none when empty
};
struct Story {
    const char* name;
    std::vector<Line> lines;
};
std::ostream& operator<<(std::ostream& out, const Story& story) {
    return out << story.name;
}

constexpr char kExcludeBrowser[] =
    "set splitTunnelingExcludedApps [{'application':'C:\\Browser.exe','enabled':true}]";

const Story kStories[] = {
    {"AnotherPlaceWhileTheTunnelIsLost",
     {{"locations"},
      {"set killSwitchEnabled true"},
      {"vpn attemptsNeeded 3"},
      {"connect de_Frankfurt_am_Main", "The VPN is on: Connected to de_Frankfurt_am_Main"},
      {"vpn drop"},
      {"connect us_New_York", "The VPN goes to us_New_York once this has ended: Reconnecting"},
      {"connect", "The VPN goes to us_New_York once this has ended"},
      {"clock +2s"},
      {"clock +2s"},
      {"clock +2s", "", "VPN: Disconnected"},
      {"clock +1s"},
      {"status", "Connected to us_New_York"}}},
    {"AMoveThatFailsHalfway",
     {{"set killSwitchEnabled true"},
      {"connect"},
      {"vpn results.applySettingsUpdate 0xA0010006"},
      {"connect us", "connect: .*blocked"},
      {"connect", "connect: .*fails"},
      {"vpn results.applySettingsUpdate 0"},
      {"connect", "The VPN is on(.|\n)*Balloon \"VpnConnection\" is taken down"}}},
    {"AMoveTakesTheSplitTunnellingAndTheDnsServerAlong",
     {{"provider Pango"},
      {kExcludeBrowser},
      {"set splitTunnelingEnabled true"},
      {"set killSwitchEnabled true"},
      {"connect"},
      {"vpn", "not for \"C:.Browser.exe\""},
      {"set splitTunnelingEnabled false"},
      {"set userDnsServer dns.example"},
      {"set userDnsServerEnabled true"},
      {"connect us", "VPN: Off, and all traffic is blocked"},
      {"vpn", "connect to us .*the DNS server dns.example", "Browser"}}},
    {"ACountryThatTheNextProviderHasToo",
     {{"location us", "Your choice is us"},
      {"provider Pango"},
      {"clock +5s"},
      {"location", "Your choice is us"}}},
    {"ALostTunnelThatIsBackBeforeTheUser",
     {{"set killSwitchEnabled true"},
      {"wifi protect connect"},
      {"set dozadIdorederiz.newNetworkRule.notify false"},
      {"wifi join Cafe open"},
      {"clock +5s"},
      {"ui off"},
      {"vpn drop"},
      {"clock +2s"},
      {"clock +2s"},
      {"clock +10s"},
      {"ui on", "", "lost|suspended"}}},
    {"TheSameProviderAgain",
     {{"provider Pango"},
      {"events on"},
      {"provider Pango", "Pango", "Locations"},
      {"features", "AmneziaWG: blocked"}}},
    {"OneStatementCountsAtATime",
     {{"agreements accept RuvuVpnStatement", "is accepted"},
      {"agreements accept PangoVpnStatement", "is accepted"},
      {"agreements", "RuvuVpnStatement .* revoked"}}},
    {"TheLicenceLetsTheConnectionAtTheStartGo",
     {{"set appLaunchConnection.enabled true"},
      {"eula revoke"},
      {"restart"},
      {"status", "Readiness: CheckInProgress"},
      {"eula accept"},
      {"clock +1s"},
      {"status", "VPN: +Connected to(.|\n)*Readiness: Ready"}}},
    {"TheTunnelNeedsANetwork",
     {{"net off"},
      {"connect", "connect: the VPN doesn't connect: Disconnected .NetworkError"},
      {"net on"},
      {"connect"},
      {"net off", "VPN: Reconnecting"},
      {"clock +1h", "", "Attempt|VPN: Disconnected"},
      {"net on"},
      {"clock +2s", "Attempt 1"},
      {"clock +2s", "VPN: Connected"}}},
    {"WhatIsRefusedIsSaid",
     {{"connect"}, {"connect mars", "connect: there is no location .mars."}, {"status", "Connected to"}}},
};

struct VpnStoriesTest : ProductTest, testing::WithParamInterface<Story> {};
INSTANTIATE_TEST_SUITE_P(Stories, VpnStoriesTest, testing::ValuesIn(kStories),
                         [](const auto& story) { return std::string(story.param.name); });

TEST_P(VpnStoriesTest, Holds) {
    Start();
    Run("events on");
    for (const auto& [command, says, never] : GetParam().lines) {
        const std::string said = std::string_view(command) == "restart" ? Restart() : RunLong(command);
        EXPECT_THAT(said, testing::ContainsRegex(says)) << command;
        if (*never) EXPECT_THAT(said, testing::Not(testing::ContainsRegex(never))) << command;
    }
}

}  // namespace
}  // namespace host
