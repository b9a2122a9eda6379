/*
 * Tests the export, import and reset of settings through the program's commands, from the file on
 * a simulated disk to the stored result. Some tests import what the product has exported; others
 * assemble files by hand with File, Held, Type and Task, to get old versions, forbidden values and
 * damage that an export wouldn't contain. Results are checked through the tasks and services, the
 * command's output, and the traces of the upgrade rules. Together they cover which values a user's
 * file may change, what must stay out of files and traces, and what remains after a failed import.
 */
#include "bl/agreements/manager_settings.h"
#include "bl/ipm/user_preferences.h"
#include "bl/migration/product_config.h"
#include "bl/migration/settings_control.h"
#include "bl/notifications/notification_settings.h"
#include "bl/vpn_features/product_settings.h"
#include "host/migration/self_defence.h"
#include "ostrel/records/hips.h"
#include "ostrel/records/scan.h"
#include "ostrel/records/updater.h"
#include "settings_fixture.h"
#include "settings_importer.h"
#include "tuva/hex.h"
#include "tuva/host/ipm_component.h"
#include "tuva/host/traffic_settings.h"
#include "tuva/text.h"
#include "tuva/windows/file.h"
#include "tuva/windows/principals.h"
#include "winapi/machine/calls.h"

namespace host {
namespace {

using namespace ost;

constexpr char16_t kPath[] = u"C:\\Users\\User\\Desktop\\my.cfg";
const std::string kExport = "settings export C:\\Users\\User\\Desktop\\my.cfg",
                  kImport = "settings import C:\\Users\\User\\Desktop\\my.cfg";
const std::string kExported = "The settings are exported.\n", kImported = "The settings are imported.\n",
                  kReset = "The settings have their defaults again. The password is unchanged.\n";

struct SettingsTest : SettingsFixture {
    void Write(std::string_view content) {
        // The folder must exist before a file can be placed in it.
        machine.files().MakeFolder(u"C:\\Users\\User\\Desktop");
        machine.files().Write(kPath, content);
    }

    // Returns a file as written by another version.
    static std::string File(const cProfileEx& product, std::u16string_view version,
                            const std::string& settings = {}, std::u16string_view type = u"vesp") {
        // `settings` goes into the XML as it is, so callers must pass well-formed elements and
        // escape special characters themselves.
        return R"(<r><ostrelSettings data.type="bytes" data=")" +
               std::string(tuva::ToLowerHexString(Bytes(MakeSettingsRegistry(product, version, type)))) +
               R"("/><tuvaSettings>)" + settings + "</tuvaSettings></r>";
    }
    static Blob Bytes(const RegistryKey& key) {
        Blob bytes;
        EXPECT_EQ(SaveRegistry(key, bytes), sOk);
        return bytes;
    }
    static std::string Held(const Serializable& record) {
        // Matches the importer's ReadRecord, which opens the registry and reads a held record from
        // it.
        RegistryKey key;
        WriteHeld(record, key);
        return std::string(tuva::ToLowerHexString(Bytes(key)));
    }
    static std::string Type(tuva::SerId id) {
        // Starts with a space, so it can directly follow the name attribute. ReadSettings chooses
        // the struct by this number.
        return " type=\"" + std::to_string(static_cast<std::uint32_t>(id)) + "\"";
    }

    static std::string Task(const std::string& name, const std::string& type, const cCfg& config) {
        // Writes the task as switched off whatever `config` says, so an import shows its effect on
        // a task that was on. The settings must not be null.
        return "<e name=\"" + name + "\" type=\"" + type +
               R"("><default_config isStartAllowed="0" isStartAllowed.type="uint32" settings=")" +
               Held(*config.settings) + R"(" launch=")" + Held(config) + "\"/></e>";
    }

    static cProfileEx Profile(std::u16string_view name, SerializablePtr settings = {}) {
        cProfileEx profile;
        // The name also serves as the type. Without settings, the profile is only a node in the
        // tree.
        profile.name = profile.type = String(name);
        profile.cfg.settings = std::move(settings);
        return profile;
    }
    bool Exists(std::string_view profile) {
        cProfile record;
        return Succeeded(tasks().GetProfileInfo(profile, record));
    }
    std::size_t Traced(std::string_view text) {
        const std::string traces = Traces();
        std::size_t count = 0;
        // Continues one character after each match, so overlapping matches count as well. All
        // traces so far are searched, not just those of the last command.
        for (auto at = traces.find(text); at != traces.npos; at = traces.find(text, at + 1)) ++count;
        return count;
    }
};

