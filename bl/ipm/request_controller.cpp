// Decides when the engine may contact the server, and reports the status. Holds no lock of its own while it
// calls the engine or a subscriber.
#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/scheduler.h"
#include "bl/core/tm_events.h"
#include "bl/network/cost_aware_events.h"
#include "bl/updater/update_check.h"
#include "internals.h"
#include "tuva/text.h"
#include "tuva/url.h"
#include "tuva/windows/environment.h"

namespace bl::ipm {
namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using std::chrono::seconds;
using tuva::result_t;
using tuva::SerId;
using tuva::sOk;
using Status = IpmContentUpdateStatus;
using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IIpmServerRequestControllerEvents>>;

constexpr std::uint32_t kSchedule = 0x17E831DD;
constexpr std::uint32_t kDefaultPeriodSeconds = 10800, kDefaultStartupDelaySeconds = 1800;
constexpr const char* kStatusNames[] = {"UpdateError", "UpToDate", "Updating"};

class IpmServerRequestController final
    : public Logic<IpmServerRequestController, WithPipeline, Requires<IScheduler, IIpmComponentLoader>,
                   MayUse<ICostAwareNetworking>, Serves<IIpmContentUpdateStatusProvider>,
                   Publishes<Subscribers, IIpmServerRequestController>,
                   Listens<::updater::IUpdateCheckInfoEvents>,
                   CreatedBy<IStartupDelayedEvent, IPostMigrateEvent, IScheduledEvent,
                             ICustomizeServiceSettingsEvent, ICostAwareNetworkingEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xF375B767};
    static constexpr char kName[] = "IpmServerRequestController";

    explicit IpmServerRequestController(Context context) : Logic(std::move(context)) {
        std::ignore = Logic::Subscribe<::updater::IUpdateCheckInfoEvents>();
    }

    result_t UpdateContent(SerId type) override {
        TUVA_TRACE(tracer(), 700) << "Update content call, id: " << InTrace(type);
        if (DeferIfCostIsUnknown(type)) return sOk;
        if (!IsContentUpdateAllowed()) return tuva::sFalse;
        tuva::InterfacePtr<ipm_pdk::IIpmComponent> engine;
        tuva::Check(Get<IIpmComponentLoader>().GetIpmComponent(engine));
        // Check again, because the server's address is known only after the engine has started.
        if (!IsContentUpdateAllowed()) return tuva::sFalse;
        return StartContentUpdate(*engine, type);
    }

    result_t GetContentUpdateStatus(Status& status) override {
        std::scoped_lock lock(updateLock_);
        status = status_;
        return sOk;
    }

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            auto* const network = Find<ICostAwareNetworking>();
            const PaidStatus cost = network ? network->GetPaidStatus() : PaidStatus::NotPaid;
            if (!Get<IScheduler>().Exists(kSchedule))
                ScheduleNextContentUpdate(Setting("IpmUpdateStartupDelay", kDefaultStartupDelaySeconds),
                                          Setting("IpmUpdatePeriod", kDefaultPeriodSeconds));
            const auto deferred = SetCost(cost, Source::Question);
            if (deferred && !deferred->empty()) Resume(*deferred);
        });
    }

    result_t OnPaidStatusChanged(PaidStatus cost) override {
        TUVA_TRACE(tracer(), 700) << "Network activity has been "
                                  << (cost == PaidStatus::NotPaid ? "resumed" : "suspended");
        return Guarded([&] {
            if (const auto deferred = SetCost(cost, Source::Event)) Resume(*deferred);
        });
    }

    result_t OnScheduledEvent(std::uint32_t id) override {
        if (id != kSchedule) return sOk;
        TUVA_TRACE(tracer(), 700) << "It is time to check content updates";
        return Guarded([&] { return UpdateContent(kAllContent); });
    }

    result_t OnPostMigrate() override {
        migrated_ = true;
        return sOk;
    }

    result_t OnUpdateCheckInfo(result_t result, const ::updater::UpdateCheckInfo& check) override {
        if (!migrated_ || result != sOk || !::updater::IsSuccessfulUpdateCheck(check)) return sOk;
        std::ignore = Guarded([&] {
            std::ignore = UpdateContent(kAllContent);
            migrated_ = false;
        });
        return sOk;
    }

    result_t OnCustomizeServiceSettings(std::u16string_view service, tuva::any_struct_t& settings) override {
        const auto* const own = settings.As<ipm_pdk::IpmSettings>();
        if (service != ipm_pdk::kIpmService || !own) return sOk;
        std::ignore = Guarded([&] {
            const tuva::string8_t url = tuva::text::Utf16ToUtf8(own->indexUrl);
            if (!url.empty() && tuva::network::SplitUrl(url).scheme == "https") return;
            nonSecureIndex_ = true;
            TUVA_TRACE(tracer(), 500)
                << "Not secure protocol is used for index loading, updates are not available";
        });
        return sOk;
    }

