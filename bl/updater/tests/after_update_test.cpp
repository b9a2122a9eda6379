// Tests of restart requests and the update history.
#include "bl/core/init_mode.h"
#include "bl/core/tm_events.h"
#include "bl/updater/reboot_after_update.h"
#include "bl/updater/update_history.h"
#include "bl/updater/updater_events.h"
#include "testing/fake_reboot_manager.h"
#include "testing/logic_test.h"

namespace bl::updater {

using namespace product_platform;

extern const LogicRegistryRecord kRebootAfterUpdate, kUpdateHistory;

namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Pair;
using tuva::DateTime;
using tuva::result_t;
using tuva::string16_t;
using ::updater::ComponentUpdate;
using ::updater::FileRecord;
using ::updater::IUpdateProcessEvents;

FileRecord File(const char16_t* actions, std::uint64_t seconds = 0) {
    return {.marker = 1, .actions = actions, .restartDelay = seconds * DateTime::kPerSecond + 999};
}

struct RebootAfterUpdateTest : vesp::LogicTest {
    RebootAfterUpdateTest() {
        Put<IRebootManager>(reboots);
        PutEvents<IUpdateProcessEvents>();
        Register(kRebootAfterUpdate);
        Create(kRebootAfterUpdate);
    }
    std::vector<std::string> Update(const std::vector<ComponentUpdate>& components) {
        Fire(&IUpdateProcessEvents::OnUpdateStarted);
        for (const ComponentUpdate& component : components)
            Fire(&IUpdateProcessEvents::OnComponentsUpdating, component);
        Fire(&IUpdateProcessEvents::OnUpdateFinished, true);
        return std::exchange(reboots->requests, {});
    }
    bool IsRequested() {
        bool requested = false;
        EXPECT_EQ(Get<IRebootAfterUpdate>()->IsRestartRequested(requested), tuva::sOk);
        return requested;
    }

    const tuva::InterfacePtr<vesp::FakeRebootManager> reboots = tuva::Make<vesp::FakeRebootManager>();
};

TEST_F(RebootAfterUpdateTest, RequestsEachKindOfRestartOnceAtItsEarliestTime) {
    const struct {
        std::vector<ComponentUpdate> components;
        std::vector<std::string> requests;
    } kCases[] = {
        {{{{File(u"other"), File(u"", 5), {.actions = u"restart_os"}}}}, {}},
        {{{{File(u"a;ReStart_Service_SILENT", 7)}}, {{File(u"restart_service", 3)}}}, {"silent 3"}},
        {{{{File(u"other", 1), File(u"restart_service", 9), File(u"other", 4), File(u"", 2)}}},
         {"service 4"}},
        {{{{File(u"restart_os", 5)}}, {{File(u"restart_service restart_gui", 5)}}}, {"os 5", "gui 0"}},
        {{{{File(u"restart_os", 5), File(u"restart_service", 4)}}}, {"os 5", "service 4"}},
        {{{{{.marker = 1, .actions = u"restart_service", .restartDelay = ~0ull}}}}, {"service 3155695200"}},
        {{}, {}},
    };
    for (const auto& [components, requests] : kCases) {
        EXPECT_EQ(Update(components), requests);
        EXPECT_EQ(IsRequested(), &components != &kCases[0].components);
    }
}

TEST_F(RebootAfterUpdateTest, StoresRestartRequestsWithTheirComponents) {
    Update({{{File(u"restart_os restart_gui", 60)}, u"A"},
            {{File(u"other")}, u"B"},
            {{File(u"restart_service restart_gui", 1)}, u"C"}});
    const auto stored = [&](const char* names, const char* time) {
        return std::pair(Stored<string16_t>("RebootAfterUpdate", names).value(),
                         (Stored<DateTime>("RebootAfterUpdate", time)->ticks() - DateTime::Now().ticks()) /
                             DateTime::kPerSecond);
    };
    EXPECT_THAT(stored("componentsWithRestartOsRequest", "restartOsTime"), Pair(u"A", 60));
    EXPECT_THAT(stored("componentsWithRestartProductRequest", "restartProductTime"), Pair(u"C", 1));
    EXPECT_THAT(stored("componentsWithRestartGuiRequest", "restartGuiTime"), Pair(u"A, C", 0));
    EXPECT_THAT(Traces(), HasSubstr("Received reboot request from components: A, C RebootStatus: 0x7"));

    Fire(&IUpdateProcessEvents::OnUpdateFinished, false);
    EXPECT_THAT(reboots->requests, ElementsAre("os 60", "gui 0", "service 1"));
}

struct UpdateHistoryTest : vesp::LogicTest {
    struct Others final : tuva::Implements<tuva::INumberedValueStore, IUpdateHistoryChangedEvent> {
        result_t Get(std::uint32_t number, tuva::vector_t<std::uint8_t>& bytes) override {
            return bytes = stored, number == 2 && !stored.empty() ? tuva::sOk : tuva::eNotFound;
        }
        result_t Set(std::uint32_t number, std::span<const std::uint8_t> bytes) override {
            if (number != 2 || full) return tuva::eOutOfSpace;
            return stored.assign(bytes.begin(), bytes.end()), tuva::sOk;
        }
        result_t OnUpdateHistoryChanged(UpdateHistoryState old, UpdateHistoryState now) override {
            UpdateHistoryState seen{};
            std::thread([&] { std::ignore = history->GetState(seen); }).join();  // blocks if the lock is held
            EXPECT_EQ(seen, now);
            return changes.emplace_back(static_cast<int>(old), static_cast<int>(now)), tuva::sOk;
        }