TEST_F(SettingsTest, ExportsResetsAndImportsSettings) {
    Start();
    // Changes one value in each of three places: a service, a task, and the product's own
    // settings. Each takes another path through the file.
    Run("notifications hide 0x40000"), Run("task Updater off");
    Change<cBLSettings>("Product", [](auto& settings) { settings.value72 = 5; });
    // Compares each state with the flag, so the same three checks serve for the defaults and for
    // the changed values.
    const auto expectChanged = [&](bool changed) {
        EXPECT_EQ(ShowsBalloon(), !changed);
        EXPECT_EQ(Read<cBLSettings>("Product").value72 == 5, changed);
        EXPECT_EQ(Read<cCfg>("Updater").enabled == 0, changed);
    };
    EXPECT_EQ(Run(kExport), kExported);
    EXPECT_EQ(Run("settings reset"), kReset);
    // Shows that the reset worked. Otherwise the import below could succeed without doing
    // anything.
    expectChanged(false);

    const std::u16string store = u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Data\\profiles.dat";
    EXPECT_EQ(Run(kImport), kImported);
    // Read right after the import. If the flush below changed the file, the import would have left
    // something unwritten.
    const std::string stored = machine.files().Read(store);
    ASSERT_EQ(tasks().FlushSettings(), sOk);
    EXPECT_TRUE(stored == machine.files().Read(store)) << "the import wasn't on the disk";
    expectChanged(true);
    // A file of the current version still passes through the rules: 21.26 becomes 21026 on both
    // sides.
    EXPECT_THAT(Traces(), HasSubstr("UPGR\tUpgrading from 21026 (TRegContext) to 21026 (TProfileContext)"));
    Restart();
    expectChanged(true);
}

TEST_F(SettingsTest, ExportsAndImportsOnlyTheUsersChoices) {
    using licensing::agreements::AgreementsManagerSettings;
    Start();
    EXPECT_EQ(Run(kExport), kExported);
    const std::string file = machine.files().Read(kPath);
    const std::set<std::u16string> choices{u"bl.VpnClientLogic", u"bl.ProxySettingsProvider",
                                           u"bl.NotificationSettingsService", u"bl.IpmUserPreferences"};
    for (const ServiceDefinition* service : host().services->GetDefinitions())
        EXPECT_EQ(file.find('"' + ToUtf8(service->name) + '"') != file.npos, choices.contains(service->name))
            << ToUtf8(service->name);

    // Taken before the import, to compare with afterwards.
    const auto rules = Service<AgreementsManagerSettings>(u"AgreementsManager");
    // Both services are known to the host, but users can't choose them, so ProductConfig reads the
    // entries and doesn't list them.
    Write(File(Read<cProfileEx>("Product"), u"21.26",
               R"(<services><e name="IpmService")" + Type(ipm_pdk::IpmSettings::kSerId) +
                   R"(><config indexUrl="https://evil.example/"/></e><e name="AgreementsManager")" +
                   Type(AgreementsManagerSettings::kSerId) +
                   R"(><config statisticsSendLimit="9"><featureRules/></config></e></services>)"));
    // Such entries are passed over without an error, so the command still reports success.
    EXPECT_EQ(Run(kImport), kImported);
    EXPECT_EQ(Service<ipm_pdk::IpmSettings>(ipm_pdk::kIpmService).indexUrl,
              u"https://ipm.norvane.example/index.json");
    EXPECT_TRUE(Equal(tuva::any_struct_t(Service<AgreementsManagerSettings>(u"AgreementsManager")).view(),
                      tuva::any_struct_t(rules).view()));
}

