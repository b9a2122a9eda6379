// Tests Wi-Fi protection, also with the partner suite.
#include "bl/vpn/connection_names.h"
#include "bl/vpn/vpn_connection.h"
#include "host/partner/installation.h"
#include "host/process/installation.h"
#include "testing/product/product_test.h"
#include "tuva/windows/environment.h"
#include "winapi/machine/files.h"
#include "winapi/machine/network.h"
#include "winapi/machine/wlan.h"

namespace host {
namespace {

using namespace std::literals;
using testing::AllOf;
using testing::Not;

// An open network is described as having "no strong password", because the product gives the same
// reason for a missing and a weak one.
constexpr char kQuestion[] =
    "Question: Start the VPN in Cafe, which is insecure (no strong password)? (answer start|ignore "
    "[remember])\n";
const auto kAsks = HasSubstr(kQuestion);
// Looks for the bare word, so it also rules out "Question withdrawn" and questions about other
// networks.
const auto kAsksNothing = Not(HasSubstr("Question"));

struct WifiProtectionTest : ProductTest {
    // Asks the product's controller directly, so tests can check the connection and what triggered
    // it without relying on printed text.
    vesp::ConnectionInfo Vpn() {
        vesp::ConnectionInfo info;
        tuva::Check(Get<vesp::IVpnConnectionController>()->GetConnectionInfo(info));
        return info;
    }
};

// Follows one answer through its whole life: asked, given with "remember", saved across a restart,
// and then used without asking.
TEST_F(WifiProtectionTest, AsksInAnInsecureNetworkAndRemembersTheAnswer) {
    Start();
    // "events on" makes the console print news such as "Cafe is connected" and "VPN: Connecting"
    // in the output of later commands.
    for (const char* line : {"agreements accept Zeph", "agreements accept Marketing", "events on"}) Run(line);
    EXPECT_THAT(Run("status"), HasSubstr("Wi-Fi:    Protection is stopped by settings\n"));
    EXPECT_THAT(Run("wifi protect ask"), HasSubstr("Protection is running.\n"));
    EXPECT_THAT(Run("wifi join Cafe open"), AllOf(HasSubstr("Cafe is connected: Public, insecure"), kAsks));
    // An answer that doesn't fit leaves the question open, so the next line can still answer it.
    EXPECT_EQ(Run("answer maybe"), "answer: this question expects: answer start|ignore [remember]\n");
    EXPECT_THAT(Run("answer start remember"), HasSubstr("VPN: Connecting to the optimal location.\n"));
    // The connection stays at "Connecting" until the machine's clock moves on.
    EXPECT_THAT(Run("clock +1s"),
                AllOf(HasSubstr("VPN: Connected to "),
                      testing::ContainsRegex("Balloon 0x400c9 .* insecure network Cafe\\) pops up")));
    EXPECT_EQ(GetName(Vpn().scenario), "UserDecisionOnWiFiNetworkWithoutPassword");
    // Ends both the VPN and the Wi-Fi connection, so that after the restart only the saved answer
    // can bring the VPN back.
    Run("disconnect");
    Run("wifi leave");

    Restart();
    EXPECT_THAT(Run("wifi join Cafe open"), kAsksNothing);
    // The balloon now speaks of a remembered network, and the scenario below changes with it: the
    // rule saved for Cafe started the VPN, not a new decision.
    EXPECT_THAT(Run("clock +1s"),
                testing::ContainsRegex("Balloon 0x400dc .* remembered network Cafe\\) pops up"));
    EXPECT_EQ(GetName(Vpn().scenario), "AutostartOnUserDefinedWiFiNetwork");

    Run("clock +25h");  // statistics are sent once a day
    // The character class accepts any run of backslashes, quotes and colons, so the match doesn't
    // depend on how deeply the JSON is escaped.
    EXPECT_THAT(Run("statistics"), testing::ContainsRegex("VPNConnection.*trigger[\\\\\":]+WiFi"));
}

// With "notify", an insecure network brings a balloon but no question, and the balloon goes away
// with the network.
TEST_F(WifiProtectionTest, WarnsWhileConnectedToAnInsecureNetwork) {
    Start();
    Run("wifi protect notify");
    // Compares the whole output, which also proves that a secure network brings no balloon.
    EXPECT_EQ(Run("wifi join Home wpa2 Tr0ub4dor3"), "Home: Public, secure.\n");
    EXPECT_THAT(Run("wifi join Bar open"),
                HasSubstr("Balloon 0x30065 \"InsecureWiFi\" (Bar is insecure) pops up.\n"));
    EXPECT_THAT(Run("wifi leave"), HasSubstr("Balloon \"InsecureWiFi\" is taken down.\n"));

    Run("password set anna secret");
    // Once a password is set, turning protection off needs it. The refusal that follows must leave
    // protection running.
    EXPECT_THAT(Run("wifi protect off"), HasSubstr("Prompt: "));
    Run("refuse");
    EXPECT_THAT(Run("status"), HasSubstr("Protection is running\n"));
    Run("wifi protect off");
    EXPECT_THAT(Run("answer anna secret"), HasSubstr("Protection is stopped by settings.\n"));
}

// Goes through the ways a question can end without an answer: refused, withdrawn when the network
// goes, or cut off by a restart. None of them may start the VPN.
TEST_F(WifiProtectionTest, NeverConnectsWithoutAnAnswer) {
    Start();
    Run("wifi protect ask");
    Run("wifi join Cafe open");
    EXPECT_EQ(Run("refuse"), "");
    Run("wifi leave");
    // A refusal isn't remembered, so the same network raises the question again on the next
    // connection.
    EXPECT_THAT(Run("wifi join Cafe open"), kAsks);
    EXPECT_THAT(Run("wifi leave"), HasSubstr("Question withdrawn: Start the VPN in Cafe"));
    EXPECT_EQ(Run("answer start"), "answer: no question is open\n");
    EXPECT_THAT(Run("wifi join Cafe open"), kAsks);
    EXPECT_FALSE(Vpn().connectionCreated);
    // Cafe is still connected across the restart, so the product has to ask again.
    EXPECT_THAT(Restart() + Settle(), kAsks);
    EXPECT_FALSE(Vpn().connectionCreated);
}

TEST_F(WifiProtectionTest, RequiresThePasswordToIgnoreANetworkPermanently) {
    constexpr char kPrompt[] = "Prompt: To change settings";
    Start();
    Run("wifi protect ask");
    Run("password set anna secret");
    Run("wifi join Cafe open");
    // Ignoring once changes no settings, so it needs no password even though one is set.
    EXPECT_EQ(Run("answer ignore"), "");
    Run("wifi leave");
    Run("wifi join Cafe open");
    EXPECT_THAT(Run("answer ignore remember"), HasSubstr(kPrompt));
    // The refused prompt leaves the question open, which is why the same answer can be given again
    // below.
    EXPECT_EQ(Run("refuse"), "answer: this isn't allowed, or only with the right password\n");

    // If the network changes during the prompt, the approved answer is dropped.
    Run("answer ignore remember");
    Run("wifi leave");
    Run("wifi join Bar open");
    // The password is right, but it approved an answer for Cafe, whose question went away with the
    // network. The approval must not pass to the question about Bar.
    EXPECT_EQ(Run("answer anna secret"), "answer: the question is no longer open\n");
    // No new prompt appears, as the right password was given just before. This time the answer is
    // saved, so Bar stays quiet below while Cafe still asks.
    EXPECT_EQ(Run("answer ignore remember"), "");
    Run("wifi leave");
    EXPECT_THAT(Run("wifi join Bar open"), kAsksNothing);
    EXPECT_THAT(Run("wifi join Cafe open"), kAsks);
    Run("clock +5m");
    // Remembering "start" doesn't end any protection, so SwitchesOff is false and no prompt
    // appears.
    EXPECT_THAT(Run("answer start remember"), Not(HasSubstr(kPrompt)));
}

TEST_F(WifiProtectionTest, EscapesControlCharactersInNetworkNames) {
    // The sv suffix keeps the zero byte; as a plain C string the name would end after "A".
    constexpr auto kName = "A\0\x1B[2J\nforged"sv;
    constexpr char kPrinted[] = "A\\x00\\x1b[2J\\x0aforged";
    Start();
    Run("wifi protect ask");
    // Joins on the machine itself, so the raw bytes reach the adapter without passing through a
    // command line. WPA makes the network insecure despite its strong key, so the question
    // appears.
    machine.network().wlan().Join(kName, winapi::WlanSecurity::Wpa, "Tr0ub4dor3");
    EXPECT_THAT(Settle(), HasSubstr(kPrinted));
    Run("answer ignore remember");
    EXPECT_THAT(Restart() + Settle(), kAsksNothing);
    EXPECT_THAT(Run("set"), HasSubstr(kPrinted));
    // An unescaped line feed before "forged" would let the name write a trace line of its own.
    EXPECT_EQ(Traces().find("\nforged"), std::string::npos);
}

// The suite's ban outranks the user's own setting: "ask" stays set but has no effect until the
// suite stops.
TEST_F(WifiProtectionTest, StopsWhileTheSuiteForbidsProtection) {
    Start();
    Run("wifi protect ask");
    Run("products add Hux");
    Run("partner wifi off");
    EXPECT_THAT(Run("status"), HasSubstr("Protection is stopped by other product\n"));
    EXPECT_THAT(Run("wifi join Cafe open"), kAsksNothing);
    EXPECT_THAT(Restart() + Settle(), kAsksNothing);
    // Cafe has been connected all along, so lifting the ban is enough to raise the question,
    // without a new connection.
    EXPECT_THAT(Run("partner stop"), kAsks);
    EXPECT_EQ(Run("partner connect"), "partner: the suite isn't connected\n");
}

TEST_F(WifiProtectionTest, ConnectsAndDisconnectsForTheSuite) {
    partner::Install(world, vx_product::id::Hux);
    Start();
    EXPECT_THAT(RunLong("partner connect us"), HasSubstr("The partner suite is notified: \"connected, us\".\n"
                                                         "The VPN is on.\n"));
    EXPECT_EQ(Vpn().scenario, vesp::ConnectionScenario::StartFromOtherProduct);
    // Without a region, the request is already met by the running connection. Naming another
    // region, as with "de" below, does switch it.
    EXPECT_EQ(RunLong("partner connect"), "The product doesn't start a new connection.\n");
    EXPECT_EQ(RunLong("partner connect fr"), "partner: the region isn't available\n");
    EXPECT_THAT(RunLong("partner connect de"), HasSubstr("\"connected, de\".\nThe VPN is on.\n"));
    EXPECT_THAT(RunLong("partner disconnect"), HasSubstr("The partner suite is notified: \"disconnected\".\n"
                                                         "The VPN is off.\n"));
    EXPECT_TRUE(IsDisconnected(Vpn().state));
}

struct Story {
    const char* name;
    std::vector<const char*> commands;
    // Only the last command's output is matched; what earlier commands print is dropped.
    testing::Matcher<std::string> end;  // expected output of the last command
};

struct WifiStories : WifiProtectionTest, testing::WithParamInterface<Story> {
    WifiStories() {
        // The prefix of the name is a switch, not just a label: a story called "Suite..." runs
        // with the partner suite installed. The constructor does this before the test body starts
        // the product.
        if (std::string_view(GetParam().name).starts_with("Suite")) {
            partner::Install(world, vx_product::id::Hux);
            InstallVariable(u"HuxRemoteAuthorizationData", u"x");  // so the suite never connects
        }
    }
    // Adds two words to the console's commands: "restart", and "damage", which overwrites the list
    // of popular names. Everything else goes to the console.
    std::string Live(std::string_view command) {
        if (command == "restart") return Restart() + Settle();
        if (command != "damage") return Run(command);
        // 100 bytes can't be a whole number of 16-byte digests (6 make 96, 7 make 112), so the
        // list counts as damaged.
        machine.files().Write(tuva::GetEnvironmentString(host().environment.get(), u"%PopSSIDFile%"),
                              std::string(100, 'x'));
        return {};
    }
};

TEST_P(WifiStories, PrintsTheExpectedOutput) {
    Start();
    std::string said;
    for (const char* command : GetParam().commands) said = Live(command);
    EXPECT_THAT(said, GetParam().end);
}

const auto kConnects = HasSubstr("VPN: Connecting");
// The two stories about the delay belong together: the first proves that the product holds back
// while it knows nothing from the suite, the second that 30 more seconds end the wait. In the last
// story the general setting is "notify", so the question can only come from the rule for Home. Its
// key is strong, which leaves the public network as the reason.
const Story kStories[] = {
    {"AsksWhenTheListOfNamesIsDamaged",
     {"wifi protect ask", "damage", "restart", "wifi join Cafe open"},
     kAsks},
    {"ReportsADamagedListOfNames", {"damage", "restart"}, HasSubstr("popular Wi-Fi names is damaged")},
    {"SuiteDelaysTheConnection",
     {"wifi protect connect", "restart", "events on", "clock +5s", "wifi join Cafe open"},
     Not(kConnects)},
    {"SuiteDelaysTheConnectionOnlyBriefly",
     {"wifi protect connect", "restart", "events on", "clock +5s", "wifi join Cafe open", "clock +30s"},
     kConnects},
    {"AsksInANetworkWithItsOwnRule",
     {"wifi protect notify", "set dozadIdorederiz.knownNetworks [{'ssid':'Home','action':{'action':2}}]",
      "wifi join Home wpa2 Tr0ub4dor3"},
     HasSubstr("Start the VPN in Home, which is insecure (open to the public)?")},
};
// Story names become part of the test names, so they must be unique and made of letters, digits or
// underscores.
INSTANTIATE_TEST_SUITE_P(All, WifiStories, testing::ValuesIn(kStories),
                         [](const auto& story) { return story.param.name; });

}  // namespace
}  // namespace host
