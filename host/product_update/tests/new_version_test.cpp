#include <filesystem>
#include <fstream>

#include "bl/core/persistent_param.h"
#include "bl/product_update/product_update.h"
#include "host/process/installation.h"
#include "ostrel/records/config.h"
#include "ostrel/records/profile.h"
#include "testing/loopback_server.h"
#include "testing/product/product_test.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using namespace testing;

struct NewVersionTest : ProductTest {
    template <class T>
    void Store(const char* section, const char* name, const T& value) {
        product_platform::PersistentParam<T>(*Get<product_platform::IBlPersistentStorage>(),
                                             {section, name}) = value;
    }
};

TEST_F(NewVersionTest, DelaysTheDownloadOfAnOfferedVersion) {
    Start();
    EXPECT_THAT(Run("newversion"), AllOf(HasSubstr("up to date"), HasSubstr("No new version")));
    Run("newversion offer 21.26.1.404 https://norvane.example/setup.exe");
    Run("task Updater start");
    EXPECT_THAT(Run("newversion"), HasSubstr("No new version"));  // this version is already installed

    Run("newversion offer 21.27.0.1 https://norvane.example/setup.exe");
    Run("task Updater start");
    const auto waits = AllOf(HasSubstr("The download starts later"), HasSubstr("21.27.0.1"));
    EXPECT_THAT(Run("newversion"), waits);
    EXPECT_EQ(Run("newversion install"), "newversion: the new version isn't downloaded yet\n");
    Restart();
    EXPECT_THAT(Run("newversion"), waits);
    Run("clock +25h");
    EXPECT_THAT(Run("newversion"), HasSubstr("tries again later"));  // the URL doesn't exist

    Run("newversion off");
    EXPECT_THAT(Run("newversion"), AllOf(HasSubstr("new versions are off"), HasSubstr("No new version")));
    Run("newversion on");
    EXPECT_THAT(Run("newversion"), HasSubstr("up to date"));
}

// Offers a setup on the vendor's server, and waits until the download is due.
struct SetupTest : NewVersionTest {
    std::string Make(const std::string& versionAndSettings) {
        const std::string path = testing::TempDir() + "new-version-" + std::to_string(getpid());
        Run("setup make " + path + " " + versionAndSettings);
        std::ifstream file(path, std::ios::binary);
        std::string setup(std::istreambuf_iterator<char>(file), {});
        std::filesystem::remove(path);
        return setup;
    }
    void Offer(const std::string& versionAndSettings) {
        site.On("/setup", {.body = Make(versionAndSettings)});
        Run("newversion offer 21.27.0.1 https://get.norvane.example/setup");
        Run("task Updater start");
        Run("clock +25h");
    }
    vesp::LoopbackServer site{"https://get.norvane.example"};
};

TEST_F(SetupTest, InstallsTheNewVersionAfterTheVpnDisconnects) {
    Start();
    Run("agreements accept Zeph");
    RunLong("connect");
    Offer("21.27.0.1 wizard=install");
    EXPECT_THAT(Run("newversion"), HasSubstr("as soon as nothing prevents it"));
    Run("connect us_New_York"), Run("clock +2m");
    EXPECT_THAT(Run("newversion"), HasSubstr("as soon as nothing prevents it"));
    Run("disconnect");
    EXPECT_THAT(Run("clock +1m"), HasSubstr("succeeded"));
    EXPECT_THAT(Run("newversion"),
                AllOf(HasSubstr("needs a reboot"), HasSubstr("The last setup succeeded.")));
    EXPECT_THAT(Run("statistics"), ContainsRegex("0x701e6b9a [^\n]*\"eventType\":4"));
}

TEST_F(SetupTest, RemindsTheUserAfterPostponingTheInstallation) {
    Start();
    Offer("21.27.0.1 wizard=later");
    EXPECT_THAT(Run("newversion"), HasSubstr("asks the user again later"));
    Restart();
    EXPECT_THAT(Run("newversion"), HasSubstr("asks the user again later"));
    EXPECT_THAT(Run("clock +8d"), HasSubstr("the user postpones it"));
}

TEST_F(SetupTest, RejectsASetupWithAnotherVersion) {
    Start();
    Offer("21.28.0.1 wizard=install");
    EXPECT_THAT(Run("newversion"), HasSubstr("tries again later"));
    site.On("/setup", {.body = Make("21.27.0.1 wizard=later")});  // the vendor fixes the file
    EXPECT_THAT(Run("clock +4h"), HasSubstr("The setup shows version 21.27.0.1"));
}

TEST_F(SetupTest, InstallsTheOfferedVersionWhenTheUserAsks) {
    Start();
    EXPECT_THAT(Run("newversion install"), HasSubstr("there is no new version"));
    Offer("21.27.0.1 wizard=later");
    EXPECT_THAT(Run("newversion install"), HasSubstr("installs version 21.27.0.1 for the user"));
    EXPECT_THAT(Run("newversion"), HasSubstr("The last setup succeeded"));
}

