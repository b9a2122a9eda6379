// Tests locations and providers with the whole product.
#include "host/process/installation.h"
#include "host/vpn/vpn_client.h"
#include "testing/product/product_test.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

// The order is alphabetical, and spaces in a city become underscores, as in Frankfurt_am_Main. The
// five entries and the single ultra-reliable one match the counts that the events report below.
constexpr char kLocations[] =
    "de_Frankfurt_am_Main (ultra-reliable)\nfr_Paris\nnl_Amsterdam\nus_Los_Angeles\nus_New_York\n";

// Settles after the start, so the requests made there are answered before a test changes the
// simulation.
struct VpnRequestsTest : ProductTest {
    VpnRequestsTest() {
        Start();
        Settle();
    }
    // Restarts, because locations are requested at the start, and an unchanged list fires no event.
    void RestartWithFailingRegions(const std::string& fate = R"("error": -1610547194)") {  // 0xA0010006
        // The fate is pasted between braces, so callers pass bare JSON members such as "held":
        // true. The file must be written before the restart, because the requests at the start
        // should already meet this fate.
        machine.files().Write(PathIn(kDataFolder, u"vpn.json"), R"({"regionsRequests": {)" + fate + "}}");
        Restart();
    }
    // Change is used only to read: the callback copies the setup and leaves it as it was.
    VpnSetup Simulation() {
        VpnSetup now;
        host().Get<VpnClient>().Change([&](VpnSetup& setup) { now = setup; });
        return now;
    }
};

TEST_F(VpnRequestsTest, ListsLocationsAfterTheLicenseIsAccepted) {
    // The restart matters: the product then starts without an accepted license and has no list to
    // show until it is accepted.
    Run("eula revoke");
    Restart();
    EXPECT_EQ(Run("locations"), "locations: the license agreement isn't accepted\n");
    Run("eula accept");
    EXPECT_EQ(Run("locations"), kLocations);
    // Asking again must give the same list, with no entry lost or doubled.
    EXPECT_EQ(Run("locations"), kLocations);
    // The accented letter in the city is reduced to a plain i in the name of the location.
    Run("vpn servers [{'region':'IS','city':'Reykjav\u00EDk','profiles':['DefaultProfile']}]");
    EXPECT_EQ(Run("locations"), "is_Reykjavik\n");
}

TEST_F(VpnRequestsTest, RepeatsAFailedRequestUntilTheListArrives) {
    const std::string failure = "VPN: The request for Regions failed and will be repeated: can't connect.\n";
    RestartWithFailingRegions();
    Run("events on");
    EXPECT_THAT(Run("status"), HasSubstr("Readiness: InfraError\n"));
    // Moves the clock directly, so that the first failure is caught alone and not together with
    // its repetition.
    machine.clock().Advance(std::chrono::milliseconds(50));
    EXPECT_EQ(Settle(), failure);
    EXPECT_EQ(Run("clock +3s"), failure);
    // The command itself makes another attempt, so its failure is printed before the answer.
    EXPECT_EQ(Run("locations"), failure + "No locations are known yet.\n");

    Run("vpn regionsRequests.error 0");
    // The pauses between attempts have grown by now, so ten minutes are allowed for the next one.
    EXPECT_THAT(Run("clock +10m"), HasSubstr("VPN: Locations: 5.\nVPN: Ultra-reliable locations: 1.\n"));
    EXPECT_THAT(Run("status"), HasSubstr("Readiness: Ready\n"));
}

TEST_F(VpnRequestsTest, RetriesImmediatelyWhenTheInternetReturns) {
    RestartWithFailingRegions();
    Run("net off");
    Run("clock +1s");
    Run("clock +3s");  // the next attempt is over a minute away
    // The error is removed while the product is offline, so the next attempt can succeed. It was
    // due in over a minute, so a list within a second proves that the return of the network caused
    // it.
    Run("vpn regionsRequests.error 0");
    Run("net on");
    Run("events on");
    EXPECT_THAT(Run("clock +1s"), HasSubstr("VPN: Locations: 5.\n"));
}

TEST_F(VpnRequestsTest, ProtectsWifiAfterAServerDidNotRespond) {
    // Held means that the request gets neither an answer nor an error.
    RestartWithFailingRegions(R"("held": true)");
    Run("wifi protect connect");
    Run("vpn regionsRequests.held false");
    Run("wifi join Cafe open");
    Run("clock +5m");
    Run("clock +1s");
    EXPECT_THAT(Run("status"), HasSubstr("Connected to"));
}

