// Stores how the last run ended and which categories are up to date. If a needed category is missing, starts
// the updater again, or notifies the user.
#include "bl/updater/update_state.h"

#include <optional>
#include <set>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/logic_timer.h"
#include "bl/core/persistent_param.h"
#include "bl/core/tm_events.h"
#include "bl/notifications/product_states.h"
#include "bl/notifications/settings_by_ui.h"
#include "bl/updater/update_categories.h"
#include "tuva/text.h"
#include "updater_task.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using tuva::DateTime;
using tuva::result_t;
using tuva::string16_t;

constexpr char kSomeBasesNeedUpdate[] = "SomeBasesNeedUpdate";
constexpr std::uint32_t kCheckDelayMs = 5'000, kRunDelayMs = 20'000;

bool IsAlwaysUsed(std::string_view profile) {
    return profile == kProductProfile || profile == kProtectionProfile;
}

class UpdateState final
    : public Logic<UpdateState, WithPipeline,
                   Requires<IUpdatingCategories, IUpdateCategoriesProvider, IProductStateWriter,
                            IProductSyncData, IUpdateController>,
                   Uses<tuva::ITimer>, Serves<IUpdateState>,
                   CreatedBy<ITaskStateChangedEvent, ISettingsChangedByUIAsyncEvent, IGoingToStopEvent>,
                   Fires<IUpdateStateChangedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x5E7B58BD};
    static constexpr char kName[] = "UpdateState";

    explicit UpdateState(Context context) : Logic(std::move(context)) {
        const string16_t stored = storedCategories_;
        for (const std::u16string_view category : tuva::text::Split(stored, u";"))
            if (!category.empty()) upToDate_.emplace(category);
    }

    bool IsLastUpdateFailed() override { return lastUpdateFailed_; }
    DateTime GetLastUpdateTime() override { return lastUpdate_; }
    bool IsUpdateRunning() override { return ProductStateLock(Get<IProductSyncData>())->updaterRunning; }
    void SetUpdateRunning(bool running) override {
        ProductStateWriteLock(Get<IProductSyncData>())->updaterRunning = running;
    }

    // Uses sequential tasks, so that the end of a run is never processed before its start.
    result_t OnTaskStateChanged(const ost::cProfileBase& task) override {
        if (IsStopping() || task.temporary || IsAlwaysUsed(ost::ToUtf8(task.name)) ||
            !(task.type.Equals(kUpdaterTaskType) || task.type.Equals(kRollbackTaskType)))
            return tuva::sOk;
        if (task.state == ost::TaskState::Starting)
            return PushSequentialTask("RunStarted", [this] { OnRunStarted(); });
        if (!HasFinished(task)) return tuva::sOk;
        return PushSequentialTask(
            "RunFinished", [this, failed = task.state == ost::TaskState::Failed] { OnRunFinished(failed); });
    }

    result_t OnSettingsChangedByUIAsync(std::string_view profile, const ost::cCfg& before,
                                        const ost::cCfg& now) override {
        if (before.enabled || !now.enabled || IsAlwaysUsed(profile)) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Trying to schedule categories checker, after enabling profile = "
                                  << profile;
        return Guarded([&] { checkCategoriesTimer_.Set(kCheckDelayMs); });
    }

    result_t OnGoingToStop() override {
        checkCategoriesTimer_.Close();
        runUpdaterTimer_.Close();
        return tuva::sOk;
    }

