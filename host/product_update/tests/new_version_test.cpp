#include "bl/core/persistent_param.h"
#include "host/process/installation.h"
#include "testing/loopback_server.h"
#include "testing/product/product_test.h"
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

TEST_F(NewVersionTest, ACampaignWaitsForItsTurn) {
    Start();
    EXPECT_THAT(Run("newversion"), AllOf(HasSubstr("WaitForNewVersion"), HasSubstr("No new version")));
    Run("newversion offer 21.26.1.404 https://norvane.example/setup.exe");
    Run("task Updater start");
    EXPECT_THAT(Run("newversion"), HasSubstr("No new version"));  // it is this one

    Run("newversion offer 21.27.0.1 https://norvane.example/setup.exe");
    Run("task Updater start");
    const auto waits = AllOf(HasSubstr("WaitFirstNtfSchedule"), HasSubstr("21.27.0.1"));
    EXPECT_THAT(Run("newversion"), waits);
    Restart();
    EXPECT_THAT(Run("newversion"), waits);
    Run("clock +25h");
    EXPECT_THAT(Run("newversion"), HasSubstr("WaitStartDownload"));

    Run("newversion off");
    EXPECT_THAT(Run("newversion"), AllOf(HasSubstr("Disabled"), HasSubstr("No new version")));
    Run("newversion on");
    EXPECT_THAT(Run("newversion"), HasSubstr("WaitForNewVersion"));
}

TEST_F(NewVersionTest, AMessageOfTheMakerGoesBeforeACampaign) {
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
    EXPECT_THAT(Run("newversion"), AllOf(HasSubstr("WaitFirstNtfSchedule"), HasSubstr("21.28")));
    Run("task Updater start");  // the campaign is still there
    EXPECT_THAT(Run("newversion"), HasSubstr("21.28"));
    offer("");
    EXPECT_THAT(Run("newversion"), AllOf(HasSubstr("WaitForNewVersion"), HasSubstr("No new version")));
}

TEST_F(NewVersionTest, AFailedRemovalOfThePreviousVersionIsOfferedAsAReport) {
    constexpr char kSection[] = "PreviousVersionUninstallFailedNotifier";
    const tuva::string16_t log = u"C:\\Logs\\uninstall.log";
    Start();
    machine.files().Write(log, "failed");
    Store(kSection, "IsPrevVerUninstFailed", true);
    Store(kSection, "PrevVerUninstLogPath", log);
    EXPECT_THAT(Restart(), Not(HasSubstr("newversion send")));
    EXPECT_THAT(Run("clock +1m"), HasSubstr("The previous version could not be removed."));

    const tuva::string16_t folder = product_platform::PersistentParam<tuva::string16_t>(
        *Get<product_platform::IBlPersistentStorage>(), {"ErrorReport", "LogsFolderPath"});
    EXPECT_EQ(machine.files().Read(PathIn(folder, u"uninstall.log")), "failed");
    Run("newversion cancel");
    EXPECT_FALSE(machine.files().Exists(folder));
}

}  // namespace
}  // namespace host