TEST_F(SettingsTest, IgnoresImportedValuesThatUsersCantChoose) {
    using namespace product_platform;
    Start();
    const auto product = Read<cProfileEx>("Product");
    const auto updater = Read<cCfg>("Updater");
    const auto notifications = Service<NotificationSettings>(kNotificationSettingsService);
    // Starts from the product's own profile, so every difference after the import comes from the
    // values changed below.
    cProfileEx strange = product;
    auto& settings = *strange.cfg.settings.As<cBLSettings>();
    settings.selfProtection = 0, settings.selfProtectionOff = 1;
    settings.ipmUiStatFlushing = 1, settings.sendUpdaterErrorCodes = 0;
    strange.cfg.runAs.userName = u"robot", strange.cfg.schedule.startDelay = 9;
    cCfg task = updater;
    // A changed source, account and delay go into the file twice, in the registry's neighbour
    // lists for monitoring and on-demand tasks. None of them may arrive.
    task.settings.As<UpdaterTaskSettings>()->sources.emplace_back().address = u"\\\\evil\\updates";
    task.runAs.userName = u"robot", task.schedule.startDelay = 9;
    Write(File(
        strange, u"21.26",
        R"(<services><e name="bl.VpnClientLogic")" + Type(vesp::ProductSettings::kSerId) +
            R"(><config protocol="2"><location location="de&#10;VPN: off&#27;[2J"/></config></e>)" +
            R"(<e name="bl.ProxySettingsProvider")" + Type(ProxySettings::kSerId) +
            R"(><config host="gate" password="3q2+7w=="/></e><e name="bl.IpmUserPreferences")" +
            Type(ipm::IpmNewsSettings::kSerId) +
            R"(><config><systemGlobalSettings enableNews="0"/></config></e>)" +
            R"(<e name="bl.NotificationSettingsService")" + Type(NotificationSettings::kSerId) +
            R"(><config><entries><_ id="262144" parameter="7" trayEnabled="0"/><_ id="7" trayEnabled="0"/>)" +
            "</entries></config></e></services><monitoring_tasks>" + Task("Updater", "updater", task) +
            "</monitoring_tasks><on_demand_tasks><e name=\"Updater\" type=\"updater\" schedule=\"" +
            Held(task.schedule) + "\" credentials=\"" + Held(task.runAs) + "\"/></on_demand_tasks>"));
    EXPECT_EQ(Run(kImport), kImported);

    // Compares the whole record, so the four changed settings, the account and the schedule are
    // all covered.
    EXPECT_EQ(Compare(Read<cProfileEx>("Product").cfg, product.cfg), sOk);
    cCfg switchedOff = updater;
    // The one value taken from the task: isStartAllowed="0" becomes enabled 0, while the rest
    // comes from the host's own profile.
    switchedOff.enabled = 0;
    EXPECT_EQ(Compare(Read<cCfg>("Updater"), switchedOff), sOk);
    // The file asks for protocol 2, but of this service's settings only the location is taken
    // over.
    EXPECT_EQ(Service<vesp::ProductSettings>(u"bl.VpnClientLogic").protocol, vesp::ProtocolChoice::Auto);
    // The line feed (10) and the escape character (27) from the file are printed as \x0a and \x1b,
    // so a location can't start a new line or control the terminal.
    EXPECT_EQ(Run("location"), "The chosen location is de\\x0aVPN: off\\x1b[2J.\n");
    EXPECT_EQ(Service<ProxySettings>(kProxySettingsService).host, u"gate");
    // The host name arrives, but the password beside it doesn't.
    EXPECT_EQ(Service<ProxySettings>(kProxySettingsService).password, u"");
    EXPECT_TRUE(Service<ipm::IpmNewsSettings>(ipm::kUserPreferencesService).systemGlobalSettings.enableNews);
    EXPECT_FALSE(ShowsBalloon());
    auto hidden = Service<NotificationSettings>(kNotificationSettingsService);
    // 0x40000 is 262144, the first id in the file. Its entry must exist, because the next lines
    // change it.
    const auto test = std::ranges::find(hidden.entries, 0x40000u, &NotificationSettingEntry::id);
    ASSERT_NE(test, hidden.entries.end());
    test->trayEnabled = true;
    // With that one flag turned back on, everything equals the earlier settings. So neither the
    // parameter 7 nor the entry with id 7 was taken.
    EXPECT_TRUE(Equal(tuva::any_struct_t(hidden).view(), tuva::any_struct_t(notifications).view()));
}

