#include "testing/ui_update.h"

#include <regex>

#include "bl/ipm/ipm_service.h"
#include "bl/updatable_ui/updatable_ui_settings.h"
#include "bl/updater/update_categories.h"
#include "host/process/installation.h"
#include "host/updater/publisher.h"
#include "testing/loopback_server.h"
#include "testing/product/product_test.h"
#include "tuva/text.h"
#include "tuva/windows/handle.h"
#include "winapi/files.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"

namespace host {
namespace {

using namespace testing;
using vesp::LoopbackServer;

const std::u16string kPage = PathIn(kProductFolder, u"UI\\main.html");
const std::u16string kUpdates = PathIn(kDataFolder, u"UpdatableUi");
constexpr char kRestartUi[] = "The user interface needs a restart";

struct Nobody final : tuva::Implements<::ipm::IContentAsyncCallback> {
    tuva::result_t OnContentReady(::ipm::IContentArray*) override { return tuva::sOk; }
    tuva::result_t OnContentIsNotAvailable(::ipm::IpmContentUpdateStatus) override { return tuva::sOk; }
};

template <class Record>
std::string Typed(const std::string& value) {
    return R"({"type":)" + std::to_string(static_cast<std::uint32_t>(Record::kSerId)) + R"(,"value":)" +
           value + "}";
}

struct UiUpdateTest : ProductTest {
    UiUpdateTest() {
        Start();
        Run("clock +90s");  // from now on, the interface is ready immediately
        old = Page();
        update = {.oldFiles = {{"UI\\main.html", old}}, .newFiles = {{"UI\\main.html", "new"}}};
    }

