// Suppresses tasks on paid connections if the user wants that. If the bases become outdated, asks whether to
// update them anyway.
#include "bl/network/cost_aware_networking.h"

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/network/cost_aware_events.h"
#include "bl/updater/update_controller.h"
#include "network_cost_watcher.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/request.h"
#include "ostrel/services.h"
#include "tuva/bool_text.h"
#include "tuva/host/bases_info.h"
#include "tuva/host/os_support.h"
#include "tuva/windows/system.h"

namespace bl::network {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::TrueOrFalse;
using winapi::NetworkCostType;

// The rules are set and the mode is switched under this one name, so the calls to the task manager
// must agree on it.
constexpr char kMode[] = "CostAwareNetworking";
constexpr result_t eCancelledByPaidConnection = tuva::Result(0xA1910009);
constexpr std::uint32_t kFirstSystemWithCosts = 0x0602;

constexpr ost::ActionId kAskAboutPaidUpdate{0x130314};
constexpr std::uint32_t kPaidUpdateQuestion = 1, kYes = 1;
// Two days, that is 172,800 seconds, in DateTime ticks.
constexpr std::uint64_t kOldBasesAge = 2 * 86'400 * tuva::DateTime::kPerSecond;

// Requires a recent enough system, a normal boot (SM_CLEANBOOT is nonzero in safe mode) and a
// registered service for metered connections.
bool IsSupported(tuva::IServiceLocator& locator) {
    return tuva::system::GetOsVersionCode() >= kFirstSystemWithCosts &&
           winapi::GetSystemMetrics(winapi::SM_CLEANBOOT) == 0 &&
           tuva::TryGet<tuva::IMeteredConnectionsSupport>(locator);
}

// Connection costs come in through OnCost, which stores the paid status, switches the suppression
// mode and informs listeners. A changed user setting takes the same path through a forced update
// of the watcher. When the mode holds back an updater task, OnTaskSuppressed may queue a question
// to the user, and a yes starts the updater. Events and the watcher arrive on different threads,
// so the shared state is atomic.
class CostAwareNetworking final
    : public Logic<
          CostAwareNetworking, Requires<IResourceSavingTaskManager, IUpdateController>,
          Uses<tuva::IAVBasesInfoProvider2>, Publishes<ICostAwareNetworking>,
          Listens<IGoingToStopEvent, ISetSettingsEvent, IProductSettingsChangedEvent, ITaskSuppressedEvent>,
          CreatedBy<IStartupDelayedEvent>, Fires<ICostAwareNetworkingEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kCostAwareNetworkingClass;
    static constexpr char kName[] = "CostAwareNetworking";

    explicit CostAwareNetworking(Context context) : Logic(std::move(context)) {
        // Without support there are no subscriptions, and OnStartupDelayed only reports NotPaid.
        if (!supported_) return;
        if (const result_t result = watcher_.CreateEvents(); Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "Win32 event creation failed, rc: " << result;
            return;
        }
        std::ignore = Subscribe<IGoingToStopEvent>();
        std::ignore = Subscribe<ISetSettingsEvent>();
        std::ignore = Subscribe<IProductSettingsChangedEvent>();
        std::ignore = Subscribe<ITaskSuppressedEvent>();
    }

    result_t SetSuppressedTasks(const tuva::vector_t<TaskRule>& tasks) override {
        return Guarded([&] { return Tasks().SetModeRules(kMode, tasks, eCancelledByPaidConnection); });
    }
    PaidStatus GetPaidStatus() override { return paidStatus_; }

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            if (supported_) return watcher_.Start();
            // No watcher runs here, so this replaces Unknown for good and tells listeners once.
            paidStatus_ = PaidStatus::NotPaid;
            Fire(&ICostAwareNetworkingEvent::OnPaidStatusChanged, PaidStatus::NotPaid);
        });
    }

    result_t OnSetSettings(const ost::Serializable& settings) override {
        return Guarded([&] {
            const auto* const product = ost::Cast<ost::cBLSettings>(&settings);
            if (!product) return;  // the base record lacks this setting
            const bool limit = product->limitTrafficOnMeteredConnections != 0;
            TUVA_TRACE(tracer(), 700) << "Use limitTrafficOnMeteredConnections = " << limit;
            // Only a real change of the setting gets through. The update is forced because the
            // cost itself may be the same, and OnCost would then return early.
            if (limitTraffic_.exchange(limit) != limit) watcher_.PushUpdate(true);
        });
    }
    result_t OnProductSettingsChanged(const ost::Serializable&, const ost::Serializable& now) override {
        // The old settings aren't needed, as OnSetSettings compares with the stored value.
        return OnSetSettings(now);
    }

    result_t OnTaskSuppressed(std::string_view taskType) override {
        return Guarded([&] {
            // The exchange comes last, so the flag is set only if a question is due, and of
            // several simultaneous notifications only one queues it. The question runs as a task
            // because it waits for the user's answer, which would hold up the event.
            if (taskType == kUpdaterTaskType && ShouldAsk() && !asked_.exchange(true))
                PushTask([this] { AskAboutUpdate(); });
        });
    }

    result_t OnGoingToStop() override {
        return Guarded([&] { watcher_.Stop(); });
    }
    // This can follow OnGoingToStop, so Stop must tolerate a second call.
    void Shutdown() override { watcher_.Stop(); }  // after a failed start, OnGoingToStop may not be called