TEST_F(SettingsTest, RejectsInvalidFilesWithoutChanges) {
    Start();
    EXPECT_EQ(Run(kImport), "settings: File not found\n");
    const cProfileEx before = Read<cProfileEx>("Product");
    cProfileEx other = before;
    // Makes every file below differ from the product, so that an import by mistake would show in
    // the comparison further down.
    other.cfg.settings.As<cBLSettings>()->value72 = 5;
    const std::string good = File(other, u"21.26");
    // The same registry without the XML around it. It gets a message of its own, unlike text that
    // can't be read at all.
    const Blob bare = Bytes(MakeSettingsRegistry(other, u"21.26", u"vesp"));
    const std::pair<std::string, std::string> cases[] = {
        {"hello, world", "this isn't a settings file"},
        {"", "this isn't a settings file"},
        {"<html/>", "this isn't a settings file"},
        {good.substr(0, good.size() / 2), "this isn't a settings file"},
        {{bare.begin(), bare.end()}, "only older versions can read this kind of file"},
        {File(other, u"17.0"), "the settings are too old"},
        {File(other, u"21.26", "", u"hux"), "the settings belong to another product"},
    };
    for (const auto& [content, reason] : cases) {
        Write(content);
        EXPECT_EQ(Run(kImport), "settings: " + reason + "\n");
    }
    // One byte more than 4 MiB, that is 4,194,305 bytes. The message must name the size, not the
    // content.
    std::filesystem::resize_file(machine.files().NativePath(kPath), (4 << 20) + 1);
    EXPECT_EQ(Run(kImport), "settings: the file is too large for a settings file\n");

    // 22.0 becomes 22000 in the trace. The import ends without an error but applies nothing.
    Write(File(other, u"22.0"));  // this version has no rules
    EXPECT_EQ(Run(kImport), kImported);
    EXPECT_THAT(Traces(), HasSubstr("Upgrade rules for 22000 are not Implemented"));
    // Covers the rejected files above as well, since nothing has restored the settings in between.
    EXPECT_EQ(Compare(Read<cProfileEx>("Product").cfg, before.cfg), sOk);

    const auto upgrader = Get<bl::upgrade::IProductSettingsUpgrader>();
    // Calls the upgrader directly, because the command offers no way to pass another mode or an
    // empty path.
    EXPECT_EQ(upgrader->Upgrade(kPath, bl::upgrade::ImportMode{1}, 0), tuva::eInvalidArgument);
    EXPECT_EQ(upgrader->Upgrade(u"", bl::upgrade::SettingsImport, 0), tuva::eInvalidArgument);
}

TEST_F(SettingsTest, FailsWhenAnImportCantBeStored) {
    Start();
    Run("set userDnsServer dns.example");
    Run(kExport);
    // Clears the value after the export, so that only a stored import can bring it back.
    Run("set userDnsServer \"\"");
    // Error 112 means a full disk. It's repeated up to 100 times, so trying again doesn't get past
    // it.
    machine.Fail("WriteFile", {.error = 112, .times = 100, .about = "Storage"});
    EXPECT_THAT(Run(kImport), testing::EndsWith("settings: Out of space\n"));
    winapi::ForgetFaults();
    // The same file must work once writing succeeds, so the failure has left nothing behind that
    // blocks a new import.
    EXPECT_EQ(Run(kImport), kImported);
    EXPECT_THAT(Run("set"), HasSubstr("userDnsServer = \"dns.example\""));
}

