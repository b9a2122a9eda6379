// Creates the controls that record feature usage, and sends their events: at the delayed start, daily, and
// after successful update checks.
#include "bl/agreements/agreements_service.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/scheduler.h"
#include "bl/updater/update_check.h"
#include "feature_usage_control.h"
#include "tuva/text.h"

namespace bl::statistics {
namespace {

using namespace product_platform;
using agreements::IAgreementFactRegisteredEvent;
using tuva::InterfacePtr;
using tuva::result_t;
using ::updater::IUpdateCheckInfoEvents;

constexpr std::uint32_t kDailySchedule = 0xB906E4CD;
constexpr std::chrono::seconds kDay{86400};

// Passes the platform's events on to one data helper, which also serves the controls created here.
// The controls share ownership of it, so they can still record after this object is gone.
class FeatureUsageStatistics final
    : public Logic<FeatureUsageStatistics, ManagedByHost, Requires<IScheduler>,
                   Serves<IFeatureUsageControlFactory>,
                   Listens<IAgreementFactRegisteredEvent, IUpdateCheckInfoEvents>,
                   CreatedBy<IScheduledEvent, IGoingToStopEvent, IStartupDelayedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xBBB315A5};
    static constexpr char kName[] = "FeatureUsageStatistics";

    explicit FeatureUsageStatistics(Context context) : Logic(std::move(context)) {
        // Checked, because without this event a refusal wouldn't clear the history. The update
        // checks below may be missing, as the daily schedule sends too.
        tuva::Check(Subscribe<IAgreementFactRegisteredEvent>());
        std::ignore = Subscribe<IUpdateCheckInfoEvents>();
    }

    // --- Controls

    result_t CreateControl(std::u16string_view feature,
                           InterfacePtr<IFeatureUsageControl>& control) override {
        TUVA_TRACE(tracer(), 700) << "CreateControl query with featureName=\"" << feature << "\"";
        return GuardedMethod(tracer(), "CreateControl",
                             [&] { control = MakeKeyValueControl(GetOrCreateControl(feature)); });
    }

    result_t CreateProtectionUsageControl(std::u16string_view feature,
                                          InterfacePtr<IProtectionUsageControl>& control) override {
        TUVA_TRACE(tracer(), 700) << "CreateProtectionUsageControl query";
        return Guarded([&] {
            const SharedControl shared = GetOrCreateControl(feature);
            // Writes the settings on each call, also for a known feature, and before the control
            // is handed out, so they are in place when its first event is recorded.
            dataHelper_->SendInChunksAndDaily(shared->name());
            control = MakeProtectionControl(shared);
        });
    }

    result_t CreateStructuredFeatureUsageControl(
        std::u16string_view feature, InterfacePtr<IStructuredFeatureUsageControl>& control) override {
        TUVA_TRACE(tracer(), 700) << "CreateStructuredFeatureUsageControl query";
        return Guarded([&] { control = MakeStructuredControl(GetOrCreateControl(feature)); });
    }

    result_t CreateUiTechnicalStatisticsControl(
        InterfacePtr<IUiTechnicalStatisticsControl>& control) override {
        TUVA_TRACE(tracer(), 700) << "CreateUiTechnicalStatisticsControl query";
        return Guarded([&] { control = MakeUiTechnicalControl(dataHelper_); });
    }

    // --- Events

    result_t OnStartupDelayed() override {
        TUVA_TRACE(tracer(), 700) << "OnStartupDelayed";
        // Comes first, because ResendOldData finds no features while sending is disabled.
        dataHelper_->SetEnabled(true);
        // The result is dropped so that a failed resend doesn't prevent the daily schedule. That
        // first runs a day later, since the stored events have just been gone through here.
        std::ignore = Guarded([&] { dataHelper_->ResendOldData(); });
        return Guarded([&] {
            const auto daily =
                Schedule(kDailySchedule, "Check feature usage statistics").StartAfter(kDay).Every(kDay);
            return TUVA_TRY(tracer(), Get<IScheduler>().Add(daily));
        });
    }

    result_t OnGoingToStop() override {
        // Comes before the scheduler call, so that sending is off even if that call fails. It also
        // waits for a send that is under way.
        dataHelper_->SetEnabled(false);
        return Guarded([&] { std::ignore = Get<IScheduler>().Remove(kDailySchedule); });
    }

    result_t OnScheduledEvent(std::uint32_t id) override {
        if (id != kDailySchedule || IsStopping()) return tuva::sOk;
        return Guarded([&] { dataHelper_->SendByTimeout(); });
    }

    result_t OnAgreementFactRegistered(const agreements::AgreementAcceptanceFact& fact) override {
        // Only a refusal of this agreement clears the history. Its acceptance and facts about
        // other agreements change nothing.
        if (fact.agreementId != agreements::kZeph || fact.accepted) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "OnAcceptanceFactChanged: try ClearControlsHistory";
        return Guarded([&] { dataHelper_->ClearHistory(); });
    }

    result_t OnUpdateCheckInfo(result_t result, const ::updater::UpdateCheckInfo& check) override {
        // Only a check that ended with sOk supplies a license ID. For others the handler still
        // returns sOk, as ignoring them isn't an error of its own.
        if (result != tuva::sOk) return tuva::sOk;
        return Guarded([&] { dataHelper_->SendDataByChangeLicense(check.licenseId); });
    }

private:
    SharedControl GetOrCreateControl(std::u16string_view feature) {
        const tuva::string8_t name = tuva::text::Utf16ToUtf8(feature);
        // Covers lookup and insertion together. Otherwise two threads asking for a new feature
        // could each create a control, and the two would track separate sizes for it.
        std::scoped_lock lock(controlsLock_);
        if (const auto known = controls_.find(name); known != controls_.end()) {
            TUVA_TRACE(tracer(), 700) << "GetOrCreateControl: featureName=\"" << name << "\" return exists";
            return known->second;
        }
        const auto control = std::make_shared<FeatureUsageControl>(name, dataHelper_);
        controls_.emplace(name, control);
        TUVA_TRACE(tracer(), 700) << "featureName=\"" << name << "\" is created";
        TUVA_TRACE(tracer(), 700) << "GetOrCreateControl: featureName=\"" << name << "\" created new";
        return control;
    }

    // Initialized before the constructor's body runs, so the helper exists by the time the
    // subscriptions made there can bring events.
    const std::shared_ptr<FeatureUsageDataHelper> dataHelper_ =
        std::make_shared<FeatureUsageDataHelper>(*context().locator, tracer());
    std::mutex controlsLock_;  // never held together with the data helper's lock
    // Entries aren't removed, so a feature keeps one control for the life of this object.
    std::map<tuva::string8_t, SharedControl> controls_;
};

}  // namespace

// A const at namespace scope is local to its source file by default; extern lets other files refer
// to it.
extern const LogicRegistryRecord kFeatureUsageStatistics = LogicRegistryRecord::Of<FeatureUsageStatistics>();

}  // namespace bl::statistics