TEST_F(SetupTest, DownloadsADeletedSetupAgain) {
    Start();
    Offer("21.27.0.1 wizard=later");
    std::filesystem::remove_all(machine.files().NativePath(u"C:\\Windows\\Temp\\Setup"));
    EXPECT_THAT(Run("newversion install"),
                AllOf(HasSubstr("downloads it again"), HasSubstr("The setup shows version 21.27.0.1")));
    EXPECT_THAT(Run("newversion install"), HasSubstr("installs version 21.27.0.1 for the user"));
}

TEST_F(SetupTest, ReportsNoFailureAfterAManualUpgrade) {
    Start();
    RunLong("connect");
    Offer("21.27.0.1 wizard=install");
    ASSERT_THAT(Run("newversion"), HasSubstr("as soon as nothing prevents it"));
    Run("upgrade");
    Restart();
    EXPECT_THAT(Run("newversion"), AllOf(HasSubstr("up to date"), Not(HasSubstr("The last setup"))));
}

TEST_F(SetupTest, RetriesTheDownloadWhenTheServerStopsResponding) {
    Start();
    const std::string setup = Make("21.27.0.1 wizard=later name=" + std::string(100'000, 'x'));
    site.On("/setup", {.length = setup.size(), .stream = [this, setup](std::uint64_t offset) {
                           if (offset != 0) site.Hold();
                           return setup.substr(offset, 1000);
                       }});
    Run("newversion offer 21.27.0.1 https://get.norvane.example/setup");
    Run("task Updater start");
    console().Run("clock +25h");
    site.AwaitHeld();
    for (int minute = 0; minute < 1000 && !host().Settle(std::chrono::milliseconds(5)); ++minute)
        machine.clock().Advance(std::chrono::minutes(1));
    EXPECT_THAT(Run("newversion"), HasSubstr("tries again later"));
}

TEST_F(SetupTest, WaitsForARebootAfterAFailedInstallation) {
    Start();
    Offer("21.27.0.1 wizard=install result=3");
    EXPECT_THAT(Run("newversion"),
                AllOf(HasSubstr("after the next reboot"), HasSubstr("failed: error category 3")));
}

TEST_F(SetupTest, OffersToSendTheLogsOfAFailedInstallation) {
    host().environment->Set(u"ProductUpdateTest", u"1");
    Start();
    Offer("21.27.0.1 wizard=install result=10");
    EXPECT_THAT(Run("newversion"),
                AllOf(HasSubstr("Only the user can start"), HasSubstr("error category 10")));
    EXPECT_THAT(Run("clock +2m"), HasSubstr("The product couldn't be updated. May it send the logs?"));
}

// The variables are those that the setup would set.
TEST_F(SetupTest, ShowsNewAgreementsAfterAnUpgrade) {
    Start();
    Offer("21.27.0.1 wizard=install");
    ASSERT_THAT(Run("newversion"), HasSubstr("needs a reboot"));
    Run("upgrade");
    Stop();
    for (const auto& [name, value] : {std::pair{u"ProductVersion", u"21.27.0.1"},
                                      {u"UpgradedFromProductVersion", u"vesp;21.5.1.404;"},
                                      {u"ShouldShowNewAgreements", u"1"},
                                      {u"UseGDPR", u"1"}})
        host().environment->Set(name, value);
    Start();
    EXPECT_THAT(Run("newversion"), AllOf(HasSubstr("up to date"), HasSubstr("No new version")));
    const auto update = Get<bl::product_update::IProductUpdate>();
    bool show = false;
    EXPECT_EQ(update->ShouldShowUpgradeSuccess(show), tuva::sOk);
    EXPECT_TRUE(show);
    bl::product_update::IProductUpdate::Texts ids;
    EXPECT_EQ(update->GetAgreementIdsToShow(ids), tuva::sOk);
    EXPECT_THAT(ids, Contains("Marketing"));
    EXPECT_EQ(update->GetAgreementIdsToRead(ids), tuva::sOk);
    EXPECT_THAT(ids, Contains("Eula"));
}

TEST_F(SetupTest, RestoresIntrusionDetectionAfterAnUpgrade) {
    const auto install = [&] {
        ost::IdsSettings on;
        on.enabled = 1;
        ost::cProfileEx ids;
        ids.name = ids.type = u"ids";
        ids.cfg.settings = on.Clone();
        host().framework->AddProfile("Product", ids);
        Start();
    };
    const auto isOn = [&] {
        ost::IdsSettings ids;
        EXPECT_EQ(host().framework->taskManager().GetProfileInfo("ids", ids), ost::sOk);
        return ids.enabled != 0;
    };
    install();
    Offer("21.27.0.1 wizard=install");
    EXPECT_FALSE(isOn());
    Run("upgrade");
    Stop();
    install();
    EXPECT_TRUE(isOn());
}

// The version isn't announced. The device's manufacturer provides it at a URL that is preset on the device.
TEST_F(SetupTest, ChecksThePresetUrlUntilTheLicenseAgreementIsAccepted) {
    Start();
    Run("portal login ann open-sesame");
    Run("eula revoke");
    Store("", "UseUnifiedAppId", tuva::string8_t("1"));
    Store("ProductUpdate", "OemScenarioTfuUrl",
          tuva::string16_t(u"https://get.norvane.example/device/<RequestCounter>?key=<token>"));
    site.On("/device/1", {.body = Make("21.27.0.1 name=Z4W"),
                          .contentType = "application/octet-stream",
                          .headers = {{"ETag", "seven"}}});
    Restart();
    for (const char* line : {"net off", "clock +8d", "net on", "clock +1h"}) Run(line);
    ASSERT_FALSE(site.requests().empty());
    for (auto request : site.requests()) {
        const std::string token = request.target.substr(request.target.find('=') + 1);
        EXPECT_THAT(token, Not(IsEmpty()));
        EXPECT_THAT(Traces(), Not(HasSubstr(token)));
    }
    EXPECT_THAT(Run("newversion"), AllOf(HasSubstr("Only the user can start"), HasSubstr("21.27.0.1")));
    EXPECT_THAT(Run("status"), HasSubstr("NewVersionAvailable"));
    Run("eula accept");
    EXPECT_THAT(Run("newversion"), AllOf(HasSubstr("up to date"), HasSubstr("No new version")));
}

TEST_F(NewVersionTest, OffersTheVersionForANewLanguageAfterARestart) {
    vesp::LoopbackServer server("https://ipm.norvane.example");
    const auto offer = [](const std::string& locale, const std::string& version) {
        return R"({"id":"00112233-4455-6677-8899-aabbccddeeff","locale":")" + locale +
               R"(","content":{"type":2065118243,"value":{"contentId":")" + locale + R"(","newVersion":")" +
               version + R"("}}})";
    };
    Start();
    server.On("/index.json",
              {.body = R"({"items":[)" + offer("en", "21.27") + "," + offer("de", "21.28") + "]}"});
    Run("content 0x7B173423 update");
    EXPECT_THAT(Run("newversion"), HasSubstr("21.27"));
    Run("locale de");
    EXPECT_THAT(Run("newversion"), HasSubstr("21.27"));
    Restart();
    EXPECT_THAT(Run("newversion"), HasSubstr("21.28"));
}

