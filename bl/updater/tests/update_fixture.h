// Fixture with the host's task manager. It doesn't call the product, so tests fire its events.
#pragma once

#include "bl/core/tm_events.h"
#include "bl/notifications/product_states.h"
#include "bl/product/task_profiles.h"
#include "bl/updater/update_controller.h"
#include "bl/updater/updater_events.h"
#include "ostrel/records/updater.h"
#include "testing/fake_product_sync_data.h"
#include "testing/schedule_test.h"

namespace bl::product {
extern const product_platform::ServiceObject kTuvaTmProvider;
}
namespace bl::notifications {
extern const product_platform::LogicRegistryRecord kProductStates;
}

namespace bl::updater {

using namespace product_platform;
using namespace std::chrono_literals;
using ost::TaskState;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using tuva::DateTime;
using tuva::result_t;

extern const LogicRegistryRecord kAutoUpdate, kBasesHealthMonitor, kComponentsUpdater, kTaskUpdateCategories,
    kUpdateController, kUpdateState;

struct FakeController final : tuva::Implements<IUpdateController> {
    result_t StartUpdater(updater_io_mode mode, std::uint32_t delay, bool fromUi) override {
        EXPECT_EQ(std::tuple(mode, delay, fromUi), std::tuple(updater_io_mode::NormalLevel, 0u, false));
        return ++starts, tuva::sOk;
    }
    result_t StartUpdater(updater_io_mode) override { return tuva::eUnexpected; }
    result_t StopUpdater() override { return tuva::eUnexpected; }
    std::atomic<int> starts = 0;
};

inline ost::cProfileBase Task(TaskState state, std::uint32_t result = 0, bool rollback = false) {
    ost::cProfileBase task;
    task.name = rollback ? u"RollbackUpdate" : u"Updater";
    task.type = rollback ? u"rollbackupdate" : u"updater";
    task.state = state;
    task.result = result;
    return task;
}
inline ost::cProfileBase Rollback(TaskState state) {
    return Task(state, 0, true);
}

class UpdateFixture : public vesp::ScheduleTest {
protected:
    UpdateFixture() {
        static const Package kTaskProfiles{.objects = {&product::kTuvaTmProvider, 1}};
        Register(kTaskProfiles);
        Register(notifications::kProductStates);
        Put<IProductSyncData>(sync);
        PutEvents<::updater::IUpdateProcessEvents>();
    }

    void Notify(const ost::cProfileBase& task) {
        Fire(&ITaskStateChangedEvent::OnTaskStateChanged, task);
        Settle();
    }

    void Raise(std::string_view state) { ProductStateWriteLock(*sync)->states.emplace_back(state); }
    bool IsRaised(std::string_view state) {
        return std::ranges::count(ProductStateLock(*sync)->states, state);
    }

    void AddProfile(std::u16string_view name, std::u16string_view components, bool enabled = true,
                    const std::function<void(ost::cProfileEx&)>& change = {}) {
        ost::cProfileEx profile;
        profile.name = name;
        profile.cfg.enabled = enabled;
        profile.entries.emplace_back().name = u"components";
        profile.entries.back().value = components;
        if (change) change(profile);
        framework->AddProfile("Product", profile);
    }

    template <class Record>
    Record Read(std::string_view profile = "Updater") {
        Record record;
        EXPECT_EQ(taskManager->GetProfileInfo(profile, record), ost::sOk);
        return record;
    }
    void Write(const ost::Serializable& record) {
        EXPECT_EQ(taskManager->SetProfileInfo("Updater", record, nullptr, 0), ost::sOk);
    }
    void SetMode(ost::ScheduleMode mode) {
        auto schedule = Read<ost::cTaskSchedule>();
        schedule.mode = mode;
        Write(schedule);
    }

    const tuva::InterfacePtr<vesp::FakeProductSyncData> sync = tuva::Make<vesp::FakeProductSyncData>();
};

}  // namespace bl::updater