    static std::string InTenDays() {
        const auto day = tuva::datetime::ToSystemTime(
            tuva::DateTime(tuva::DateTime::Now().ticks() + 10 * 86'400 * tuva::DateTime::kPerSecond));
        return std::to_string(day.wYear) + "-" + std::to_string(day.wMonth) + "-" + std::to_string(day.wDay);
    }
    void Offer(const std::string& id, const std::string& expirationDate = InTenDays()) {
        const std::string index = update.Index();
        const std::string settings = Typed<::ipm::UpdatableUiSettings>(
            R"({"indexUrl":"https://ui.norvane.example/index.json","indexChecksum":")" + vesp::Sha256(index) +
            R"(","expirationDate":")" + expirationDate + R"("})");
        offers->On("/index.json",
                   {.body = R"({"items":[{"id":"00112233-4455-6677-8899-aabbccddeeff","content":)" +
                            Typed<::ipm::AppConfigSettings>(R"({"contentId":")" + id + R"(","settings":[)" +
                                                            settings + "]}") +
                            "}]}"});
        files->On("/index.json", {.body = index});
        files->On("/data.zip", {.body = update.Archive()});
    }
    std::string Page() { return machine.files().Read(kPage); }
    bool Traced(const char* pattern) const { return std::regex_search(Traces(), std::regex(pattern)); }
    // Doesn't wait for the result.
    void LookForOffers() {
        std::ignore = Get<::ipm::IIpmService>()->GetUpdatedCustomizableContentAsync(
            ::ipm::AppConfigSettings::kSerId, nullptr, tuva::Make<Nobody>().get(), nullptr);
    }
    std::string State() {
        const std::string status = Run("status"), label = "UI files:";
        const std::size_t begin = status.find_first_not_of(' ', status.find(label) + label.size());
        return status.substr(begin, status.find('\n', begin) - begin);
    }

    std::optional<LoopbackServer> offers{"https://ipm.norvane.example"}, files{"https://ui.norvane.example"};
    std::string old;
    vesp::UiUpdate update;
};

TEST_F(UiUpdateTest, AppliesAnUpdateUntilItExpires) {
    EXPECT_EQ(State(), "no update");
    Offer("first");
    EXPECT_THAT(Run("content config update"), HasSubstr(kRestartUi));
    EXPECT_EQ(Page(), "new");
    EXPECT_EQ(State(), "update first waits for a restart of the user interface");
    Run("ui off"), Run("ui on");
    EXPECT_EQ(State(), "update first is applied");

    offers.reset(), files.reset();
    Restart();
    EXPECT_EQ(State(), "update first is applied");
    EXPECT_EQ(Page(), "new");
    EXPECT_THAT(Run("clock +240h"), HasSubstr(kRestartUi));
    EXPECT_EQ(Page(), old);
    EXPECT_TRUE(machine.files().Exists(PathIn(kUpdates, u"first")));
    Run("ui off"), Run("ui on");
    EXPECT_EQ(State(), "no update");
    EXPECT_FALSE(machine.files().Exists(PathIn(kUpdates, u"first")));
}

TEST_F(UiUpdateTest, TriesAgainAfterADamagedArchive) {
    Offer("first");
    std::string damaged = update.Archive();
    damaged[damaged.size() / 2] ^= 1;
    files->On("/data.zip", {.body = damaged});
    Run("content config update");
    EXPECT_EQ(State(), "no update");
    EXPECT_EQ(Page(), old);
    EXPECT_TRUE(Traced("Failed to download update from .*0x8000005[aA]"));

    files->On("/data.zip", {.body = update.Archive()});
    Run("ui off"), Run("ui on");
    EXPECT_EQ(Page(), "new");
}

TEST_F(UiUpdateTest, RequiresSignaturesForProgramsAndFilesThatControlTrust) {
    const std::string program = winapi::MakeImageFile({.version = "21.26"}),
                      signedProgram = updater::SignImage(program);
    const auto pathOf = [](const std::string& name) {
        return PathIn(kProductFolder, tuva::text::Cast<tuva::string16_t>(std::string_view(name)));
    };
    const auto read = [&](const std::string& name) {
        return machine.files().Exists(pathOf(name)) ? machine.files().Read(pathOf(name)) : "missing";
    };
    machine.files().Write(pathOf("helper.dat"), program);
    machine.files().Write(pathOf("service.config"), "old");
    const std::pair<std::string, std::string> refused[] = {{"UI\\main.html", program},
                                                           {"helper.dat", "no program"},
                                                           {"publisher.pem", "somebody else's"},
                                                           {"Publisher.PEM.", "somebody else's"},
                                                           {"crypto_ssl.config", "somebody else's"}};
    for (const auto& [name, content] : refused) {
        const std::string before = read(name);
        update = {.newFiles = {{name, content}}};
        Offer("first");
        EXPECT_THAT(Run("content config update"),
                    HasSubstr(name + " isn't signed by the publisher, or is damaged"));
        EXPECT_EQ(read(name), before) << name;
    }
    {  // a locked file can't be read, so it counts as a program
        const tuva::windows::Handle lock(winapi::CreateFileW(
            pathOf("helper.dat").c_str(), winapi::GENERIC_READ, 0, nullptr, winapi::OPEN_EXISTING, 0, {}));
        update = {.newFiles = {{"helper.dat", "no program"}}};
        Offer("first");
        EXPECT_THAT(Run("content config update"), HasSubstr("helper.dat isn't signed by the publisher"));
    }
    update = {.newFiles = {{"helper.dat", signedProgram}, {"service.config", "new"}}};
    Offer("first");
    Run("content config update");
    for (const auto& [name, content] : update.newFiles) EXPECT_EQ(read(name), content) << name;
}

TEST_F(UiUpdateTest, BlocksNewVersionsButKeepsTheUsersSetting) {
    Offer("first");
    Run("content config update"), Run("ui off"), Run("ui on");
    EXPECT_THAT(Run("newversion"), HasSubstr("new versions are off"));
    Run("newversion off");
    Run("clock +240h"), Run("ui off"), Run("ui on");
    ASSERT_EQ(State(), "no update");
    EXPECT_THAT(Run("newversion"), HasSubstr("new versions are off"));
    Run("newversion on");
    EXPECT_THAT(Run("newversion"), HasSubstr("up to date"));
}

TEST_F(UiUpdateTest, NeverReappliesAnUpdateAfterACrash) {
    Run("reports crash");
    Run("clock +1s");
    Offer("first");
    Run("content config update"), Run("ui off");
    EXPECT_THAT(Run("ui on"), HasSubstr("has crashed")) << "this crash was before the update";
    ASSERT_EQ(State(), "update first is applied");
    Run("reports crash");
    Run("ui off");
    EXPECT_THAT(Run("ui on"), HasSubstr(kRestartUi));
    EXPECT_EQ(Page(), old);
    Run("ui off"), Run("ui on");
    EXPECT_EQ(State(), "no update");
    Restart();
    Run("content config update");
    EXPECT_EQ(Page(), old);
    Offer("second");
    Run("content config update");
    EXPECT_EQ(Page(), "new");
}

TEST_F(UiUpdateTest, RemovesTheUpdateWhenTheProductIsUpgraded) {
    Offer("first");
    Run("content config update"), Run("ui off"), Run("ui on");
    ASSERT_EQ(Page(), "new");
    ASSERT_THAT(Run("newversion"), HasSubstr("new versions are off"));
    offers.reset(), files.reset();
    Run("upgrade");
    Restart();
    EXPECT_EQ(Page(), old);
    EXPECT_EQ(State(), "no update");
    EXPECT_THAT(Run("newversion"), HasSubstr("up to date"));

    offers.emplace("https://ipm.norvane.example"), files.emplace("https://ui.norvane.example");
    Offer("second");
    Run("content config update");
    EXPECT_EQ(Page(), "new");
}

TEST_F(UiUpdateTest, RestoresFilesInUseAtTheNextReboot) {
    Offer("first");
    Run("content config update"), Run("ui off"), Run("ui on");
    offers->On("/index.json", {.body = R"({"items":[]})"});
    machine.Fail("MoveFileW", {.error = 32, .about = "main.html"});
    Run("content config update");
    EXPECT_EQ(State(), "update first is rolled back at the next reboot");
    Restart();
    EXPECT_EQ(State(), "update first is rolled back at the next reboot");
    EXPECT_EQ(Page(), "new");
    Stop();
    machine.clock().Advance(std::chrono::minutes(1));
    machine.Reboot();
    machine.accounts().LogOn(u"User", 1);
    EXPECT_EQ(Page(), old);
    Start();
    EXPECT_EQ(State(), "no update");
}

TEST_F(UiUpdateTest, AppliesOnlyUpdatesWhoseRulesMatch) {
    const std::pair<const char*, bool> rules[] = {
        {R"([{"rule":"InstallType","value":"Migration"}])", false},
        {R"([{"rule":"FeatureUsed","value":"Forever:nothing"}])", false},
        {R"([{"rule":"Moon","value":"full"}])", false},
        {R"([{"rule":"InstallType","value":"Install"},{"rule":"FeatureUsed","value":"Never:nothing"}])",
         true}};
    for (const auto& [rule, fits] : rules) {
        update.rules = rule;
        Offer("first");
        Run("content config update");
        EXPECT_EQ(Page(), fits ? "new" : old) << rule;
        if (!fits) EXPECT_EQ(State(), "no update") << rule;
    }
}

TEST_F(UiUpdateTest, IgnoresInvalidAndExpiredOffers) {
    const std::tuple<const char*, const char*, bool> offers[] = {
        {"..", "2030-1-1", false},       {"a\\..\\..", "2030-1-1", false}, {"first", "2026-1-5", false},
        {"first", "2030-13-1", false},   {"first", "2030-1", false},       {"first", "tomorrow", false},
        {"first", "2030-01-01-x", true},
    };
    for (const auto& [id, date, fits] : offers) {
        Offer(id, date);
        Run("content config update");
        EXPECT_EQ(Page(), fits ? "new" : old) << id << " " << date;
    }
}

TEST_F(UiUpdateTest, BlocksProductUpdatesUntilTheUiUpdateExpires) {
    const auto updater = Get<product_platform::IUpdateCategoriesProvider>();
    const auto mayUpdate = [&](const char16_t* category) {
        return updater->CheckComponent(category) == tuva::sOk;
    };
    EXPECT_TRUE(mayUpdate(u"DOV21") && mayUpdate(u"DOV21NTR"));
    Offer("first");
    Run("content config update");
    EXPECT_FALSE(mayUpdate(u"DOV21") || mayUpdate(u"DOV21NTR"));
    EXPECT_TRUE(mayUpdate(u"other"));
    Run("ui off"), Run("ui on");
    EXPECT_FALSE(mayUpdate(u"DOV21"));
    Run("clock +240h");
    EXPECT_TRUE(mayUpdate(u"DOV21"));
}

TEST_F(UiUpdateTest, RestartsACanceledDownloadAtTheNextStart) {
    Offer("first");
    files->On("/data.zip", [&](auto&) { return files->Hold(), LoopbackServer::Reply{}; });
    LookForOffers();
    files->AwaitHeld();
    files->On("/data.zip", {.body = update.Archive()});
    Restart();
    EXPECT_EQ(Page(), "new");
}

TEST_F(UiUpdateTest, TriesAgainAfterAServerStopsResponding) {
    Offer("first");
    files->On("/data.zip", [&](auto&) { return files->Hold(), LoopbackServer::Reply{}; });
    LookForOffers();
    files->AwaitHeld();
    for (int minute = 0; minute < 20 && !Traced("Failed to download update"); ++minute) {
        for (int second = 0; second < 60; ++second) {
            machine.clock().Advance(std::chrono::seconds(1));
            host().Settle(std::chrono::milliseconds(1));
        }
    }
    EXPECT_EQ(State(), "no update");
    files->On("/data.zip", {.body = update.Archive()});
    Run("ui off"), Run("ui on");
    EXPECT_EQ(Page(), "new");
}

TEST_F(UiUpdateTest, ReportsWhenNoUpdateArrivesAtTheFirstStart) {
    Run("clock +30s");
    EXPECT_TRUE(Traced("FirstStartDownloadTimeout"));
}

}  // namespace
}  // namespace host