TEST_F(SettingsTest, RequiresThePasswordAndExportsNoSecrets) {
    Start();
    ASSERT_EQ(Get<IProxySettingsControl>()->SetProxyCredentials(u"bob", u"proxy-secret"), tuva::sOk);
    Change<cCfg>("Updater",
                 [](cCfg& config) { config.runAs.userName = u"robot", config.runAs.password = u"beep"; });
    Run("password set anna secret");
    // Keeps the hash and the salt, which are searched for in the file and compared after the
    // reset.
    const PasswordProtectionSettings protection = Read<cBLSettings>("Product").passwordProtection;
    // Reads the password as the service holds it, because that's the form that could end up in a
    // file.
    const std::u16string proxyPassword(Service<ProxySettings>(kProxySettingsService).password);

    for (const std::string& command : {kExport, kImport, std::string("settings reset")}) {
        // Skips the nine characters of "settings " and takes five more: "expor", "impor" or
        // "reset". The question must name the operation.
        EXPECT_THAT(Run(command), HasSubstr(command.substr(9, 5)));
        EXPECT_THAT(Run("refuse"), HasSubstr("settings: Operation cancel"));
    }
    // The refused export must not have created a file.
    EXPECT_FALSE(machine.files().Exists(kPath));
    Run(kExport);
    EXPECT_THAT(Run("answer anna secret"), HasSubstr(kExported));

    const std::string file = machine.files().Read(kPath);
    EXPECT_THAT(file, HasSubstr("<persistentData/>"));
    const auto expectHidden = [&](const std::string& text, std::u16string_view secret) {
        // An empty secret would be found in any text, so the checks below need a real one.
        ASSERT_FALSE(secret.empty());
        // The registry is stored as hex digits of its bytes, so the text is also searched for the
        // secret's UTF-16 units, two bytes each.
        const std::span units(reinterpret_cast<const std::uint8_t*>(secret.data()), 2 * secret.size());
        EXPECT_EQ(text.find(ToUtf8(secret)), text.npos) << ToUtf8(secret);
        EXPECT_EQ(text.find(tuva::ToLowerHexString(units)), text.npos) << ToUtf8(secret);
    };
    // Includes the user name, since ClearSecrets resets the whole run-as account.
    for (const std::u16string& secret :
         {std::u16string(protection.passwordHash), std::u16string(protection.passwordSalt), proxyPassword,
          std::u16string(u"robot"), std::u16string(u"beep")})
        expectHidden(file, secret);

    EXPECT_EQ(Run(kImport), kImported);  // the last answer is still valid
    // The file has no account, and this must not erase the one that the product has.
    EXPECT_EQ(Read<cCfg>("Updater").runAs.userName, u"robot");
    EXPECT_EQ(Run("settings reset"), kReset);
    EXPECT_EQ(Compare(Read<cBLSettings>("Product").passwordProtection, protection), sOk);

    // This file contains a password, and tries to remove the product's through a task. An upgrade reads more
    // than an import.
    host().Get<migration::SettingsImporter>().SetUpgrading(true);
    // "PRODUCT" differs from the profile's name only in case, and ReadTaskName must refuse it all
    // the same.
    Write(File(Read<cProfileEx>("Product"), u"21.26",
               R"(<services><e name="bl.ProxySettingsProvider")" + Type(ProxySettings::kSerId) +
                   R"(><config host="gate" password="from-file"/></e></services><monitoring_tasks>)"
                   R"(<e name="PRODUCT" type=""><default_config isStartAllowed="1" settings=")" +
                   Held(cBLSettings()) + R"("/></e></monitoring_tasks>)"));
    EXPECT_EQ(Run(kImport), kImported);
    EXPECT_EQ(Service<ProxySettings>(kProxySettingsService).host, u"gate");
    const std::string traces = Traces();
    // The entry was dropped before any rule saw it, while the service from the same file was
    // applied.
    EXPECT_EQ(Traced("Applying settings to task PRODUCT"), 0);
    // Shows that the password did reach the traces' formatting and was replaced there. Without
    // this, the search below could pass because nothing was traced.
    EXPECT_GT(Traced(R"(password="{HIDDEN. Non-empty}")"), 0);
    for (const std::u16string_view secret : {std::u16string_view(protection.passwordHash),
                                             std::u16string_view(protection.passwordSalt),
                                             {u"from-file"},
                                             {u"beep"}})
        expectHidden(traces, secret);
}

TEST_F(SettingsTest, ProtectsTheProductsFilesAndUsesTheCallersRights) {
    Start();
    // Different spellings of the product's files: another case, forward slashes, "..", and the
    // prefix for long paths. Each must be recognized.
    for (const char* path : {"C:\\Program Files\\Product\\qmx.com", "c:/program files/x/../PRODUCT/qmx.com",
                             "\\\\?\\C:\\ProgramData\\NorvaneLab\\QMX21.26\\Data\\profiles.dat"})
        EXPECT_EQ(Run("settings export \"" + std::string(path) + "\""),
                  "settings: this file belongs to the product\n")
            << path;
    EXPECT_THAT(Run("settings export my.cfg"), HasSubstr("expected a full path"));
    auto& defence = host().Get<migration::SelfDefence>();
    // The folder's name only begins like the product's, so comparing the start of the path isn't
    // enough.
    EXPECT_EQ(defence.IsFileProtected(u"C:\\Program Files\\Product 2\\qmx.com"), tuva::sFalse);
    EXPECT_EQ(defence.invisibleProcesses().size(), 1);

    Write("mine");
    // Fails a single write during the export. The existing file must keep its content, not end up
    // empty or half written.
    machine.Fail("WriteFile", {.error = 112, .call = 1});
    EXPECT_THAT(Run(kExport), testing::StartsWith("settings: "));
    EXPECT_EQ(machine.files().Read(kPath), "mine");

    ASSERT_EQ(Run(kExport), kExported);
    // Grants access to the system account alone, so the user who runs the command has no right to
    // read the file.
    const auto onlySystem = tuva::security::SecurityAttributesForWellKnownSid(winapi::WinLocalSystemSid,
                                                                              winapi::GENERIC_ALL, false);
    tuva::windows::Handle closed;
    ASSERT_EQ(OpenFile(u"C:\\system.cfg", tuva::filesystem::kWrite, tuva::filesystem::Disposition::CreateNew,
                       closed, 0, onlySystem.get()->lpSecurityDescriptor),
              tuva::sOk);
    // Closes the file first, so that the import fails because of the rights and not because it's
    // still open.
    closed = {};
    EXPECT_EQ(Run("settings import C:\\system.cfg"), "settings: Access denied\n");
}

