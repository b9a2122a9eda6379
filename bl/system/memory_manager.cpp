// Trims the working set after the product has loaded, after large tasks, and whenever it has grown far beyond
// its size after the first trim.
#include "bl/system/memory_manager.h"

#include <optional>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/logic_callback.h"
#include "bl/core/tm_events.h"
#include "tuva/bool_text.h"
#include "tuva/host/power.h"
#include "tuva/host/uptime.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/process.h"
#include "warm_up.h"
#include "winapi/memory.h"
#include "winapi/processes.h"

namespace bl::system {
namespace {

using namespace product_platform;
using system_services::ISystemUptime;
using tuva::result_t;
using Runnable = tuva::InterfacePtr<tuva::IRunnable>;

constexpr std::uint32_t kOsResumeDelayMs = 30'000;
constexpr std::uint32_t kProductLoadDelayMs = 45'000;
constexpr std::uint32_t kBasesUpdateDelayMs = 10'000;
constexpr std::uint32_t kDefaultTrimIntervalMs = 600'000;
// While the system starts, reading our pages again would slow it down.
constexpr std::uint64_t kSystemStartTime = 600 * tuva::DateTime::kPerSecond;

constexpr std::u16string_view kUpdater = u"updater";
constexpr std::u16string_view kLargeTasks[] = {u"ods", kUpdater,
                                               u"antimalware.patch_management.ProductDiscoveryTaskType",
                                               u"UnwantedProductDiscoveryTaskType"};

class MemoryManager final
    : public Logic<MemoryManager, Publishes<IMemoryManager>, Follows<tuva::ISystemPowerEvents>,
                   CreatedBy<IStartupDelayedEvent, IGoingToStopEvent, ITaskFinishedOrBasesUpdatedEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kMemoryManagerClass;
    static constexpr char kName[] = "memman";

    explicit MemoryManager(Context context) : Logic(std::move(context)) {
        std::ignore = tuva::windows::EnableProcessPrivilege(u"SeProfileSingleProcessPrivilege");
    }

    result_t PerformWarmup(bool doWarmup) override {
        TUVA_TRACE(tracer(), 700) << "PerformWarmup, doWarmup = " << tuva::YesOrNo(doWarmup);
        doWarmup_ = doWarmup;
        return tuva::sOk;
    }

    result_t SetPeriodicTrimInterval(std::uint32_t milliseconds, bool forceTrim) override {
        TUVA_TRACE(tracer(), 700) << "SetPeriodicTrimInterval, periodicTrimInterval = " << milliseconds
                                  << ", forceTrim = " << tuva::YesOrNo(forceTrim);
        trimInterval_ = milliseconds;
        forceTrim_ = forceTrim;
        return tuva::sOk;
    }

    result_t OnStartupDelayed() override {
        TUVA_TRACE(tracer(), 800) << "Initialize";
        if (const auto interval =
                tuva::GetEnvironmentValue(context().environment.get(), u"WorkingSetTrimmingInterval"))
            std::ignore = SetPeriodicTrimInterval(interval, true);
        Charge(&tuva::ITimer::Set, productLoaded_, kProductLoadDelayMs, "ChargeProductLoadTimer, delay = ");
        return tuva::sOk;
    }

    result_t OnTaskFinishedOrBasesUpdated(const ost::cProfileBase& task) override {
        const std::u16string_view type = task.type;
        if (std::ranges::count(kLargeTasks, type)) TrimAfterTask();
        if (type == kUpdater)
            Charge(&tuva::ITimer::Set, taskFinished_, kBasesUpdateDelayMs, "ChargeBasesUpdateTimer, delay =");
        return tuva::sOk;
    }

    result_t OnSystemSuspending() override { return tuva::sOk; }
    result_t OnSystemWakedUp() override {
        Charge(&tuva::ITimer::Set, osResumed_, kOsResumeDelayMs, "ChargeOsResumeTimer, delay = ");
        return tuva::sOk;
    }
    result_t OnSystemShutdown() override { return tuva::sOk; }

    result_t OnGoingToStop() override { return CancelTimers(), tuva::sOk; }
    void Shutdown() override { CancelTimers(); }  // after a failed start, OnGoingToStop may not be called

private:
    // These two call the timer under the lock, so that no timer is set after the cancellation.
    void Charge(decltype(&tuva::ITimer::Set) set, const Runnable& runnable, std::uint32_t milliseconds,
                const char* message) {
        const std::scoped_lock lock(generalLock_);
        if (cancelled_ || IsStopping()) return;
        std::ignore = TUVA_TRY(tracer(), (*timer_.*set)(runnable.get(), milliseconds));
        TUVA_TRACE(tracer(), 800) << message << milliseconds;
    }
    void CancelTimers() {
        const std::scoped_lock lock(generalLock_);
        cancelled_ = true;
        for (const Runnable* runnable : {&osResumed_, &productLoaded_, &taskFinished_, &periodicTrim_})
            std::ignore = timer_->Cancel(runnable->get());
    }