private:
    class UpdateCallback final : public tuva::Implements<ipm_pdk::IUpdateCallback> {
    public:
        explicit UpdateCallback(std::weak_ptr<LogicBase> owner) : owner_(std::move(owner)) {}

        result_t OnUpdateCompleted(result_t result, std::uint32_t msTillNextRequest) override {
            const auto owner = std::static_pointer_cast<IpmServerRequestController>(owner_.lock());
            return owner ? owner->OnUpdateCompleted(this, result, seconds(msTillNextRequest / 1000)) : sOk;
        }

    private:
        const std::weak_ptr<LogicBase> owner_;
    };

    seconds Setting(std::string_view name, std::uint32_t otherwise) const {
        return seconds(tuva::GetEnvironmentValue(context().environment.get(), name, otherwise));
    }

    // --- Network cost

    bool DeferIfCostIsUnknown(SerId type) {
        std::scoped_lock lock(deferralLock_);
        if (cost_ != PaidStatus::Unknown) return false;
        TUVA_TRACE(tracer(), 700) << "Cost network status is unknown. Deferring update";
        if (deferred_.empty() || deferred_.back() != kAllContent) deferred_.push_back(type);
        return true;
    }

    // Returns the deferred updates if the network has just become free of charge. Ignores the result of a
    // query after the first event, because it may be older.
    enum class Source { Question, Event };
    std::optional<std::vector<SerId>> SetCost(PaidStatus cost, Source source) {
        std::scoped_lock lock(deferralLock_);
        if (source == Source::Question && wasTold_) return std::nullopt;
        wasTold_ |= source == Source::Event;
        if (cost_.exchange(cost) == PaidStatus::NotPaid || cost != PaidStatus::NotPaid) return std::nullopt;
        return std::exchange(deferred_, {});
    }

    void Resume(std::vector<SerId> types) {
        const bool isAwaited = !types.empty();
        if (!isAwaited || types.back() != kAllContent) types.push_back(kAllContent);
        bool started = false, failed = false;
        for (const SerId type : types) {
            const result_t result = Guarded([&] { return UpdateContent(type); });
            started |= result == sOk;
            failed |= Failed(result);
        }
        if (!isAwaited || started) return;
        // Callers with deferred updates wait for an update to end, but none has started.
        std::scoped_lock lock(updateLock_);
        if (pending_.empty()) Announce(failed ? Status::UpdateError : Status::UpToDate);
    }

    bool IsContentUpdateAllowed() const {
        if (!nonSecureIndex_ && cost_ == PaidStatus::NotPaid) return true;
        TUVA_TRACE(tracer(), 700) << (nonSecureIndex_
                                          ? "Non-secure protocol used"
                                          : "Network activity isn't allowed due to unknown or paid network");
        TUVA_TRACE(tracer(), 700) << "Content updates disabled";
        return false;
    }

    // --- Updates

    result_t StartContentUpdate(ipm_pdk::IIpmComponent& engine, SerId type) {
        if (type != kAllContent) {
            TUVA_TRACE(tracer(), 700) << "ContentTypeId to update: " << InTrace(type);
        }
        const auto callback = tuva::Make<UpdateCallback>(GetWeakSelf());
        {
            std::scoped_lock lock(updateLock_);
            pending_.push_back(callback);
            SetContentUpdateStatus(Status::Updating);
        }
        tuva::InterfacePtr<tuva::IObject> handle;
        const result_t result =
            engine.UpdateContent(0, {&type, type == kAllContent ? 0u : 1u}, callback.get(), handle);
        TUVA_TRACE(tracer(), 700) << "Update start, rc: " << result << ", callback: " << callback.get();
        if (Failed(result)) EndUpdate(callback.get(), Status::UpToDate);
        return result;
    }

    result_t OnUpdateCompleted(const UpdateCallback* callback, result_t result, seconds tillNextRequest) {
        TUVA_TRACE(tracer(), 700) << "Response received, rc: " << result
                                  << ", secondsTillNextRequest (sec): " << tillNextRequest.count();
        return Guarded([&] {
            EndUpdate(callback, Failed(result) ? Status::UpdateError : Status::UpToDate);
            if (Succeeded(result)) ScheduleNextContentUpdate(tillNextRequest, tillNextRequest);
        });
    }

    void EndUpdate(const UpdateCallback* callback, Status ifLast) {
        std::scoped_lock lock(updateLock_);
        if (std::erase_if(pending_, [&](const auto& other) { return other.get() == callback; }) == 0) {
            TUVA_TRACE(tracer(), 500) << "RemoveRequest: callback not found for " << callback;
        }
        SetContentUpdateStatus(pending_.empty() ? ifLast : Status::Updating);
    }

    // Both functions require `updateLock_`, which keeps the events in order.
    void SetContentUpdateStatus(Status status) {
        if (std::exchange(status_, status) == status) return;
        TUVA_TRACE(tracer(), 700) << "New ipm content status: " << kStatusNames[InTrace(status)];
        Announce(status);
    }
    void Announce(Status status) {
        std::ignore = PushSequentialTask([this, status] {
            Subscribers::Fire(&IIpmServerRequestControllerEvents::OnContentStatusChanged, status);
        });
    }

    void ScheduleNextContentUpdate(seconds delay, seconds period) {
        TUVA_TRACE(tracer(), 700) << "Next update in " << delay.count() << " seconds (period "
                                  << period.count() << ")";
        const result_t result = Get<IScheduler>().Add(Schedule(kSchedule, "ipm_schedule")
                                                          .OnceAfter(delay)
                                                          .RepeatEverySeconds(period)
                                                          .Every(60s)
                                                          .MakePersistent());
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "Can not schedule content update, rc: " << result;
        }
    }

    std::atomic<bool> nonSecureIndex_ = false;
    std::atomic<bool> migrated_ = false;

    std::mutex deferralLock_;  // also held to change `cost_`, so that nothing is deferred once it's known
    std::atomic<PaidStatus> cost_ = PaidStatus::Unknown;
    bool wasTold_ = false;
    std::vector<SerId> deferred_;

    std::mutex updateLock_;
    std::vector<tuva::InterfacePtr<UpdateCallback>> pending_;
    Status status_ = Status::UpToDate;
};

}  // namespace

extern const LogicRegistryRecord kIpmServerRequestController =
    LogicRegistryRecord::Of<IpmServerRequestController>();

}  // namespace bl::ipm
