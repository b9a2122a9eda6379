// Stories of one user, as console commands and their expected output.
#include "testing/product/product_test.h"

namespace host {
namespace {

// One step of a story: the command is run, and its output is checked against both patterns. The
// members are unpacked by position in the test, so their order matters.
struct Line {
    // Passed to the console as it stands, except for "restart", which the test carries out through
    // the fixture.
    const char* command;
    // May match anywhere in the output. The default is found in every output, so a step such as
    // {"net on"} only moves the story along.
    const char* says = "";   // regular expressions
    // For example, "Attempt|VPN: Disconnected" on "clock +1h" demands that neither appears during
    // an hour without a network.
    const char* never = "";  // empty: none
};
// The steps share one running product, so each builds on what the earlier ones left behind, and
// reordering them changes the story.
struct Story {
    const char* name;
    std::vector<Line> lines;
};
// GoogleTest uses this operator to print a parameter, so a failure shows the story's name instead
// of raw bytes.
std::ostream& operator<<(std::ostream& out, const Story& story) {
    return out << story.name;
}

// The console receives a single backslash in the path. The pattern that looks for this path writes
// a dot in its place, which avoids escaping it again.
constexpr char kExcludeBrowser[] =
    "set splitTunnelingExcludedApps [{'application':'C:\\Browser.exe','enabled':true}]";

// Many stories depend on when the clock moves. In the first, three attempts are needed after the
// drop, so the new location has to wait for the current operation. Three steps of two seconds let
// the attempts run, and the last must not print "VPN: Disconnected", since the switch should
// happen without giving up the tunnel. One more second later the status names us_New_York. Where a
// step sets attemptsNeeded to 500, reconnecting can't succeed soon, which keeps the product in
// that state while the setting changes.
const Story kStories[] = {
    {"SwitchesLocationsAfterTheTunnelIsRestored",
     {{"locations"},
      {"set killSwitchEnabled true"},
      {"vpn attemptsNeeded 3"},
      {"connect de_Frankfurt_am_Main", "The VPN is on: Connected to de_Frankfurt_am_Main"},
      {"vpn drop"},
      {"connect us_New_York",
       "The VPN will switch to us_New_York when the current operation ends: Reconnecting"},
      {"connect", "The VPN will switch to us_New_York when the current operation ends"},
      {"clock +2s"},
      {"clock +2s"},
      {"clock +2s", "", "VPN: Disconnected"},
      {"clock +1s"},
      {"status", "Connected to us_New_York"}}},
    {"RecoversFromAFailedLocationSwitch",
     {{"set killSwitchEnabled true"},
      {"connect"},
      {"vpn results.applySettingsUpdate 0xA0010006"},
      {"connect us", "connect: .*blocked"},
      {"connect", "connect: .*failed"},
      {"vpn results.applySettingsUpdate 0"},
      {"connect", "The VPN is on(.|\n)*Balloon \"VpnConnection\" is taken down"}}},
    {"AppliesChangedSettingsWhenSwitchingLocations",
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
    {"KeepsTheCountryWhenTheNewProviderOffersIt",
     {{"locations"},
      {"location US", "The chosen location is us"},
      {"provider Pango"},
      {"clock +5s"},
      {"location", "The chosen location is us"},
      {"location optimal", "The chosen location is the optimal location"},
      {"connect optimal", "The VPN is on"}}},
    {"RequestsNoLocationsForTheSameProvider",
     {{"provider Pango"},
      {"events on"},
      {"provider Pango", "Pango", "Locations"},
      {"features", "AmneziaWG: blocked"}}},
    {"AcceptsOnlyOneProviderStatementAtATime",
     {{"agreements accept RuvuVpnStatement", "is accepted"},
      {"agreements accept PangoVpnStatement", "is accepted"},
      {"agreements", "RuvuVpnStatement .* revoked"}}},
    {"ConnectsAutomaticallyAfterTheLicenseIsAccepted",
     {{"set appLaunchConnection.enabled true"},
      {"eula revoke"},
      {"restart"},
      {"status", "Readiness: CheckInProgress"},
      {"eula accept"},
      {"clock +1s"},
      {"status", "VPN: +Connected to(.|\n)*Readiness: Ready"}}},
    {"ReconnectsOnlyWhenTheNetworkReturns",
     {{"net off"},
      {"connect", "connect: the VPN can't connect: Disconnected .NetworkError"},
      {"net on"},
      {"connect"},
      {"net off", "VPN: Reconnecting"},
      {"clock +1h", "", "Attempt|VPN: Disconnected"},
      {"net on"},
      {"clock +2s", "Attempt 1"},
      {"clock +2s", "VPN: Connected"}}},
    {"ConnectsAutomaticallyAfterAFailedManualRequest",
     {{"set appLaunchConnection.enabled true"},
      {"net off"},
      {"restart"},
      {"connect", "can't connect"},
      {"net on"},
      {"clock +1h"},
      {"status", "VPN: +Connected to"}}},
    {"DoesNotRetryAFailedConnectionInOpenWifi",
     {{"wifi protect connect"},
      {"vpn connectFailure 2"},
      {"wifi join Cafe open"},
      {"clock +10s", "can't connect to the optimal location: NetworkError"},
      {"vpn connectFailure null"},
      {"clock +1h", "", "VPN|Balloon"},
      {"status", "VPN: +Disconnected"}}},
    {"DecidesOnlyOncePerWifiConnection",
     {{"wifi protect ask"},
      {"wifi join Cafe open", "Question"},
      {"answer ignore"},
      {"wifi protect off"},
      {"wifi protect connect", "", "VPN|Question"}}},
    {"TurnsTheKillSwitchOnWhileOffline",
     {{"locations"},
      {"connect us"},
      {"net off"},
      {"clock +1m"},
      {"set killSwitchEnabled true"},
      {"clock +1m", "", "VPN"},
      {"net on"},
      {"clock +10s", "VPN: Connected"},
      {"status", "Connected to us"},
      {"vpn", "the kill switch"}}},
    {"TurnsTheKillSwitchOffWhileOffline",
     {{"locations"},
      {"set killSwitchEnabled true"},
      {"connect us"},
      {"net off"},
      {"clock +1m"},
      {"set killSwitchEnabled false"},
      {"clock +1m", "", "VPN"},
      {"vpn attemptsNeeded 500"},
      {"net on"},
      {"clock +1s"},
      {"status", "Connected to us"},
      {"vpn", "", "the kill switch"}}},
    {"TurnsTheKillSwitchOffWhenTheLocationIsUnavailable",
     {{"locations"},
      {"set killSwitchEnabled true"},
      {"connect us"},
      {"vpn servers [{'region':'FR','city':'Paris','profiles':['DefaultProfile']}]"},
      {"locations", "fr_Paris", "us_"},
      {"set killSwitchEnabled false", "", "VPN: Disc"},
      {"net off"},
      {"net on", "", "VPN: Disconnected"},
      {"clock +2s"},
      {"clock +2s", "VPN: Connected"},
      {"set killSwitchEnabled true"},
      {"vpn attemptsNeeded 500"},
      {"vpn attemptsAllowed 600"},
      {"vpn drop", "Internet traffic is suspended"},
      {"set killSwitchEnabled false", "disconnected from us"},
      {"status", "VPN: +Disconnected"}}},
    {"TurnsTheKillSwitchOnWhileTheLicenseIsRevoked",
     {{"connect"},
      {"eula revoke"},
      {"set killSwitchEnabled true"},
      {"eula accept"},
      {"clock +1s"},
      {"vpn drop", "Internet traffic is suspended"}}},
    {"ReportsTheFailureOfARepeatedRequest",
     {{"locations"},
      {"connect us"},
      {"vpn connectFailure 2"},
      {"set killSwitchEnabled true"},
      {"connect us", "connect: the VPN can't connect"}}},
    {"ForgetsTheLocationWhenTheNewProviderOffersNone",
     {{"vpn servers []"},
      {"connect us", "RegionIsNotSupported"},  // clears the product's list
      {"location us", "The chosen location is us"},
      {"provider Pango"},
      {"location", "The chosen location is the optimal location"}}},
    {"ExplainsWhyAConnectionIsRejected",
     {{"connect"}, {"connect mars", "connect: unknown location .mars."}, {"status", "Connected to"}}},
};

// ProductTest is already a fixture, so only the parameter interface is added. TestWithParam would
// bring in a second testing::Test base.
struct VpnStoriesTest : ProductTest, testing::WithParamInterface<Story> {};
// The name becomes part of the test's name, so it must be unique and consist of letters and
// digits. The story RecoversFromAFailedLocationSwitch can then be selected by that name in a
// filter.
INSTANTIATE_TEST_SUITE_P(Stories, VpnStoriesTest, testing::ValuesIn(kStories),
                         [](const auto& story) { return std::string(story.param.name); });

// Each story runs as a test of its own with a newly started product, so nothing carries over from
// one story to the next.
TEST_P(VpnStoriesTest, PrintsTheExpectedOutput) {
    Start();
    // Events have to be on before the first step, since many patterns look for lines such as "VPN:
    // Connected" that appear while the clock moves.
    Run("events on");
    for (const auto& [command, says, never] : GetParam().lines) {
        // The string_view compares the characters; comparing the pointers would not. RunLong is
        // used for every other command, so a step that connects needs no special mark.
        const std::string said = std::string_view(command) == "restart" ? Restart() : RunLong(command);
        // Adds the command to the message, because all steps fail at this same line. The story
        // goes on after a failure, so later mismatches may only be consequences of the first.
        EXPECT_THAT(said, testing::ContainsRegex(says)) << command;
        // An empty pattern is found in every output, so checking it would fail each step that
        // forbids nothing.
        if (*never) EXPECT_THAT(said, testing::Not(testing::ContainsRegex(never))) << command;
    }
}

}  // namespace
}  // namespace host