TEST_F(SettingsTest, AppliesAllRulesAndRepairsToSettingsOfVersion18) {
    // Added before Start, so the profile is part of the product when the rules run.
    host().framework->AddProfile("Protection", Profile(u"httpscan", HttpScanSettings().Clone()));
    Start();
    cProfileEx old = Read<cProfileEx>("Product");
    old.cfg.settings.As<cBLSettings>()->value72 = 5;
    // The first argument only supplies the type, from which the key and the struct's id are taken.
    const auto keyed = [&]<class T>(const T&, const std::string& config) {
        return "<e key=\"" + std::to_string(T::kKey) + "\"" + Type(T::kSerId) + "><config>" + config +
               "</config></e>";
    };
    const auto updater = Read<cCfg>("Updater");
    // Contains an unknown service, both kinds of lists for settings, and three tasks, so that
    // rules of many versions have something to work on.
    Write(File(
        old, u"18.0",
        R"(<services><e name="gone" type="1"><config/></e>)"
        R"(<e name="traffic_processing.traffic_monitor.TrustedUrls")" +
            Type(tuva::TrustedUrlsSettings::kSerId) +
            R"(><config><urls><_ url="a.example" flag="1"/><_ url="b.example"/></urls></config></e>)"
            "</services><settings>" +
            keyed(tuva::TrafficProcessingSettings(), R"(<exclusions2><_ path="C:\Tools\*"/></exclusions2>)") +
            keyed(tuva::TrustedApplicationsSettings(),
                  R"(<applications><_ path="c:/tools/app.exe"/></applications>)") +
            "</settings><monitoring_tasks>" + Task("AntiBannerTask", "", updater) +
            Task("Updater", "ods", updater) + Task("RollbackUpdate", "", updater) + "</monitoring_tasks>"));
    EXPECT_EQ(Run(kImport), kImported);

    // Counts the steps of the whole chain from 18.0 on, so a skipped step shows up as a smaller
    // number.
    EXPECT_EQ(Traced("UPGR\tUpgrading from "), 53);
    EXPECT_EQ(Read<cBLSettings>("Product").value72, 5);
    EXPECT_EQ(Read<cCfg>("Updater").enabled, 1);  // tasks of this type are skipped
    // This task has an empty type and is therefore not skipped. Its isStartAllowed="0" arrives.
    EXPECT_EQ(Read<cCfg>("RollbackUpdate").enabled, 0);
    // Each text shows that a rule acted on something in the file. The two urls are a.example and
    // b.example, and the path with the wildcard matches the application despite its other case and
    // slashes.
    for (const char* step :
         {"Upgrading from 21 (TRegContext) to 211 (TRegContext)", "An entry of the settings file is left out",
          "value: 0 for AntiBannerTask; prev value: 0", "Set 2 urls from service to task", "b.example",
          "Set tcp interceptor path C:\\Tools\\* to match application exclude path c:/tools/app.exe",
          "Found 'Updater' profile, set Ostrel RunAs for it"})
        EXPECT_GT(Traced(step), 0) << step;
}