    // --- Trims and warm-ups

    void OnOsResumed() {
        TUVA_TRACE(tracer(), 800) << "OnOsResumed";
        if (doWarmup_) WarmUpFileCheck(context());
    }

    void OnProductLoaded() {
        TUVA_TRACE(tracer(), 800) << "OnProductLoaded";
        TUVA_TRACE(tracer(), 700) << "CarefulyTrimWorkingSet";
        TrimActivePages();
        if (doWarmup_) {
            TUVA_TRACE(tracer(), 700) << "RollbackMostUsedActivePages";
            WarmUpAllChecks(context());
        }
        PushTask([this] {
            FlushModifiedPages();
            BeginPeriodicTrims();
        });
    }

    void TrimAfterTask() {
        TUVA_TRACE(tracer(), 800) << "OnTaskFinishedOrBasesUpdated";
        if (!HasSystemJustStarted()) TrimActivePages();
    }

    void OnPeriodicTrim() {
        TUVA_TRACE(tracer(), 800) << "OnPeriodicTrim";
        const bool grown = !HasSystemJustStarted() && GetWorkingSetSize().value_or(0) > limit_;
        if (grown || forceTrim_) TrimActivePages();
    }

    void BeginPeriodicTrims() {
        const auto size = GetWorkingSetSize();
        if (!size) return;
        limit_ = *size * 7 / 5;
        TUVA_TRACE(tracer(), 700) << "The limit for WS size is " << limit_.load();
        Charge(&tuva::ITimer::SetRepeated, periodicTrim_, trimInterval_,
               "ChargePeriodicTrimTimer, trimInterval = ");
        TUVA_TRACE(tracer(), 800) << "ChargePeriodicTrimTimer";
    }

    // --- System functions

    bool HasSystemJustStarted() {
        std::uint64_t uptime = 0;
        return Succeeded(uptime_->GetUptime(uptime)) && uptime < kSystemStartTime;
    }

    void TrimActivePages() {
        TUVA_TRACE(tracer(), 700) << "TrimActivePages";
        constexpr auto kEmpty = static_cast<winapi::SIZE_T>(-1);
        winapi::SetProcessWorkingSetSize(winapi::GetCurrentProcess(), kEmpty, kEmpty);
    }

    void FlushModifiedPages() {
        TUVA_TRACE(tracer(), 800) << "FlushModifiedPagesAsync";
        TUVA_TRACE(tracer(), 700) << "FlushModifiedPages";
        const auto command = winapi::MemoryFlushModifiedList;
        winapi::NtSetSystemInformation(winapi::SystemMemoryListInformation, &command, sizeof(command));
    }

    std::optional<std::uint64_t> GetWorkingSetSize() {
        winapi::VM_COUNTERS counters{};
        if (winapi::NtQueryInformationProcess(winapi::GetCurrentProcess(), winapi::ProcessVmCounters,
                                              &counters, sizeof(counters), nullptr) < 0)
            return std::nullopt;
        TUVA_TRACE(tracer(), 700) << "Current WS size is " << counters.WorkingSetSize;
        return counters.WorkingSetSize;
    }

    const tuva::InterfacePtr<tuva::ITimer> timer_ = tuva::Get<tuva::ITimer>(*context().locator);
    const tuva::InterfacePtr<ISystemUptime> uptime_ = tuva::Get<ISystemUptime>(*context().locator);
    const Runnable osResumed_ = MakeCallback(GetWeakSelf(), [this] { OnOsResumed(); });
    const Runnable productLoaded_ = MakeCallback(GetWeakSelf(), [this] { OnProductLoaded(); });
    const Runnable taskFinished_ = MakeCallback(GetWeakSelf(), [this] { TrimAfterTask(); });
    const Runnable periodicTrim_ = MakeCallback(GetWeakSelf(), [this] { OnPeriodicTrim(); });

    std::atomic<bool> doWarmup_ = true;
    std::atomic<bool> forceTrim_ = false;
    std::atomic<std::uint32_t> trimInterval_ = kDefaultTrimIntervalMs;
    std::atomic<std::uint64_t> limit_ = 0;  // bytes
    bool cancelled_ = false;                // guarded by `generalLock_`
};

}  // namespace

extern const LogicRegistryRecord kMemoryManager = LogicRegistryRecord::Of<MemoryManager>();

}  // namespace bl::system
