/*
 * Checks how the updater's filter string and category lists are put together, and how tasks are
 * restarted and components forced around an update. The fixture describes an installation through
 * environment variables and a fake hotfix service, then registers the two logics under test; tests
 * add profiles and subscribers and query the services by interface. Categories come from profiles,
 * product components and collecting subscribers, pass the filtering subscribers and end up as the
 * componentid part of the filters. Service filters are kept between calls, so a test needs Restart
 * to see a changed hotfix.
 */
#include "bl/updater/components_updater.h"

#include "bl/core/lifecycle.h"
#include "bl/core/product_features.h"
#include "bl/core/product_hotfix.h"
#include "testing/fake_agreements.h"
#include "update_filters.h"
#include "update_fixture.h"
#include "winapi/machine/system.h"

namespace bl::updater {
namespace {

using enum categories_suite;
using tuva::string16_t;

// What the fixture's environment and machine yield. The empty hotfix name held by FakeHotfix
// appears as patch=0.
constexpr char16_t kInstallation[] =
    u"app=vesp 21.0.1.2:lang=en-US;de:patch=0:arch=i386:sysarch=x64:os=Win-1000-W-0";

struct FakeHotfix final : tuva::Implements<IProductHotfix> {
    result_t GetFullHotfixName(string16_t&) override { return tuva::eUnexpected; }
    // Once last is empty, value() throws std::bad_optional_access, which lets a test play a
    // failing hotfix service.
    result_t GetLastHotfixName(string16_t& name) override { return name = last.value(), tuva::sOk; }
    bool IsNotUsingLatestBinaries() override { return false; }
    bool CheckFailedByNotUsingLatestBinaries() override { return false; }
    std::optional<string16_t> last = u"";
};

// Gives fixed verdicts: NO is refused, BAD makes the check throw, and other names pass. Tests
// subscribe it for single interfaces, so they choose which hooks take effect.
struct Subscriber final : tuva::Implements<ITaskUpdateCategoryFilterEvent, IComponentFilterEvent,
                                           ICollectUpdateComponentsEvent, ICollectTaskComponentsEvent> {
    bool AcceptCategory(std::string_view, std::u16string_view category) override {
        return IsComponentAllowed(category);
    }
    bool IsComponentAllowed(std::u16string_view name) override {
        if (name == u"BAD") throw std::runtime_error("bad");
        return name != u"NO";
    }
    result_t OnCollectUpdateComponents(categories_suite, UpdateCategories& components) override {
        // Appends to the given list, whereas OnCollectTaskComponents replaces its own. HUXCFG and
        // VESP still have to appear in the filters in both cases.
        return components.push_back(u"NO"), tuva::sOk;
    }
    result_t OnCollectTaskComponents(UpdaterStartInitiator startType, UpdateCategories& components) override {
        EXPECT_EQ(startType, UpdaterStartInitiator::Unknown);
        return components = {u"TASK", u"BAD"}, tuva::sOk;
    }
};

struct ComponentsUpdaterTest : UpdateFixture {
    ComponentsUpdaterTest() {
        environment->Set(u"UpdaterAppType", u"vesp");
        environment->Set(u"ProductVersion", u"21.0.1.2");
        environment->Set(u"LocalizationList", u"en-US;de");
        Put<IProductHotfix>(hotfix);
        PutEvents<::updater::IUpdaterTaskStateEvent>();
        Register(kTaskUpdateCategories);
        Register(kComponentsUpdater);
    }

    string16_t ServiceFilters() {
        string16_t filters;
        EXPECT_EQ(Get<IUpdateFilters>()->GetServiceFilters(filters), tuva::sOk);
        return filters;
    }
    string16_t TaskFilters(categories_suite suite) {
        string16_t filters;
        EXPECT_EQ(Get<IUpdateFilters>()->GetTaskFilters(suite, UpdaterStartInitiator::Unknown, filters),
                  tuva::sOk);
        return filters;
    }
    UpdateCategories Categories(categories_suite suite) {
        UpdateCategories categories;
        EXPECT_EQ(Get<IUpdateCategoriesProvider>()->GetCategories(suite, categories), tuva::sOk);
        return categories;
    }