private:
    void OnRunStarted() {
        const ProductStateWriteLock state(Get<IProductSyncData>());
        state->updaterRunning = true;
        tuva::Check(ProductStateWriterGuard(Get<IProductStateWriter>())->Clear(kSomeBasesNeedUpdate));
    }

    void OnRunFinished(bool failed) {
        TUVA_TRACE(tracer(), 700) << "Updater task finished";
        const DateTime now = DateTime::Now();
        // Held to the end, so that readers who find no running update also find the last one's results.
        const ProductStateWriteLock state(Get<IProductSyncData>());
        TUVA_TRACE(tracer(), 700) << "Product lock has been acquired";
        lastUpdateFailed_ = failed;
        lastUpdate_ = now;
        state->updaterRunning = false;
        if (!failed) SetUpToDate(Get<IUpdatingCategories>().GetUpdatingCategories());
        Fire(&IUpdateStateChangedEvent::OnUpdateStateChanged);
        TUVA_TRACE(tracer(), 700) << "Last update time has been saved " << now;

        const std::optional<bool> missed = AreCategoriesMissed();
        if (!missed) return;
        TUVA_TRACE(tracer(), 700) << "Did some categories miss update: " << *missed;
        if (!*missed) return;
        if (failed || !IsScheduledAutomatically()) return RaiseNeedOfUpdate();
        TUVA_TRACE(tracer(), 700) << "Trying to schedule updater for eSomeBasesNeedUpdate";
        runUpdaterTimer_.Set(kRunDelayMs);
    }

    void CheckCategories() {
        const std::optional<bool> missed = AreCategoriesMissed();
        if (!missed) return;
        if (!*missed) {
            TUVA_TRACE(tracer(), 700)
                << "All categories for enabled profiles are up-to-date - no update needed";
            return;
        }
        const bool automatic = IsScheduledAutomatically();
        if (IsUpdateRunning()) {
            TUVA_TRACE(tracer(), 700)
                << "Some components for enabled profiles not up-to-date, but updating now - no update needed";
            return;
        }
        if (!automatic) return RaiseNeedOfUpdate();
        TUVA_TRACE(tracer(), 700) << "Some components for enabled profiles not up-to-date, run update";
        runUpdaterTimer_.Set(kRunDelayMs);
    }

    void RunUpdater() {
        if (const result_t result =
                Get<IUpdateController>().StartUpdater(updater_io_mode::NormalLevel, 0, false);
            Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "Failed to run update. Error " << result;
        } else {
            TUVA_TRACE(tracer(), 700) << "Updater successfully started.";
        }
    }

    void SetUpToDate(const UpdateCategories& categories) {
        std::set<string16_t> sorted(categories.begin(), categories.end());
        storedCategories_ = tuva::text::Join(sorted, u";");
        std::scoped_lock lock(generalLock_);
        upToDate_ = std::move(sorted);
    }

    std::optional<bool> AreCategoriesMissed() {
        UpdateCategories used;
        if (Failed(TUVA_TRY(tracer(),
                            Get<IUpdateCategoriesProvider>().GetCategories(categories_suite::Used, used))))
            return std::nullopt;
        std::scoped_lock lock(generalLock_);
        return std::ranges::any_of(used,
                                   [&](const string16_t& category) { return !upToDate_.contains(category); });
    }

    bool IsScheduledAutomatically() {
        ost::cTaskSchedule schedule;
        const result_t result = ReadUpdaterProfile(*context().locator, schedule);
        if (Succeeded(result)) return schedule.mode == ost::ScheduleMode::Automatic;
        TUVA_TRACE(tracer(), 300) << "Get updater schedule failed err: " << result;
        return false;
    }

    void RaiseNeedOfUpdate() {
        tuva::Check(ProductStateWriterGuard(Get<IProductStateWriter>())
                        ->Set(kSomeBasesNeedUpdate, IProductStateWriter::kRaise));
    }

    PersistentParam<DateTime> lastUpdate_{*this, "LastUpdate", DateTime::Invalid()};
    PersistentParam<bool> lastUpdateFailed_{*this, "LastUpdateFailed"};
    PersistentParam<string16_t> storedCategories_{*this, "UpToDateCategories"};
    std::set<string16_t> upToDate_;  // guarded by `generalLock_`

    LogicTimer checkCategoriesTimer_{Get<tuva::ITimer>(), GetWeakSelf(), [this] { CheckCategories(); }};
    LogicTimer runUpdaterTimer_{Get<tuva::ITimer>(), GetWeakSelf(), [this] { RunUpdater(); }};
};

}  // namespace

extern const LogicRegistryRecord kUpdateState = LogicRegistryRecord::Of<UpdateState>();

}  // namespace bl::updater