private:
    IResourceSavingTaskManager& Tasks() { return Get<IResourceSavingTaskManager>(); }

    // Called on the watcher's thread.
    void OnCost(NetworkCostType type, bool force) {
        // Every other cost type, including an unknown one, counts as not paid.
        const bool paid = type == NetworkCostType::Fixed || type == NetworkCostType::Variable;
        const PaidStatus status = paid ? PaidStatus::Paid : PaidStatus::NotPaid;
        const bool changed = paidStatus_.exchange(status) != status;
        TUVA_TRACE(tracer(), 700) << "Connection cost type: " << static_cast<int>(type)
                                  << ", paid status = " << static_cast<int>(status)
                                  << ", was changed = " << changed;
        if (!changed && !force) return;
        // If the user lifts the limit on a paid connection, the status stays Paid, but the forced
        // update leads to the else branch and ends the suppression.
        if (paid && limitTraffic_) {
            std::ignore = Tasks().EnableMode(kMode);
        } else {
            // Allows a new question the next time traffic is limited.
            asked_ = false;
            std::ignore = Tasks().DisableMode(kMode);
        }
        // Comes after the mode switch, so listeners find the new mode already requested.
        Fire(&ICostAwareNetworkingEvent::OnPaidStatusChanged, status);
    }

    // Don't ask if an update on demand would also be refused.
    bool ShouldAsk() {
        // Unknown passes this check, too.
        if (paidStatus_ == PaidStatus::NotPaid) return false;
        std::map<tuva::string8_t, result_t> modes;
        std::ignore =
            Tasks().GetSuppressingModes(kRefuseDemandedStart, kUpdaterTaskType, kUpdaterTask, modes);
        return modes.empty() && IsAvBasesTooOld();
    }

    // Bases without a date count as too old.
    bool IsAvBasesTooOld() {
        auto* const provider = Find<tuva::IAVBasesInfoProvider2>();
        tuva::BasesInfo bases{.date = tuva::DateTime(0)};
        // Without a provider, or if its query fails, the age is unknown and the user isn't asked.
        // Check throws on a failed result, and Guarded turns that into a result code.
        if (!provider || Failed(tuva::Guarded(
                             tracer(), [&] { tuva::Check(provider->GetBasesInfo(bases)); },
                             "bl::CostAwareNetworking::IsAvBasesTooOld failed: ")))
            return false;
        // Bases that are exactly 48 hours old already count as too old.
        return bases.date.ticks() <= tuva::DateTime::Now().ticks() - kOldBasesAge;
    }

    void AskAboutUpdate() {
        // Checks again, since the connection or the bases may have changed while the task was
        // queued.
        if (!ShouldAsk()) return;
        TUVA_TRACE(tracer(), 700) << "Asking user about update in paid Internet";
        ost::UserQuestion question;
        question.taskType = ost::String(kUpdaterTaskType);
        question.senderName = ost::String(kUpdaterTask);
        question.kind = kPaidUpdateQuestion;
        const ost::error_t asked =
            ost::GetTaskManager(*context().locator).AskAction(0, kAskAboutPaidUpdate, &question);
        // A question that ends without a decision counts as a no. After a no, `asked_` stays set,
        // so the user isn't asked again while traffic remains limited.
        const bool agreed = asked == ost::sDecided && question.answer == kYes;
        TUVA_TRACE(tracer(), 700) << "Asking user about update in paid Internet result: "
                                  << TrueOrFalse(agreed);
        if (!agreed) return;
        asked_ = false;
        std::ignore = Get<IUpdateController>().StartUpdater(updater_io_mode::LowLevel, 0, false);
    }

    const bool supported_ = IsSupported(*context().locator);
    std::atomic<PaidStatus> paidStatus_ = PaidStatus::Unknown;
    // Paid traffic is limited until settings say otherwise.
    std::atomic<bool> limitTraffic_ = true;
    std::atomic<bool> asked_ = false;  // cleared if the user agrees, or traffic isn't limited
    // Must stay the last member: its callback uses the fields above, which are then initialized
    // before it and destroyed after it.
    NetworkCostWatcher watcher_{tracer(), [this](NetworkCostType type, bool force) { OnCost(type, force); }};
};

}  // namespace

extern const LogicRegistryRecord kCostAwareNetworking = LogicRegistryRecord::Of<CostAwareNetworking>();

}  // namespace bl::network