    const tuva::InterfacePtr<FakeHotfix> hotfix = tuva::Make<FakeHotfix>();
    const tuva::InterfacePtr<Subscriber> subscriber = tuva::Make<Subscriber>();
};

TEST_F(ComponentsUpdaterTest, KeepsTheInstallationsFiltersUntilTheNextStart) {
    EXPECT_EQ(ServiceFilters(), kInstallation);
    // The filters were built by the first call and must not follow this change; the Restart below
    // builds them anew.
    hotfix->last = u"B";
    EXPECT_EQ(ServiceFilters(), kInstallation);
    Restart();
    EXPECT_NE(ServiceFilters().find(u":patch=B:"), string16_t::npos);
    hotfix->last.reset();  // GetLastHotfixName throws
    Restart();
    // A failed query leaves the patch value empty, unlike the 0 that stands for an empty hotfix
    // name.
    EXPECT_NE(ServiceFilters().find(u":patch=:"), string16_t::npos);

    // Empty filters make both getters fail with eNotInitialized, and the caller's string must stay
    // as it was.
    EXPECT_EQ(Get<IComponentsUpdaterSetup>()->SetFilters(u""), tuva::sOk);
    string16_t filters = u"old";
    EXPECT_EQ(Get<IUpdateFilters>()->GetServiceFilters(filters), tuva::eNotInitialized);
    EXPECT_EQ(Get<IUpdateFilters>()->GetTaskFilters(All, {}, filters), tuva::eNotInitialized);
    EXPECT_EQ(filters, u"old");
}

TEST_F(ComponentsUpdaterTest, NamesEveryWindowsVersion) {
    // Each row is tried as a workstation and then as a server. Version 4.0 has no name of its own
    // and gives plain Win, 6.1 drops its service pack, and for version 10 major and minor run
    // together, so 10.1 gives 1001.
    const struct {
        std::uint32_t major, minor, servicePack;
        std::u16string_view workstation, server;
    } kCases[] = {
        {4, 0, 6, u"Win", u"Win"},
        {5, 0, 4, u"Win-2000-Pro-SP4", u"Win-2000-Srv-SP4"},
        {5, 1, 0, u"Win-XP-Rel", u"Win-XP-Rel"},
        {5, 2, 1, u"Win-XPx64-SP1", u"Win-2003-SP1"},
        {6, 0, 2, u"Win-Vista-SP2", u"Win-2008-SP2"},
        {6, 1, 1, u"Win-7", u"Win-2008-R2"},
        {6, 2, 0, u"Win-8", u"Win-2012"},
        {6, 3, 0, u"Win-81", u"Win-2012R2"},
        {10, 1, 0, u"Win-1001-W-0", u"Win-1001-S-0"},
    };
    for (const auto& [major, minor, servicePack, workstation, server] : kCases) {
        tuva::sys_info::OsInfo os{.major = major, .minor = minor, .servicePackMajor = servicePack};
        EXPECT_EQ(GetOsFilterName(os), workstation);
        os.isServer = 1;
        EXPECT_EQ(GetOsFilterName(os), server);
    }
    // Set after the table, whose 5.2 server row expects Win-2003-SP1. With the metric on, service
    // pack 1 gives Win-2003-R2, but service pack 2 still keeps its own name.
    machine.facts()->metrics[winapi::SM_SERVERR2] = 1;
    EXPECT_EQ(GetOsFilterName({.major = 5, .minor = 2, .servicePackMajor = 1, .isServer = 1}),
              u"Win-2003-R2");
    EXPECT_EQ(GetOsFilterName({.major = 5, .minor = 2, .servicePackMajor = 2, .isServer = 1}),
              u"Win-2003-SP2");
}

TEST_F(ComponentsUpdaterTest, ReadsTheCategoriesOfAProfile) {
    environment->Set(u"More", u"x;no");
    // Expands to b;x;no;bad;a; and so yields six entries, the last one empty because of the final
    // semicolon. Names are upper-cased and keep their order.
    AddProfile(u"Scan", u"b;%More%;bad;a;");
    const auto tasks = Get<ITaskUpdateCategories>();
    UpdateCategories categories;
    EXPECT_EQ(tasks->GetCategories("Scan", categories), tuva::sOk);
    EXPECT_THAT(categories, ElementsAre(u"B", u"X", u"NO", u"BAD", u"A", u""));
    // From here on NO is refused, and BAD is dropped because its check throws; the exception must
    // not end the whole query.
    Subscribe<ITaskUpdateCategoryFilterEvent>(subscriber.get());
    EXPECT_EQ(tasks->GetCategories("Scan", categories), tuva::sOk);
    // An unknown profile leaves the list from the call before untouched, as the next check shows.
    // Updater, by contrast, succeeds and clears it.
    EXPECT_EQ(tasks->GetCategories("Nobody", categories), tuva::eNotFound);
    EXPECT_THAT(categories, ElementsAre(u"B", u"X", u"A", u""));
    EXPECT_EQ(tasks->GetCategories("Updater", categories), tuva::sOk);
    EXPECT_THAT(categories, IsEmpty());
}

TEST_F(ComponentsUpdaterTest, IncludesProfilesAccordingToTheSuite) {
    AddProfile(u"On", u"on;WFD");
    AddProfile(u"Off", u"off", false);
    EXPECT_EQ(taskManager->EnableProfile("Product", false, false, nullptr), ost::sOk);
    // ON comes from here and from the profile On, yet is listed once.
    EXPECT_EQ(Get<IComponentsUpdaterSetup>()->SetProductComponents({u"ON", u"DOV21"}), tuva::sOk);
    // Used leaves out the disabled profile Off, while All below takes it in.
    EXPECT_THAT(Categories(Used), ElementsAre(u"DOV21", u"HUXCFG", u"ON", u"VESP", u"WFD"));
    // The new product type removes WFD even from All, though its profile is still enabled.
    environment->Set(u"ProductType", u"zozazid");
    EXPECT_THAT(Categories(All), ElementsAre(u"DOV21", u"HUXCFG", u"OFF", u"ON", u"VESP"));
    // The name finds the profile Off in spite of its case. The string behind c_str() dies with
    // this statement, so a service that kept the pointer would read dead memory in the next call.
    EXPECT_EQ(Get<IComponentsUpdaterSetup>()->SetAlwaysIncludedProfiles({std::string("off").c_str()}),
              tuva::sOk);
    // Off now counts as used although it is disabled, while HUXCFG and VESP, present in both lists
    // above, drop out.
    EXPECT_THAT(Categories(Used), ElementsAre(u"DOV21", u"OFF", u"ON"));
}

TEST_F(ComponentsUpdaterTest, LetsSubscribersAddAndRefuseComponents) {
    Subscribe<IComponentFilterEvent>(subscriber.get());
    Subscribe<ICollectUpdateComponentsEvent>(subscriber.get());
    Subscribe<ICollectTaskComponentsEvent>(subscriber.get());
    const string16_t start = string16_t(kInstallation) + u":componentid=";
    // For Used, NO is refused, BAD is dropped because its check throws, and TASK stays. All
    // applies neither the filter nor the task hook, so NO gets in and TASK doesn't. Configuration
    // yields CONFIG alone.
    EXPECT_EQ(TaskFilters(Used), start + u"HUXCFG;TASK;VESP");
    // Unknown is traced as an unsigned number: 4294967295 has all 32 bits set.
    EXPECT_THAT(Traces(), HasSubstr("which categories suite = [Used] task start type = [4294967295]"));
    EXPECT_EQ(TaskFilters(All), start + u"HUXCFG;NO;VESP");
    EXPECT_EQ(TaskFilters(Configuration), start + u"CONFIG");
    EXPECT_EQ(Get<IUpdateCategoriesProvider>()->CheckComponent(u"NO"), tuva::eProhibited);
}

TEST_F(ComponentsUpdaterTest, ReplacesAliasesWithTheirCategories) {
    // The last definition of a name wins, so A becomes D and not B and C. VESP becomes X and Y,
    // the bare huxcfg defines nothing, and the part with an empty name is ignored.
    environment->Set(u"CategoryAlias", u"a=b,c  huxcfg vesp=\tx,y\t a=d =,");
    UpdateCategories categories{u"a", u"A"};
    EXPECT_EQ(Get<IUpdateCategoriesProvider>()->GetExpandedCategories(All, categories), tuva::sOk);
    // The suite's own categories join the given ones before aliases are replaced, which is where
    // HUXCFG, X and Y come from. Lower-case a stays, as aliases are looked up by their upper-case
    // name.
    EXPECT_THAT(categories, ElementsAre(u"a", u"D", u"HUXCFG", u"X", u"Y"));
}

TEST_F(ComponentsUpdaterTest, RestartsFailedTasksAfterAnUpdateOfTheirComponent) {
    using Session = product::TaskSessionState;
    // A restart needs a failed task whose component was updated. Other lacks the component and
    // Fine lacks the failure, so each condition is tested on its own.
    const auto failed = [](ost::cProfileEx& profile) {
        profile.state = TaskState::Failed, profile.persistent = 1;
    };
    AddProfile(u"Failed", u"a", true, failed);
    AddProfile(u"Other", u"b", true, failed);
    AddProfile(u"Fine", u"a", true, [](ost::cProfileEx& profile) { profile.persistent = 1; });
    AddProfile(u"Off", u"off", false);
    const auto updating = Get<IUpdatingCategories>();
    Fire(&::updater::IUpdateProcessEvents::OnUpdateStarted);
    EXPECT_THAT(updating->GetUpdatingCategories(), ElementsAre(u"A", u"B", u"HUXCFG", u"VESP"));
    // The lower-case component still finds category A. Fine is noted too although it didn't fail,
    // so the state has to be checked again when the update ends.
    Fire(&::updater::IUpdateProcessEvents::OnComponentsUpdating, ::updater::ComponentUpdate{{}, u"a"});
    EXPECT_THAT(Traces(), HasSubstr("restarted later: A: [FAILED, FINE]"));

    // Reports a state of the named task and returns what became of the profile Failed. The order
    // of the calls matters: the first three must change nothing, being another task, an updater
    // still running, and kNone with kFinished. Only then does kOver restart the profile, with the
    // task name matched regardless of case.
    const auto end = [&](std::string_view task, Session state) {
        Fire(&::updater::IUpdaterTaskStateEvent::OnTaskStateChanged, 0u, task, 0u, state);
        return Read<ost::cProfileBase>("Failed").state;
    };
    EXPECT_EQ(end("RollbackUpdate", {Session::kOver}), TaskState::Failed);
    EXPECT_EQ(end("Updater", {Session::kRunning}), TaskState::Failed);
    EXPECT_EQ(end("Updater", {Session::kNone, Session::kFinished}), TaskState::Failed);
    EXPECT_EQ(end("UPDATER", {Session::kOver}), TaskState::Running);
    EXPECT_EQ(Read<ost::cProfileBase>("Other").state, TaskState::Failed);
    EXPECT_EQ(Read<ost::cProfileBase>("Fine").state, TaskState::NeverRun);

    // With corrupted bases the set is no longer limited to enabled profiles, so OFF appears.
    Raise("BasesCorrupted");
    Fire(&::updater::IUpdateProcessEvents::OnUpdateStarted);
    EXPECT_THAT(updating->GetUpdatingCategories(), testing::Contains(u"OFF"));
}

TEST_F(ComponentsUpdaterTest, ReportsMalfunctionsAndNeededRunsToTheHost) {
    const auto state = Get<IProductMalfunctionState>();
    for (const char* raised : {"BasesCorrupted", "UpdateNotAuto", "TasksMalfunction"}) {
        // The second list names BasesCorrupted in each round; in the first it is raised as well,
        // and raising wins. UpdateNotAuto is the one state beginning with U, and it must not count
        // as a malfunction.
        Fire(&IProductStateChangedEvent::OnProductStateChanged,
             ProductStateChange{{raised}, {"BasesCorrupted"}});
        EXPECT_EQ(state->IsMalfunction(), raised[0] != 'U');
    }

    const auto accepted = tuva::Make<vesp::FakeAgreements>("Eula");
    Put<agreements::IAgreementsService>(accepted);
    // True as soon as a subscriber gives an answer at all.
    const auto needed = [&](std::string_view task) {
        return Hub<ITaskRunNeededEvent>()
            ->FirstAnswer(std::identity(), &ITaskRunNeededEvent::IsTaskRunNeeded, task)
            .has_value();
    };
    EXPECT_FALSE(needed("Updater"));
    EXPECT_EQ(Get<IComponentsUpdaterSetup>()->SetAlwaysUpdateComponents({u"VESP"}), tuva::sOk);
    EXPECT_TRUE(needed("Updater"));
    // Here the task name is compared with case, unlike UPDATER at the end of an update.
    EXPECT_FALSE(needed("updater"));
    // A refused agreement outweighs the component that is always to be updated.
    accepted->Answer("Eula", false);
    EXPECT_FALSE(needed("Updater"));
}

TEST_F(ComponentsUpdaterTest, SkipsOnlyUnreadableComponents) {
    // Returns the information it holds, or eNotFound when it holds none, to play an unreadable
    // component.
    struct Source final : tuva::Implements<IComponentInformation> {
        explicit Source(std::optional<ComponentInformation> given) : known(std::move(given)) {}
        result_t GetComponentInformation(ComponentInformation& component) override {
            return known ? (component = *known, tuva::sOk) : tuva::eNotFound;
        }
        std::optional<ComponentInformation> known;
    };
    const auto checker = Get<IComponentsUpdateChecker>();
    // An offered component that can't be read is skipped with sFalse. The readable ones below get
    // sOk whether forced or not, so the difference has to be read from the trace.
    EXPECT_EQ(checker->ShouldUpdateComponent("A", nullptr, *tuva::Make<Source>(std::nullopt)), tuva::sFalse);

    // Dates are plain tick counts, and ForceInstallReleaseDate is 50 in each row. ForceInstall
    // needs a release at 50 or later and a local date before 50: 50 against 49 is forced, 49
    // against 10 and 60 against 50 aren't. A local date with all bits set is forced as well.
    // ForceInstallAnyDate forces with 1 whatever the dates, but not with 0.
    const struct {
        const char *key, *value;
        std::uint64_t released, local;
        bool forced;
    } kCases[] = {
        {"ForceInstallAnyDate", "1", 10, 60, true}, {"ForceInstallAnyDate", "0", 50, 10, false},
        {"ForceInstall", "yes", 50, 49, true},      {"ForceInstall", "1", 49, 10, false},
        {"ForceInstall", "1", 60, 50, false},       {"ForceInstall", "1", 60, ~0ull, true},
    };
    for (const auto& [key, value, released, local, forced] : kCases) {
        // Earlier rows leave the same phrases in the trace, so the search starts behind them.
        const std::size_t before = Traces().size();
        const auto offered = tuva::Make<Source>(
            ComponentInformation{DateTime(released), {{key, value}, {"ForceInstallReleaseDate", "50"}}});
        const auto installed = tuva::Make<Source>(ComponentInformation{DateTime(local), {}});
        EXPECT_EQ(checker->ShouldUpdateComponent("A", installed.get(), *offered), tuva::sOk);
        EXPECT_THAT(Traces().substr(before),
                    HasSubstr(forced ? "Forced or always update" : "ShouldUpdateResult = 0"));
    }
}

}  // namespace
}  // namespace bl::updater
