// Tests the VPN and its settings with the whole product.
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/access_point_authorizer.h"
#include "bl/vpn_features/product_settings.h"
#include "host/process/installation.h"
#include "host/vpn/vpn_client.h"
#include "ostrel/records/bl_settings.h"
#include "testing/product/product_test.h"
#include "winapi/machine/files.h"
#include "winapi/machine/processes.h"

namespace host {
namespace {

using tuva::sOk;

// The host reads the VPN setup from this path when it starts, so a test writes the file before
// `Start`.
constexpr char16_t kSetupFile[] = u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Data\\vpn.json";

// The helpers look their objects up on every call, so a test can use them again after `Restart`
// without keeping a reference.
struct VpnTest : ProductTest {
    void StartWithEvents() {
        Start();
        Run("events on");
    }
    VpnClient& client() { return host().Get<VpnClient>(); }
    // Asks the task manager for the product's profile instead of the VPN settings, so a test sees
    // the effect of `autoRun` and not just its stored value.
    bool StartsWithWindows() {
        ost::cBLSettings product;
        EXPECT_EQ(host().framework->taskManager().GetProfileInfo("Product", product), ost::sOk);
        return product.autoStart != 0;
    }
};

TEST_F(VpnTest, ExplainsWhyItCannotConnect) {
    Start();
    EXPECT_THAT(Run("status"), HasSubstr("VPN:      Disconnected\n"));
    // A second location must follow `via`, so two bare locations give the usage text.
    EXPECT_EQ(Run("connect us nl"), "Usage: connect [LOCATION] [via [LOCATION]]\n");
    EXPECT_EQ(Run("disconnect"), "The VPN is off.\n");
    Run("eula revoke");
    EXPECT_EQ(Run("connect"), "connect: the license agreement isn't accepted\n");
}

TEST_F(VpnTest, ConnectsSwitchesLocationsAndReconnects) {
    StartWithEvents();
    EXPECT_EQ(RunLong("connect"),
              "VPN: Connecting to the optimal location.\nVPN: Connected to de_Frankfurt_am_Main.\n"
              "The VPN is on: Connected to de_Frankfurt_am_Main.\n");
    EXPECT_EQ(Run("connect"), "The VPN is unchanged: Connected to de_Frankfurt_am_Main.\n");

    // No server has the region `xx`, so `ChooseServers` fails, and the refusal comes when the
    // connecting delay ends.
    EXPECT_THAT(Run("connect xx via"), HasSubstr("VPN: The connection is refused (RegionIsNotSupported).\n"));
    // The exit is requested by region only, so its city stays empty and it's shown as `us`. The
    // empty location after `via` selects the setup's optimal proxy server, which is Amsterdam
    // here.
    EXPECT_THAT(RunLong("connect us via"), HasSubstr("VPN: Connecting to us via the optimal location.\n"));
    EXPECT_THAT(Run("status"), HasSubstr("Connected to us via nl_Amsterdam\n"));

    ASSERT_TRUE(client().DropTunnel());
    EXPECT_THAT(Settle(), HasSubstr("VPN: Reconnecting to us via nl_Amsterdam (NetworkError).\n"));
    // Two seconds are enough for the first attempt but don't restore the tunnel. `Disconnect` then
    // cancels the attempt that is planned next.
    EXPECT_EQ(Run("clock +2s"), "VPN: Attempt 1.\n");
    EXPECT_THAT(Run("disconnect"), HasSubstr("VPN: Disconnected.\n"));

    // Connecting must not block the stop.
    EXPECT_EQ(Get<vesp::IVpnConnectionController>()->ConnectAsync({}), sOk);
}

TEST_F(VpnTest, ReadsTheSimulationFromAFile) {
    machine.files().Write(kSetupFile, R"({"connectMs": 0, "connectFailure": 11,
        "featuresRequests": {"refusal": 0xA0010006, "error": "0xA0010007"},
        "endOfLifeText": "0x1F",
        "servers": [{"region": "CH", "id": "ch-brn", "city": "Bern"}]})");
    StartWithEvents();
    // `Change` is used here just to look at the setup under its lock. The type of the field
    // decides how quoted text is read: "0xA0010007" becomes a result, while "0x1F" stays text.
    client().Change([](VpnSetup& setup) {
        EXPECT_EQ(setup.featuresRequests.refusal, tuva::Result(0xA0010006));
        EXPECT_EQ(setup.featuresRequests.error, tuva::Result(0xA0010007));
        EXPECT_EQ(setup.endOfLifeText, "0x1F");
    });
    EXPECT_THAT(Run("locations"), HasSubstr("ch_Bern"));
    // The delay is 0, and the file's `connectFailure` of 11 ends the connection with this reason
    // although the network is there.
    EXPECT_THAT(Run("connect"), HasSubstr("VPN: Disconnected (VpnAuthorizationError).\n"));