TEST_F(VpnRequestsTest, PrefersTheProviderWhoseStatementIsAccepted) {
    EXPECT_THAT(Run("vpn"), testing::StartsWith("The VPN client was told to prefer SdWanGlobal.\n"));
    EXPECT_EQ(Run("provider Pango"), "Pango - source is VpnStatement\n");
    EXPECT_THAT(Run("vpn"), testing::StartsWith("The VPN client was told to prefer Pango.\n"));
    // The accepted statement outlives the restart, so the client is told to prefer Pango again
    // without a new command.
    Restart();
    Settle();
    EXPECT_THAT(Run("vpn"), testing::StartsWith("The VPN client was told to prefer Pango.\n"));
    EXPECT_EQ(Run("provider"), "Pango - source is VpnStatement\n");

    // RuvuVpn is a known choice, but here the regional settings decide, and SdWanGlobal is used
    // instead.
    EXPECT_EQ(Run("provider RuvuVpn"), "SdWanGlobal - source is RegionalSettings\n");
    EXPECT_THAT(Run("vpn"), testing::StartsWith("The VPN client was told to prefer SdWanGlobal.\n"));
    EXPECT_EQ(Run("provider Other"),
              "provider: unknown provider; the choices are SdWanGlobal, SdWanRu, Pango, RuvuVpn\n");
}

TEST_F(VpnRequestsTest, ChangesOnlyTheNamedSettingOfTheSimulation) {
    // Covers numbers, hexadecimal numbers, nested names and null, which clears a setting. The
    // quoted text keeps its 0x1 and its single backslash as they are, so it is neither read as a
    // number nor unescaped.
    for (const char* line : {"vpn connectFailure 11", "vpn knownProblem 4",
                             "vpn endOfLifeText \"0x1 \\ end\"", "vpn featuresRequests.held true",
                             "vpn featuresRequests.refusal 0x80000046", "vpn knownProblem null"})
        EXPECT_THAT(Run(line), HasSubstr("The simulated VPN now has")) << line;
    const VpnSetup setup = Simulation();
    EXPECT_EQ(setup.connectFailure, vesp::ConnectionStateReason::VpnAuthorizationError);
    EXPECT_FALSE(setup.knownProblem);
    EXPECT_EQ(setup.endOfLifeText, "0x1 \\ end");
    EXPECT_TRUE(setup.featuresRequests.held);
    EXPECT_EQ(setup.featuresRequests.refusal, tuva::eInvalidArgument);

    // None of these paths leads to a setting: a member below a number, a name that ends in a dot,
    // and a member of a list.
    for (const char* name : {"nothing", "connectMs.x", "results.", "servers.id"})
        EXPECT_THAT(Run("vpn " + std::string(name) + " 1"), HasSubstr("vpn: unknown setting")) << name;
    // The names are valid but the values don't fit: 0x1FFFFFFFF needs 33 bits, for example, and
    // "[{" is cut off.
    for (const char* line : {"vpn connectMs soon", "vpn connectMs null", "vpn connectMs 0x1FFFFFFFF",
                             "vpn features 1", "vpn servers [{"})
        EXPECT_THAT(Run(line), HasSubstr("vpn: expected a ")) << line;
    // Compares every member with the copy taken before the rejected commands, so a partly applied
    // value would show.
    EXPECT_TRUE(tuva::Equal(tuva::any_struct_t(Simulation()).view(), tuva::any_struct_t(setup).view()));
}

TEST_F(VpnRequestsTest, StopsWhileRequestsAreWaiting) {
    // The first request fails and is to be repeated. Then held replaces the error, so the stop
    // comes while work is still outstanding.
    Run("vpn regionsRequests.error 0xA0010006");
    Run("locations");
    Run("vpn regionsRequests.error 0");
    Run("vpn regionsRequests.held true");
    Run("clock +1s");
    Stop();

    // Written while the product is stopped, so that the new start already finds the providers held
    // back. Without them no provider is chosen, and the client is told nothing.
    machine.files().Write(PathIn(kDataFolder, u"vpn.json"), R"({"providersRequests": {"held": true}})");
    Start();
    EXPECT_EQ(Run("provider"), "The servers haven't sent the available providers yet.\n");
    EXPECT_THAT(Run("vpn"), testing::StartsWith("The VPN client was told nothing yet.\n"));
}

}  // namespace
}  // namespace host