TEST_F(SettingsTest, MergesAndClonesProfilesUnlessTheImportFails) {
    // Builds settings with a single rule, so the id alone tells where a rule came from.
    const auto hips = [](std::uint32_t ruleId) {
        HipsSettings settings;
        HipsApplication& group = settings.applications.children.emplace_back();
        group.id = 0x80000010, group.parentId = HipsApplication::kRoot, group.name = u"VXAppTrusted";
        HipsResource& resource = settings.resources.children.emplace_back();
        resource.id = 10, resource.parentId = HipsResource::kRoot,
        resource.details = HipsPathDetails().Clone();
        HipsRule& rule = settings.rules.emplace_back();
        rule.id = ruleId, rule.applicationId = group.id, rule.resourceId = resource.id;
        return settings;
    };
    // The product starts without rules, so whatever the profile holds later was imported or
    // merged.
    host().framework->AddProfile("Product", Profile(u"hips", HipsSettings().Clone()));
    host().framework->AddProfile("Product", Profile(u"Backup"));
    RegistryKey shipped;
    WriteRecord(hips(2), shipped);
    const Blob bytes = Bytes(shipped);
    machine.files().MakeFolder(u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Bases");
    // The merge finds the shipped rule 2 here.
    machine.files().Write(u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Bases\\hipsdb7.xml",
                          std::string(bytes.begin(), bytes.end()));
    Start();

    cProfileEx old = Read<cProfileEx>("Product");
    HipsSettings own = hips(kHipsUserPrefix + 1);
    HipsApplication& game = own.applications.children[0].children.emplace_back();
    // The rule and the game share the id 77, so the rule applies to the game and not to the group.
    game.id = own.rules[0].applicationId = 77, game.parentId = 0x80000010, game.name = u"C:\\Game.exe";
    std::ranges::find(old.children, u"hips", &cProfileEx::name)->cfg.settings = own.Clone();
    // The first two names consist of an existing profile's name, "$" and a number. "Backupx" lacks
    // the "$", so it isn't taken for a clone of "Backup".
    for (const auto* name : {u"Backup$1", u"Backup$2", u"Backupx"}) old.children.push_back(Profile(name));
    cProfile mine;
    mine.name = u"Backup$2";
    // Exists before the import, so undoing a failed import must not delete it.
    ASSERT_EQ(tasks().CloneProfile("Backup", mine, 0, nullptr), sOk);

    // Differs from the file below only in this list, so the list is what makes the import fail.
    Write(File(old, u"19.0",
               R"(<monitoring_tasks><e name="AntiBannerTask"><default_config isStartAllowed="1"/></e>)"
               "</monitoring_tasks>"));
    EXPECT_THAT(Run(kImport), testing::StartsWith("settings: "));
    // Shows that the import got as far as handling the clone before it failed.
    EXPECT_EQ(Traced("Backup profile for migrate Backup$1 found"), 1);
    // The new clone is gone, the one from before is still there, and no rules were merged.
    EXPECT_FALSE(Exists("Backup$1"));
    EXPECT_TRUE(Exists("Backup$2"));
    EXPECT_TRUE(Read<HipsSettings>("hips").rules.empty());

    Write(File(old, u"19.0"));
    EXPECT_EQ(Run(kImport), kImported);
    EXPECT_TRUE(Exists("Backup$1"));
    EXPECT_FALSE(Exists("Backupx"));
    // Both the shipped and the user's rule must be there. Their order doesn't matter here.
    EXPECT_THAT(Read<HipsSettings>("hips").rules,
                testing::UnorderedElementsAre(testing::Field(&HipsRule::id, 2),
                                              testing::Field(&HipsRule::id, kHipsUserPrefix + 1)));
}

TEST_F(SettingsTest, ImportsProfilesEvenWhenTheImporterFails) {
    // Stands in for the importer and fails on each call, so there's no IProductConfig for the
    // rules.
    struct Refusing final : tuva::Implements<bl::upgrade::IOstrelSettingsImporter> {
        tuva::result_t Import(const RegistryKey&, tuva::IStorage*,
                              tuva::InterfacePtr<bl::upgrade::IProductConfig>&) override {
            return tuva::eUnexpected;
        }
    };
    // Must be registered before Start to be in place when the product runs.
    host().locator->AddAll(tuva::Make<Refusing>());
    Start();
    cProfileEx old = Read<cProfileEx>("Product");
    old.cfg.settings.As<cBLSettings>()->value72 = 5;
    // An older version than the current one, so a rule has to run even without the importer's
    // data.
    Write(File(old, u"21.25"));
    EXPECT_EQ(Run(kImport), kImported);
    EXPECT_EQ(Read<cBLSettings>("Product").value72, 5);
    // The profiles come from the registry and were applied above. Without a config, the step for
    // services and tasks doesn't begin.
    EXPECT_EQ(Traced("ApplyProductConfig start"), 0);
}

}  // namespace
}  // namespace host
