#include "bl/core/product_hotfix.h"

#include "bl/core/lifecycle.h"
#include "bl/statistics/error_info_sender.h"
#include "bl/updater/hotfix_events.h"
#include "bl/updater/updater_events.h"
#include "testing/logic_test.h"
#include "tuva/host/latest_binaries.h"

namespace bl::patches {

using namespace product_platform;

extern const LogicRegistryRecord kProductHotfix;

namespace {

using ::testing::ElementsAre;
using tuva::result_t;
using tuva::string16_t;
using ::updater::IUpdateEvents;

struct ProductHotfixTest : vesp::LogicTest {
    struct Neighbours final
        : tuva::Implements<IBl, IHotfixAppliedEvent, statistics::IErrorInfoStatisticsSender,
                           qmxmain::IServiceUsingLatestBinaries> {
        void GetStartKind(StartupType& kind) override { kind = start; }
        bool IsInitMode() override { return false; }
        bool IsStartAfterReboot() override { return false; }
        bool IsStopping() override { return false; }
        result_t OnHotfixApplied(std::u16string_view name) override {
            return applied.emplace_back(name), tuva::sOk;
        }
        result_t SendErrorInfo(const statistics::ErrorInfo& error) override {
            return errors.emplace_back(error.error_type, error.error_detail), tuva::sOk;
        }
        void OnServiceUsingLatestBinaries() override { outdated = false; }
        void OnBinariesUpdated() override { outdated = true; }
        bool IsNotUsingLatestBinaries() override { return outdated; }

        StartupType start = StartupType::FirstStartAfterReboot;
        std::vector<std::u16string> applied;
        std::vector<std::pair<std::uint32_t, std::uint32_t>> errors;
        bool outdated = false;
    };

    ProductHotfixTest() {
        Put<IBl>(others);
        PutEvents<IUpdateEvents>();
        Register(kProductHotfix);
    }

    void Ready() { Fire(&IProductReadyEvent::OnProductReady); }
    void Startup() {
        Subscribe<IHotfixAppliedEvent>(others.get());
        Fire(&IStartupEvent::OnStartup, true);
    }
    void StartAgain() { Restart(), Ready(), Startup(); }
    void Install(std::u16string_view names) {
        Fire(&IHotfixUpdateFinishedEvent::OnHotfixUpdateFinished, names);
    }

    string16_t Ask(result_t (IProductHotfix::*question)(string16_t&)) {
        string16_t answer = u"stale";
        EXPECT_EQ((Get<IProductHotfix>().get()->*question)(answer), tuva::sOk);
        return answer;
    }
    string16_t Active() { return Ask(&IProductHotfix::GetFullHotfixName); }
    string16_t Pending() { return Stored<string16_t>("", "ProductHotfixNew").value_or(u""); }

    const tuva::InterfacePtr<Neighbours> others = tuva::Make<Neighbours>();
};

TEST_F(ProductHotfixTest, ActivatesPendingHotfixesAfterAReboot) {
    Store("", "ProductHotfix", string16_t(u"b"));
    Ready();
    Install(u"b..b");
    EXPECT_EQ(Pending(), u"");
    Install(u"c.ab");
    Install(u".a.c");
    EXPECT_EQ(Pending(), u"a.ab.b.c");
    EXPECT_EQ(Active(), u"b");

    others->start = StartupType::NotFirstStartInSession;
    StartAgain();
    EXPECT_EQ(Active(), u"b");

    others->start = StartupType::FirstStartAfterReboot;
    Restart();
    EXPECT_EQ(Active(), u"b");  // the product isn't ready yet
    Ready();
    Startup();
    EXPECT_EQ(Active(), u"a.ab.b.c");
    EXPECT_EQ(Ask(&IProductHotfix::GetLastHotfixName), u"c");
    EXPECT_EQ(Stored<string16_t>("", "ProductHotfix"), u"a.ab.b.c");
    EXPECT_EQ(Pending(), u"");
    StartAgain();
    EXPECT_THAT(others->applied, ElementsAre(u"a", u"ab", u"c"));
}

TEST_F(ProductHotfixTest, AnnouncesNoHotfixWhenStartupPrecedesProductReady) {
    EXPECT_EQ(Ask(&IProductHotfix::GetLastHotfixName), u"");
    Install(u"a");
    Startup();
    Ready();
    EXPECT_EQ(Ask(&IProductHotfix::GetLastHotfixName), u"a");
    EXPECT_THAT(others->applied, ElementsAre());
}

TEST_F(ProductHotfixTest, KeepsHotfixesPendingWhenTheActiveListCannotBeStored) {
    Install(u"a");
    machine.Fail("RegSetValueExW", {.error = winapi::ERROR_ACCESS_DENIED});
    Ready();
    EXPECT_EQ(Active(), u"a");
    EXPECT_EQ(Pending(), u"a");
    StartAgain();
    EXPECT_EQ(Stored<string16_t>("", "ProductHotfix"), u"a");
}

TEST_F(ProductHotfixTest, DetectsOutdatedBinariesOnlyAfterPatchCategoryUpdates) {
    Put<qmxmain::IServiceUsingLatestBinaries>(others);
    const auto outdates = [&](const char16_t* component, std::uint32_t marker, bool binary) {
        const ::updater::FileRecord file{
            .fileName = u"qmx.exe", .folder = u"C:\\Product", .marker = marker, .binaryReplaced = binary};
        Fire(&IUpdateEvents::ComponentInstalling, component);
        Fire(&IUpdateEvents::CheckingComponentUpdate, ::updater::ComponentUpdate{{{}, file}, component});
        Fire(&IUpdateEvents::ComponentInstalled, component);
        return Get<IProductHotfix>()->IsNotUsingLatestBinaries();
    };
    others->outdated = true;
    Ready();
    EXPECT_FALSE(outdates(u"dov21ntr", 1, true));
    EXPECT_FALSE(outdates(u"DOV21NTR", 0, true));
    EXPECT_FALSE(outdates(u"DOV21NTR", 1, false));
    EXPECT_TRUE(outdates(u"DOV21NTR", 1, true));
    EXPECT_THAT(Traces(),
                ::testing::HasSubstr("At least C:\\Product\\qmx.exe has been updated by NTR patch"));
}

TEST_F(ProductHotfixTest, ReportsFailuresOnOutdatedBinariesAtTheNextStart) {
    const auto check = [&] { return Get<IProductHotfix>()->CheckFailedByNotUsingLatestBinaries(); };
    const auto noted = [&] { return Stored<bool>("", "WasFailedByNotUsingLatestBinaries"); };
    others->outdated = true;
    EXPECT_FALSE(check());  // the host doesn't provide the service
    EXPECT_EQ(noted(), std::nullopt);

    Put<qmxmain::IServiceUsingLatestBinaries>(others);
    EXPECT_TRUE(check());
    EXPECT_EQ(noted(), true);
    StartAgain();  // without a statistics sender
    EXPECT_EQ(noted(), false);

    Put<statistics::IErrorInfoStatisticsSender>(others);
    others->outdated = true;
    EXPECT_TRUE(check());
    StartAgain();
    StartAgain();
    EXPECT_THAT(others->errors, ElementsAre(std::pair(1u, 0x65A07AA5u)));
}

}  // namespace
}  // namespace bl::patches
