// Tests settings, providers, the kill switch, and balloons with the whole product.
#include "application_binding.h"
#include "bl/vpn/connection_actions.h"
#include "bl/vpn/tunnel_settings.h"
#include "host/process/installation.h"
#include "host/vpn/vpn_client.h"
#include "ostrel/records/schedule.h"
#include "testing/product/product_test.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/system.h"

namespace host {
namespace {

using testing::AllOf;
using testing::Not;

// Tests cut the output after the last occurrence of this line, so that their checks see only the
// balloons that follow it.
constexpr char kTakenDown[] = "Balloon \"VpnConnection\" is taken down.\n";

// Leaves the start to the test, so that the machine can be prepared first.
struct VpnWithoutProviderTest : ProductTest {
    // Also returns the output until the tunnel is up.
    std::string RunAndWait(std::string_view line) {
        // Connecting takes simulated time, so the extra second is needed to see the line about the
        // finished connection.
        const std::string said = RunLong(line);
        return said + Run("clock +1s");
    }
    // Collects the features blocked for exactly this reason, each with its colon, such as
    // "DNS:KillSwitch:". Features blocked for more than one reason don't match and are left out.
    std::string Blocked() {
        std::istringstream lines(Run("features"));
        std::string names;
        for (std::string line; std::getline(lines, line);)
            if (line.ends_with(": blocked (BlockedByVpnProvider)"))
                names += line.substr(0, line.find(':') + 1);
        return names;
    }
    // After the next start, the servers send no providers.
    void HoldProviders() {
        // Replaces the whole vpn.json. The file is read before the start, so a running product
        // notices nothing until Start or Restart.
        machine.files().Write(PathIn(kDataFolder, u"vpn.json"), R"({"providersRequests": {"held": true}})");
    }
};

struct VpnConnectionTest : VpnWithoutProviderTest {
    VpnConnectionTest() {
        Start();
        Settle();
        // Makes the output of later commands include events, on which the checks of this fixture's
        // tests rely.
        Run("events on");
    }
    // Schedules a service restart in one minute, as an update would.
    void ScheduleRestart() {
        ost::ITaskManager& tasks = host().framework->taskManager();
        ost::ITaskScheduler* const scheduler = tasks.GetService("scheduler");
        ost::ScheduleSettings schedule;
        schedule.periodMinutes = 1;
        EXPECT_EQ(scheduler->Set(ost::MessageClass::Schedules, 0x7E2954AD, schedule), ost::sOk);
        // The service is released after use. EXPECT_EQ above doesn't end the function, so this
        // also runs if the schedule can't be set.
        tasks.ReleaseService(scheduler);
    }
};

TEST_F(VpnConnectionTest, SwitchesLocationsAndRejectsUnknownOnes) {
    EXPECT_THAT(RunAndWait("connect"),
                AllOf(HasSubstr("VPN: Connecting to the optimal location.\n"),
                      HasSubstr("VPN: Connected to de_Frankfurt_am_Main.\n"), Not(HasSubstr("Balloon"))));
    Run("locations");
    EXPECT_THAT(RunAndWait("connect us_New_York"), HasSubstr("VPN: Connected to us_New_York.\n"));
    // The client gets its own ID for the place: us_New_York on the console is us-nyc in the order.
    EXPECT_THAT(
        Run("vpn"),
        testing::StartsWith(
            "The VPN client was told to prefer SdWanGlobal, and to connect to us-nyc with the protocol "
            "Wireguard, the locale en-US.\n"));

    // xx_City isn't turned down as an unknown name, as "foo" is in a later test, so this refusal
    // comes from the attempt to connect. The status below shows that the earlier connection is
    // kept.
    EXPECT_THAT(
        Run("connect xx_City"),
        HasSubstr(
            "Balloon 0x300d0 \"VpnConnection\" (can't connect to xx_City: RegionIsNotSupported) pops up.\n"));
    EXPECT_THAT(Run("status"), HasSubstr("Connected to us_New_York"));
}

TEST_F(VpnConnectionTest, BlocksTrafficWithTheKillSwitchWhileReconnecting) {
    // Nothing has been connected yet, so there is no tunnel to drop.
    EXPECT_EQ(Run("vpn drop"), "vpn: there is no tunnel\n");
    Run("locations");
    RunAndWait("connect us_New_York");
    // Turning the kill switch on rebuilds the tunnel, hence a disconnection and a new connection
    // to the same place.
    EXPECT_THAT(RunAndWait("set killSwitchEnabled true"),
                AllOf(HasSubstr("VPN: Disconnected.\n"), HasSubstr("VPN: Connected to us_New_York.\n")));
    EXPECT_THAT(Run("vpn"), AllOf(HasSubstr("us-nyc"), HasSubstr("the kill switch")));

    const std::string drop = Run("vpn drop");
    EXPECT_THAT(drop, HasSubstr("VPN: Reconnecting to us_New_York (NetworkError).\n"));
    EXPECT_THAT(
        drop.substr(drop.rfind(kTakenDown)),
        AllOf(
            HasSubstr("0x300cf \"VpnConnection\" (lost us_New_York, reconnecting: NetworkError) pops up.\n"),
            HasSubstr("0x300e0 \"VpnConnection\" (Internet traffic is suspended) pops up.\n")));
    // The reconnection takes simulated time. Only the output of the second step is kept, because
    // the balloon about the restored connection is expected there.
    Run("clock +2s");
    const std::string back = Run("clock +2s");
    EXPECT_THAT(back.substr(back.rfind(kTakenDown)),
                HasSubstr("Balloon 0x400ce \"VpnConnection\" (connected to us_New_York) pops up.\n"));

    // With the kill switch on, a connection that doesn't come about leaves the traffic blocked.
    // The next check shows that the order for fr still reached the client.
    EXPECT_THAT(RunAndWait("connect fr"), HasSubstr("VPN: Off, and all traffic is blocked.\n"));
    EXPECT_THAT(Run("vpn"), HasSubstr("connect to fr with"));
}

TEST_F(VpnConnectionTest, EnablesFeaturesDependingOnTheProvider) {
    // The initial provider blocks five features. Pango unblocks them and blocks AmneziaWG instead.
    EXPECT_EQ(Blocked(), "AntiBanner:AntiTracking:DNS:InfraProfiles:ProxyLocations:");
    EXPECT_THAT(Run("features"), HasSubstr("KillSwitch: enabled\n"));
    Run("provider Pango");
    EXPECT_EQ(Blocked(), "AmneziaWG:");

    // These settings must be in place before connecting, as most settings of the tunnel apply only
    // from the next connection on. The list of locations comes last, so that the route can be
    // checked by name.
    for (const char* line :
         {"set antiBannerEnabled true", "set userDnsServerEnabled true", "set userDnsServer dns.example",
          "flag vesp.bl.WgMtuSize 1400", "set splitTunnelingEnabled true",
          "set splitTunnelingExcludedApps [{'application':'C:\\a.exe','enabled':true}]", "locations"})
        Run(line);
    EXPECT_THAT(RunAndWait("connect us via nl"), HasSubstr("VPN: Connected to us via nl.\n"));
    EXPECT_THAT(Run("vpn"),
                HasSubstr("connect to us via nl with the protocol Wireguard, the locale en-US, the DNS "
                          "server dns.example, the MTU 1400, ad-block, not for \"C:\\a.exe\".\n"));
}

TEST_F(VpnConnectionTest, AppliesTheKillSwitchBeforeTheServersRespond) {
    Run("set killSwitchEnabled true");
    // Set up after the kill switch is saved, so that the restarted product knows the setting but
    // gets no providers from the servers.
    HoldProviders();
    Restart();
    RunAndWait("connect");
    EXPECT_THAT(Run("vpn"), HasSubstr("Wireguard, the locale en-US, the kill switch.\n"));
}

TEST_F(VpnWithoutProviderTest, UsesTheProviderWithTheAcceptedStatementUntilTheServersRespond) {
    HoldProviders();
    Start();
    // No feature is enabled while the provider is undecided.
    EXPECT_THAT(Run("features"), Not(HasSubstr("enabled")));
    RunAndWait("connect");
    EXPECT_THAT(Run("status"), HasSubstr("Connected to"));
    Run("provider Pango");
    EXPECT_EQ(Blocked(), "AmneziaWG:");
    Restart();
    // The accepted statement outlasts the restart, so Pango's features apply although the servers
    // still send nothing.
    EXPECT_EQ(Blocked(), "AmneziaWG:");
}

TEST_F(VpnWithoutProviderTest, UsesTheDefaultWhenADisabledProviderCancelsTheRequest) {
    HoldProviders();
    Start();
    RunAndWait("connect");
    // The reported problem and the dropped tunnel come before the clock moves, so the client tries
    // to reconnect while the problem exists.
    for (const char* line : {"vpn knownProblem 4", "vpn drop", "clock +5s"}) Run(line);
    // An enabled feature shows that a provider has been settled on, although the list from the
    // servers is still held back.
    EXPECT_THAT(Run("features"), HasSubstr("KillSwitch: enabled\n"));
}

TEST_F(VpnConnectionTest, ChangesOnlyTheNamedSetting) {
    EXPECT_EQ(Run("set location.profile Streaming"), "location.profile = \"Streaming\"\n");
    EXPECT_EQ(Run("set location.location us"), "location.location = \"us\"\n");
    // Uses the form in which settings are printed, with every member of the record, so the same
    // text serves as input and as expected output.
    const std::string apps = "[{'application':'C:\\a.exe','enabled':true,'reserved':false}]";
    EXPECT_EQ(Run("set splitTunnelingIncludedApps " + apps), "splitTunnelingIncludedApps = " + apps + "\n");
    Restart();
    // Kept as the reference for the end of the test, where it must come out unchanged after all
    // the failed commands.
    const std::string all = Run("set");
    EXPECT_THAT(
        all,
        HasSubstr(
            "location.location = \"us\"\nlocation.proxyLocation = null\nlocation.profile = \"Streaming\"\n"));

    // Needed for the rejections below: as long as no locations are known, an unknown name goes
    // through unchecked.
    Run("locations");
    for (const auto& [line, answer] :
         {std::pair("set nothing 1", "set: unknown setting \"nothing\"\n"),
          {"set killSwitchEnabled maybe", "set: expected true or false\n"},
          {"set protocol 7", "set: the choices are 0 (the client's choice), 3 (Wireguard), 4 (AmneziaWG)\n"},
          {"set appLaunchConnection.location foo",
           "set: unknown location \"foo\"; the choices are de_Frankfurt"},
          {"location us_New", "location: unknown location \"us_New\"; the choices are de_Frankfurt"},
          {"connect foo", "connect: unknown location \"foo\"; the choices are de_Frankfurt"}})
        EXPECT_THAT(Run(line), HasSubstr(answer)) << line;
    // Makes opening files fail with "access denied", so the setting can't be saved.
    machine.Fail("CreateFileW", {.error = 5});
    EXPECT_THAT(Run("set killSwitchEnabled true"), HasSubstr("set: this change can't be saved"));
    EXPECT_EQ(Run("set"), all);
}

TEST_F(VpnConnectionTest, RequiresThePasswordToChangeSettings) {
    Run("password set anna secret");
    Run("set killSwitchEnabled true");
    // The command waits for an answer after asking for the password. Its result therefore appears
    // in the output of "refuse" or "answer", not of "set".
    EXPECT_THAT(Run("refuse"), HasSubstr("set: this isn't allowed, or only with the right password\n"));
    EXPECT_THAT(Run("set"), HasSubstr("killSwitchEnabled = false\n"));
    Run("set killSwitchEnabled true");
    EXPECT_THAT(Run("answer anna secret"), HasSubstr("killSwitchEnabled = true\n"));
}

TEST_F(VpnConnectionTest, PostponesTheServiceRestartUntilDisconnected) {
    struct Listener final : tuva::Implements<vesp::IActionDecidersOnVpnConnectionEvents> {
        tuva::result_t OnVpnDisconnectedChanged(bool off) override {
            // The comma operator records the event first and then returns sOk. A minus stands for
            // disconnected, a plus for anything else.
            return heard += off ? '-' : '+', tuva::sOk;
        }
        std::string heard;
    };
    const auto listener = tuva::Make<Listener>();
    ASSERT_EQ(
        Get<tuva::ISubscriptionTo<vesp::IActionDecidersOnVpnConnectionEvents>>()->Subscribe(listener.get()),
        tuva::sOk);
    // Counts matching traces written after this point. The length is taken when the lambda is
    // created, so traces from the start of the product don't count.
    const auto invalidations = [this, before = Traces().size()] {
        const std::string traces = Traces();
        int count = 0;
        for (auto at = before; (at = traces.find("ProxyDetector: invalidate cache", at + 1)) != traces.npos;)
            ++count;
        return count;
    };
    RunAndWait("connect");
    ScheduleRestart();
    Run("vpn drop");
    // Ten minutes are well past the period of one minute, so the restart is due, yet it must not
    // happen while the VPN is in use.
    Run("clock +10m");
    Run("clock +2s");
    EXPECT_EQ(host().serviceControl->afterStop(), ServiceControl::AfterStop::Nothing);
    EXPECT_THAT(Traces(), HasSubstr("Suppress restart the service"));
    EXPECT_EQ(invalidations(), 2);

    Run("disconnect");
    // Four events during the connection and the drop report that the VPN isn't off, and only the
    // last one reports the disconnection.
    EXPECT_EQ(listener->heard, "++++-");
    EXPECT_EQ(invalidations(), 3);
    // One second more than the period, so that the schedule comes due once more, now without a
    // connection to hold the restart back.
    Run("clock +61s");
    EXPECT_EQ(host().serviceControl->afterStop(), ServiceControl::AfterStop::Restart);
}

TEST_F(VpnConnectionTest, LoadsTheTunnelLibraryOnWindows10AndLater) {
    const std::u16string library = PathIn(kProductFolder, u"vpn_tunnel_protocol_1.dll");
    // Version 6.3 is Windows 8.1, where the connection must do without the library.
    machine.facts().SetVersion(6, 3, 9600);
    Restart();
    RunAndWait("connect");
    EXPECT_EQ(machine.modules().Loads(library), 0);

    machine.facts().SetVersion(10, 0, 19045);
    Restart();
    // Only loads whose path contains this text fail, so other libraries still load.
    machine.Fail("LoadLibraryW", {.error = 2, .about = "vpn_tunnel"});
    RunAndWait("connect");
    EXPECT_THAT(Traces(), HasSubstr("vpn_tunnel_protocol_1.dll not loaded, error: 2"));
    // A library that can't be loaded doesn't prevent the connection.
    EXPECT_THAT(Run("status"), HasSubstr("Connected to"));
    Run("connect");
    Run("connect");
    // Three connects since the last restart leave the count at one, so the product doesn't load
    // the library for each connection.
    EXPECT_EQ(machine.modules().Loads(library), 1);
}

TEST_F(VpnConnectionTest, SupportsSplitTunnelingIfApplicationsCanBeBound) {
    EXPECT_EQ(Get<vesp::ISplitTunnelingSupportState>()->IsSplitTunnelingSupported(), tuva::sOk);
    // The flag is changed while the product runs. The answer must follow at once, from sOk to
    // sFalse, so it may not be kept from the first call.
    host().Get<vpn::ApplicationBinding>().canBind = false;
    EXPECT_EQ(Get<vesp::ISplitTunnelingSupportState>()->IsSplitTunnelingSupported(), tuva::sFalse);
}

}  // namespace
}  // namespace host