        tuva::vector_t<std::uint8_t> stored;
        bool full = false;
        IUpdateHistory* history = nullptr;
        std::vector<std::pair<int, int>> changes;
    };

    UpdateHistoryTest() {
        Put<tuva::INumberedValueStore>(others);
        Register(kUpdateHistory);
    }
    void Listen() {
        others->history = Get<IUpdateHistory>().get();
        Subscribe<IUpdateHistoryChangedEvent>(others.get());
    }
    void End(const char16_t* type, std::uint32_t state) {
        ost::cProfileBase task;
        task.type = type;
        task.state = ost::TaskState{state};
        Fire(&ITaskStateChangedEvent::OnTaskStateChanged, task);
    }
    bool WasUpdated() {
        bool updated = false;
        EXPECT_EQ(Get<IUpdateHistoryFlag>()->WasUpdatedSinceInstall(updated), tuva::sOk);
        return updated;
    }

    const tuva::InterfacePtr<Others> others = tuva::Make<Others>();
};

TEST_F(UpdateHistoryTest, TracksCompletedUpdatesAndInstallations) {
    Listen();
    Fire(&IPostInstallEvent::OnPostInstall, InstallReason{});
    End(u"updater", 148), End(u"updater", 0x4000F0), End(u"rollbackupdate", 160);
    EXPECT_FALSE(WasUpdated());
    End(u"updater", 160), End(u"updater", 160);
    EXPECT_TRUE(WasUpdated());
    EXPECT_THAT(others->stored, ElementsAre(2, 0, 0, 0));
    Fire(&IPostMigrateEvent::OnPostMigrate);
    EXPECT_FALSE(WasUpdated());
    End(u"updater", 208);
    Fire(&IPostInstallEvent::OnPostInstall, InstallReason{});
    EXPECT_THAT(others->changes, ElementsAre(Pair(0, 2), Pair(2, 1), Pair(1, 2), Pair(2, 1)));
}

TEST_F(UpdateHistoryTest, AppliesChangesThatCannotBeStored) {
    others->stored = {2};
    others->full = true;
    Listen();
    EXPECT_TRUE(WasUpdated());
    Fire(&IPostMigrateEvent::OnPostMigrate);
    EXPECT_THAT(others->changes, ElementsAre(Pair(2, 1)));
    EXPECT_THAT(Traces(), HasSubstr("Can not save 2 value 1, error 0x80000062"));
}

}  // namespace
}  // namespace bl::updater
