/*
 * Exercises the upgrade from end to end: a test fills an installation with settings and stored
 * data, schedules the upgrade with the upgrade command, restarts so that the upgraders run during
 * the start, and compares what survives. The cases cover a normal upgrade, choices made through
 * commands, settings that are too old, and disk failures part way. The expected notices repeat the
 * words and the order of the upgrader tables in upgrade.cpp, so both must change together.
 */
#include "bl/vpn_features/product_settings.h"
#include "settings_fixture.h"
#include "tuva/host/storage_tree.h"
#include "winapi/machine/registry.h"

namespace host {
namespace {

using testing::Not;
using tuva::storage::OpenNode;

constexpr char16_t kVpn[] = u"bl.VpnClientLogic";
constexpr char16_t kUsers[] = u"HKLM\\Software\\NorvaneLab\\QMX21.26\\data\\bl.SystemUserIdProvider";
// Notices in the order in which the upgraders run: storage, then settings, then the product. The
// last line stays open, because the tests append either "done." or "failed: " with a reason.
const std::string kUpgraders =
    "Upgrade of the stored values (0x3e891a71): done.\n"
    "Upgrade of the bundle (0x29e954bf): done.\n"
    "Upgrade of the user numbers (0x0b121920): done.\n"
    "Upgrade of the VPN settings (0xea393e2a): done.\n"
    "Upgrade of the proxy settings (0xf6546eaf): done.\n"
    "Upgrade of the agreements' settings (0x98010b85): done.\n"
    "Upgrade of the notification settings (0xbaa75ee6): done.\n"
    "Upgrade of the disk space settings (0x7b198b8b): done.\n"
    "Upgrade of the product's settings (0xedda2305): ";

struct UpgradeTest : SettingsFixture {
    // Opens one fixed node in the component's area, so that a value written before the upgrade can
    // be looked up in the same place afterwards.
    tuva::InterfacePtr<tuva::IStorage> Node(std::uint32_t component) {
        tuva::InterfacePtr<tuva::IPersistentStorage> area;
        tuva::Check(host().storages->Open(tuva::ClassId{component}, area));
        return OpenNode(*area, "4711");
    }
    // Ignores the result of the read: if the value is gone, the caller's check of the type has to
    // notice.
    tuva::variant_t Value(tuva::IStorage& node) {
        tuva::variant_t value;
        std::ignore = node.GetValue("count", value);
        return value;
    }
};

TEST_F(UpgradeTest, MigratesSettingsAndStoredData) {
    Start();
    Run("notifications hide 0x40000");
    Run("portal login ann open-sesame");
    Run("clock +1m");
    ASSERT_EQ(Get<IProxySettingsControl>()->SetProxyCredentials(u"bob", u"proxy-secret"), tuva::sOk);
    // Kept from before the upgrade, to compare the user name with it later.
    const auto proxy = Service<ProxySettings>(kProxySettingsService);
    vesp::ProductSettings vpn;
    // Of the three VPN settings changed here, only the kill switch is expected to survive: the
    // checks below want the DNS server off and the protocol back at Auto.
    vpn.killSwitchEnabled = vpn.userDnsServerEnabled = true;
    vpn.protocol = vesp::ProtocolChoice::Hydra;
    ASSERT_EQ(host().services->SetServiceSettings(kVpn, tuva::any_struct_t(vpn)), tuva::sOk);
    Change<ost::cCfg>("Updater", [](ost::cCfg& config) { config.runAs.password = u"beep"; });
    machine.registry().SetNumber(kUsers, u"mark", 7);
    // The check after the upgrade looks at the type: -3 would also fit a wider integer, so a copy
    // that lost the exact type could otherwise go unnoticed.
    ASSERT_EQ(Node(0xABC)->SetValue("count", std::int8_t{-3}), tuva::sOk);
    Run("password set anna secret");
    const std::string agreements = Run("agreements"), portal = Run("portal");

    // A version needs both parts, so 21 alone is refused.
    EXPECT_EQ(Run("upgrade 21"), "upgrade: expected a version such as 21.25\n");
    Run("upgrade");
    EXPECT_EQ(host().serviceControl->afterStop(), ServiceControl::AfterStop::Restart);
    // The command only schedules the work; the upgraders run and report during this start.
    EXPECT_THAT(Restart(), HasSubstr(kUpgraders + "done.\n"));
    const std::string traces = Traces();
    for (const char* line :
         {"Phase: Upgrade succeeded", "Notifying OnPostInstall, reason is 1", "config version: 21025"})
        EXPECT_NE(traces.find(line), traces.npos) << line;
    // The hash and salt must not leak into the traces. An empty one would fail here too, since
    // find locates an empty string at position 0.
    const auto protection = Read<ost::cBLSettings>("Product").passwordProtection;
    for (const std::string& secret : {ToUtf8(protection.passwordHash), ToUtf8(protection.passwordSalt)})
        EXPECT_EQ(traces.find(secret), traces.npos);
    // The intermediate file holds passwords, so it must not outlive the upgrade.
    EXPECT_FALSE(machine.files().Exists(u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Data\\upgrade.cfg"));

    // The first round checks the run that did the upgrade. The second restarts first, so it sees
    // what was really saved and proves that the upgrade isn't repeated.
    for (int run = 0; run < 2; ++run) {
        if (run) {
            EXPECT_THAT(Restart(), Not(HasSubstr("Upgrade")));
        }
        Run("clock +1m");
        EXPECT_FALSE(ShowsBalloon());
        EXPECT_EQ(Run("agreements"), agreements);
        EXPECT_EQ(Run("portal"), portal);
        EXPECT_EQ(Run("password check anna secret"), "Access granted.\n");
        EXPECT_EQ(Service<ProxySettings>(kProxySettingsService).userName, proxy.userName);
        EXPECT_FALSE(Service<ProxySettings>(kProxySettingsService).password.empty());
        vpn = Service<vesp::ProductSettings>(kVpn);
        EXPECT_TRUE(vpn.killSwitchEnabled);
        EXPECT_FALSE(vpn.userDnsServerEnabled);
        EXPECT_EQ(vpn.protocol, vesp::ProtocolChoice::Auto);
        EXPECT_EQ(Read<ost::cCfg>("Updater").runAs.password, u"beep");
        EXPECT_EQ(machine.registry().GetNumber(kUsers, u"mark"), 7);
        EXPECT_EQ(Value(*Node(0xABC)).type(), tuva::VariantType::Int8);
        // EnterInitMode sets flags here for the upgrade; none may be left once the product runs.
        EXPECT_EQ(Read<ost::cBLSettings>("Product").InitMode, 0);
    }
}

// Commands that change settings, and that show them.
constexpr std::pair<const char*, const char*> kChoices[] = {
    {"task Updater off", "tasks"},
    {"task RollbackUpdate off", "tasks"},
    {"notifications hide 0x40000", "notifications"},
    {"locale de", "locale"},
    {"proxy 10.0.0.1:3128", "proxy"},
    {"location fr_Paris", "location"},
    {"set killSwitchEnabled true", "set"},
    {"news off", "news"},
    {"agreements accept Zeph", "agreements"},
    {"agreements accept Marketing", "agreements"},
    {"agreements revoke Marketing", "agreements"},
    {"password set anna secret", "password check anna secret"},
};

TEST_F(UpgradeTest, KeepsTheUsersChoices) {
    Start();
    std::map<std::string, std::string> wanted;
    // All changes come before the first look, because some share one: the three agreement commands
    // are judged by their joint result, after Marketing was accepted and revoked again. The map
    // therefore holds 9 outputs for 12 changes.
    for (const auto& [change, look] : kChoices) Run(change);
    Run("clock +1m");
    for (const auto& [change, look] : kChoices) wanted[look] = Run(look);
    const auto expectAll = [&] {
        Run("clock +1m");
        for (const auto& [look, shown] : wanted) EXPECT_EQ(Run(look), shown);
    };
    Run("upgrade");
    Restart();
    expectAll();

    // The leading space separates the path from the command it is appended to.
    const std::string file = " C:\\Users\\User\\Desktop\\my.cfg";
    Run("settings export" + file), Run("answer anna secret");
    EXPECT_THAT(Run("settings reset"), HasSubstr("have their defaults again"));
    // Proves that the reset took effect; otherwise the check after the import would pass even if
    // nothing was imported.
    EXPECT_NE(Run("proxy"), wanted["proxy"]);
    EXPECT_NE(Run("tasks"), wanted["tasks"]);
    EXPECT_THAT(Run("settings import" + file), HasSubstr("imported"));
    expectAll();
}

TEST_F(UpgradeTest, StartsTheProductWhenItsSettingsAreTooOld) {
    Start();
    Run("notifications hide 0x40000");
    // A marker in the product's own settings: it must be lost when their upgrader fails, while the
    // hidden notification, which has a separate upgrader, must remain.
    Change<ost::cBLSettings>("Product", [](auto& settings) { settings.value72 = 5; });
    Run("upgrade 17.0");
    EXPECT_THAT(Restart(), HasSubstr(kUpgraders + "failed: the settings are too old.\n"));
    // Settings that are too old aren't a failure to store, so they must not abort the start.
    EXPECT_TRUE(host().isRunning());
    EXPECT_THAT(Run("notifications"), HasSubstr("1 is hidden"));
    EXPECT_NE(Read<ost::cBLSettings>("Product").value72, 5);
}

TEST_F(UpgradeTest, KeepsThePasswordForEveryOldVersion) {
    Start();
    Run("password set anna secret");
    // The second round upgrades the installation left by the first, so the password has to survive
    // both in a row. With 17.0 the product's settings are refused as too old, yet the password
    // must be kept.
    for (const char* version : {"17.0", "21.27"}) {
        Run(std::string("upgrade ") + version);
        Restart();
        EXPECT_EQ(Run("password check anna secret"), "Access granted.\n") << version;
    }
}

TEST_F(UpgradeTest, RepeatsAnInterruptedUpgrade) {
    Start();
    vesp::ProductSettings vpn;
    vpn.killSwitchEnabled = true;
    ASSERT_EQ(host().services->SetServiceSettings(kVpn, tuva::any_struct_t(vpn)), tuva::sOk);
    ASSERT_EQ(Node(0xABC)->SetValue("count", std::int8_t{-3}), tuva::sOk);
    Change<ost::cBLSettings>("Product", [](auto& settings) { settings.value72 = 5; });
    Run("upgrade");
    Stop();
    // Error 112 is the Windows code for a full disk; here it hits the second write.
    machine.Fail("WriteFile", {.error = 112, .call = 2});  // while the old data is moved aside
    EXPECT_THROW(host(), std::runtime_error);

    host();  // the new installation is empty now
    machine.Fail("WriteFile", {.error = 112, .call = 1});
    EXPECT_THROW(Start(), std::runtime_error);
    // Another upgrade must not be scheduled while the old data of this one is still waiting to be
    // carried over.
    EXPECT_THAT(Run("upgrade"), HasSubstr("the last upgrade isn't finished"));

    for (const char* store : {"Storage", "00000abc"}) {  // the first store to be written, and a component's
        Stop();
        host();
        // The failure is tied to one store's name: 00000abc is component 0xABC written with eight
        // hex digits. Either failure must stop the start, not end the upgrade with data missing.
        machine.Fail("MoveFileExW", {.error = 112, .about = store});
        EXPECT_THROW(Start(), std::runtime_error) << store;
    }
    // With no failure left, the next start runs the whole list of upgraders again, not just those
    // that hadn't finished.
    EXPECT_THAT(Restart(), HasSubstr(kUpgraders + "done.\n"));
    EXPECT_EQ(Read<ost::cBLSettings>("Product").value72, 5);
    EXPECT_TRUE(Service<vesp::ProductSettings>(kVpn).killSwitchEnabled);
    EXPECT_EQ(Value(*Node(0xABC)).type(), tuva::VariantType::Int8);
}

}  // namespace
}  // namespace host