TEST_F(NewVersionTest, PrefersTheVendorsMessageToACampaign) {
    vesp::LoopbackServer server("https://ipm.norvane.example");
    const auto offer = [&](const std::string& items) {
        server.On("/index.json", {.body = R"({"items":[)" + items + "]}"});
        Run("content 0x7B173423 update");
    };
    Start();
    Run("newversion offer 21.27.0.1 https://norvane.example/setup.exe");
    Run("task Updater start");
    offer(R"({"id":"00112233-4455-6677-8899-aabbccddeeff","content":{"type":2065118243,
              "value":{"contentId":"m","newVersion":"21.28"}}})");
    EXPECT_THAT(Run("newversion"), AllOf(HasSubstr("The download starts later"), HasSubstr("21.28")));
    Run("task Updater start");  // the campaign still exists
    EXPECT_THAT(Run("newversion"), HasSubstr("21.28"));
    offer("");
    EXPECT_THAT(Run("newversion"), AllOf(HasSubstr("up to date"), HasSubstr("No new version")));
}

TEST_F(NewVersionTest, OffersToSendTheLogOfAFailedUninstallation) {
    constexpr char kSection[] = "PreviousVersionUninstallFailedNotifier";
    const tuva::string16_t log = u"C:\\Logs\\uninstall.log";
    Start();
    machine.files().Write(log, "failed");
    Store(kSection, "IsPrevVerUninstFailed", true);
    Store(kSection, "PrevVerUninstLogPath", log);
    EXPECT_THAT(Restart(), Not(HasSubstr("newversion send")));
    EXPECT_THAT(Run("clock +1m"), HasSubstr("The previous version couldn't be removed."));

    const tuva::string16_t folder = product_platform::PersistentParam<tuva::string16_t>(
        *Get<product_platform::IBlPersistentStorage>(), {"ErrorReport", "LogsFolderPath"});
    EXPECT_EQ(machine.files().Read(PathIn(folder, u"uninstall.log")), "failed");
    EXPECT_EQ(Run("newversion cancel"), "");
    EXPECT_FALSE(machine.files().Exists(folder));
    EXPECT_EQ(Run("newversion cancel"), "newversion: no question about sending logs is pending\n");
}

}  // namespace
}  // namespace host