    for (const auto& [json, problem] :
         {std::pair("{\n  oops", "vpn.json can't be read: line 2, column 3: "),
          {R"({"servers": [{"region": "DE", "town": 1}]})",
           "vpn.json can't be read: unknown name \"town\"; the choices are region"},
          {R"({"connectMs": "soon"})", "vpn.json can't be read"}}) {
        Stop();
        machine.files().Write(kSetupFile, json);
        EXPECT_THAT([&] { Start(); }, testing::ThrowsMessage<std::runtime_error>(HasSubstr(problem)));
    }
}

TEST_F(VpnTest, StartsTheClientWithItsSettings) {
    Start();
    tuva::VpnClientSettings settings{.serviceHosts = {{"own.example"}}};
    ASSERT_EQ(host().services->SetServiceSettings(tuva::kVpnClientService, tuva::any_struct_t(settings)),
              sOk);
    // The settings given above reach the client at the next start, so the variable must be set
    // before `Restart`.
    InstallVariable(u"UseUpdatableDnsResolverSetting", u"0");  // otherwise the product replaces the hosts
    Restart();
    Settle();
    // `value()` throws if the client was never started, so this line checks the start as well as
    // the host.
    EXPECT_EQ(client().orders().start.value().serviceHosts.at(0).host, "own.example");
}

TEST_F(VpnTest, StoresTheUsersSettingsAndAppliesAutoRun) {
    // Gets the settings object anew for each use, so the lambda also works after `Restart`.
    const auto object = [&] {
        return tuva::Get<vesp::IComponentSettings>(*host().locator, Code(vesp::ProductSettingsClsid));
    };
    const auto held = [&] {
        vesp::ProductSettings settings;
        EXPECT_EQ(object()->GetSettings(settings), sOk);
        return settings;
    };
    Start();
    vesp::ProductSettings settings = held();
    EXPECT_TRUE(settings.autoRun && StartsWithWindows());

    settings.userDnsServer = "dns.example";
    ASSERT_EQ(host().services->SetServiceSettings(u"bl.VpnClientLogic", tuva::any_struct_t(settings)), sOk);
    // Only the DNS server has changed, so the startup profile must not be written. The next
    // change, of `autoRun`, must write it.
    EXPECT_THAT(Traces(), testing::Not(HasSubstr("SetProfileInfo, auto startup")));
    settings.autoRun = false;
    ASSERT_EQ(host().services->SetServiceSettings(u"bl.VpnClientLogic", tuva::any_struct_t(settings)), sOk);
    EXPECT_FALSE(held().autoRun || StartsWithWindows());
    EXPECT_THAT(Traces(), HasSubstr("SetProfileInfo, auto startup = false"));

    Restart();
    // A null pointer is rejected, and the stored settings survive both this call and the restart
    // before it.
    EXPECT_EQ(object()->SetSettings(nullptr), tuva::eInvalidArgument);
    EXPECT_EQ(held().userDnsServer, "dns.example");
    EXPECT_FALSE(StartsWithWindows());

    // The settings are accepted even if the profile can't be written.
    machine.Fail("CreateFileW", {.error = 5});
    settings.autoRun = true;
    EXPECT_EQ(object()->SetSettings(&settings), sOk);
    EXPECT_TRUE(held().autoRun);
}

TEST_F(VpnTest, AuthorizesOnlyProgramsInTheProductsFolder) {
    Start();
    // Adds a process with the given image and asks for access with its process ID.
    const auto authorize = [&](const char16_t* image) {
        return Get<vesp::IAccessPointAuthorizer>()->Authorize(0x1F, machine.processes().Add({image}));
    };
    // The folder is compared without regard to case, and its subfolders count as well.
    for (const auto* image :
         {u"C:\\Program Files\\Product\\qmxui.exe", u"c:\\PROGRAM FILES\\product\\x64\\a.exe"})
        EXPECT_EQ(authorize(image), sOk);
    // Near misses: a folder and a file whose names merely begin like the product's folder, a path
    // that leaves the folder through `..`, and another drive. Comparing the beginning of the text
    // would accept the first three.
    for (const auto* image :
         {u"C:\\Program Files\\Product2\\qmxui.exe", u"C:\\Program Files\\Product.exe",
          u"C:\\Program Files\\Product\\..\\Other\\a.exe", u"D:\\Program Files\\Product\\a.exe"})
        EXPECT_EQ(authorize(image), tuva::eAccessDenied);
    // No process was added with this ID, so there is no image to compare, and access is denied.
    EXPECT_EQ(Get<vesp::IAccessPointAuthorizer>()->Authorize(0x1F, 999'999), tuva::eAccessDenied);
    EXPECT_THAT(Traces(), HasSubstr("Authorize: accessPointId = 0x0000001f, clientPid = 999999"));

    // An empty root must match nothing, so even a program that was accepted above is denied.
    host().environment->Set(u"ProductRoot", u"");
    EXPECT_EQ(authorize(u"C:\\Program Files\\Product\\qmxui.exe"), tuva::eAccessDenied);
}

}  // namespace
}  // namespace host
