// Lock order: watchersLock_ before generalLock_. While holding the first, a thread may wait for a registry
// callback or for the wait thread, which take the second.
#include <set>

#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/named_objects.h"
#include "bl/core/persistent_param.h"
#include "bl/core/scheduler.h"
#include "bl/product/product_information.h"
#include "bl/statistics/feature_usage.h"
#include "installed_products.h"
#include "tuva/host/registry_notifier.h"
#include "tuva/windows/principals.h"
#include "tuva/windows/registry.h"

namespace bl::partner {
namespace {

using namespace product_platform;
using namespace vx_product;
using enum InstallState;
using tuva::result_t;

constexpr std::uint32_t kInstallFinishedSchedule = 0x1C5F9AF5;
constexpr std::chrono::seconds kInstallFinishedDelay{5};

// The vendor's programs signal this event to have all installed products announced again.
constexpr char16_t kProductChangeEvent[] = u"E9B547DD-257A-40D5-BB02-5808D5A12BF2";
constexpr winapi::DWORD kSignalAndWait = winapi::EVENT_MODIFY_STATE | winapi::SYNCHRONIZE;

constexpr std::uint32_t kNamesOnly = 0x1, kEveryChange = 0xF;  // types of changes to watch

// The destructor waits for a running callback.
struct RegistryWatcher {
    tuva::windows::RegKey key;
    tuva::InterfacePtr<tuva::IRegistryWatch> watch;
};

class VxProductDetector final
    : public Logic<VxProductDetector, Requires<IProductInformationProvider, IFeatureUsageControlFactory>,
                   MayUse<IScheduler>, Uses<tuva::IRegistryChangeNotifier>, Publishes<IVxProductDetector>,
                   Answers<IVxProductDetectorSettings>, Listens<IVxProductDetectorEvents>,
                   CreatedBy<IGoingToStopEvent, IStartupEvent, IScheduledEvent, IPostMigrateEvent>,
                   WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId = kVxProductDetectorClass;
    static constexpr char kName[] = "VxProductDetector";

    explicit VxProductDetector(Context context) : Logic(std::move(context)) {
        states_.fill(Invalid);
        tuva::Check(stopEvent_.Create(true));
        tuva::Check(goingToStop_.Create(false));
        const auto everyone =
            tuva::security::SecurityAttributesForWellKnownSid(winapi::WinWorldSid, kSignalAndWait, false);
        TraceIfNotOpened(
            productChangeEvent_.CreateOrOpen(BuildObjectName(kProductChangeEvent), false, everyone.get()));
    }
    ~VxProductDetector() override { StopWatching(); }

    result_t GetState(id product, InstallState& state) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            state = GetCachedState(product);
        });
    }

    result_t Subscribe(IVxProductDetectorEvents* subscriber) override {
        return Guarded([&] {
            std::scoped_lock lock(watchersLock_);
            const result_t added = subscribers_.contains(subscriber) ? tuva::eAlreadyDone
                                                                     : detectorEvents_.Subscribe(subscriber);
            if (Failed(tuva::TraceFailure(tracer(), added, "m_detectorEvents.Subscribe(subscriber)")))
                return added;
            const result_t started = subscribers_.empty() ? Guarded([&] { StartWatching(); }) : tuva::sOk;
            if (Succeeded(started)) {
                subscribers_.insert(subscriber);
            } else {
                StopWatching();
                std::ignore = detectorEvents_.Unsubscribe(subscriber);
            }
            return started;
        });
    }

    result_t Unsubscribe(IVxProductDetectorEvents* subscriber) override {
        return Guarded([&] {
            const tuva::InterfacePtr held(subscriber);  // the last release must not happen under the lock
            std::scoped_lock lock(watchersLock_);
            if (Failed(tuva::TraceFailure(tracer(), detectorEvents_.Unsubscribe(subscriber),
                                          "m_detectorEvents.Unsubscribe(subscriber)")))
                return tuva::sFalse;
            subscribers_.erase(subscriber);
            if (subscribers_.empty()) StopWatching();
            return tuva::sOk;
        });
    }

    bool SetStatisticsEnabled(bool enabled) override { return statisticsEnabled_ = enabled; }

    result_t OnStartup(bool) override {
        TUVA_TRACE(tracer(), 700) << "OnStartup";
        if (InstallState state; Succeeded(GetState(id::Vesp, state))) RecordOwnState(state);
        if (IsSubscribed<IVxProductDetectorEvents>()) return tuva::sOk;
        auto* const self = SinkOf<IVxProductDetectorEvents>();
        std::ignore = AddSubscription(
            Subscribe(self), [this, self] { return Unsubscribe(self); }, IVxProductDetectorEvents::kIid,
            IVxProductDetector::kIid);
        return tuva::sOk;
    }
    result_t OnProductStateChanged(id product, InstallState state) override {
        if (product == id::Vesp) RecordOwnState(state);
        return tuva::sOk;
    }
    result_t OnScheduledEvent(std::uint32_t schedule) override {
        if (schedule == kInstallFinishedSchedule) Change([&] { PromoteFinishedInstallations(); });
        return tuva::sOk;
    }
    result_t OnPostMigrate() override {
        tuva::windows::Event event;
        const tuva::string16_t name = BuildObjectName(kProductChangeEvent);
        *event.Put() = winapi::OpenEventW(kSignalAndWait, winapi::FALSE, name.c_str());
        TraceIfNotOpened(event ? event.Set() : tuva::windows::ResultCodeFromLastError());
        return tuva::sOk;
    }
    result_t OnGoingToStop() override {
        TUVA_TRACE(tracer(), 700) << "OnGoingToStop, stop watching registry";
        std::ignore = goingToStop_.Set();
        StopWatching();
        return tuva::sOk;
    }

private:
    // --- States, guarded by generalLock_

    InstallState& Cached(id product) { return states_[IndexOf(product)]; }

    InstallState GetCachedState(id product) {
        InstallState& state = Cached(product);
        if (state == Invalid) {
            state = ComputeState(product);
            TUVA_TRACE(tracer(), 700) << product << " state is " << state;
        }
        return state;
    }

    InstallState ComputeState(id product) {
        if (!IsRegistered(product, *context().locator, tracer())) return NotInstalled;
        return Cached(product) == Installed || IsFinished(product) ? Installed : WaitingToInstall;
    }
    bool IsFinished(id product) { return IsInstallationFinished(product, tracer(), goingToStop_); }

    void Refresh() {
        bool anyWaits = false;
        for (const Product& product : kProducts) {
            const InstallState state = ComputeState(product.id);
            if (std::exchange(Cached(product.id), state) == state) continue;
            if (state != NotInstalled) toWatch_.push_back(product.id);
            if (state != WaitingToInstall) toAnnounce_.emplace_back(product.id, state);
            anyWaits |= state == WaitingToInstall;
        }
        if (anyWaits) AwaitInstallations();
    }

    void OnProductKeyChanged(id product) {
        TUVA_TRACE(tracer(), 700) << product << " change detected!";
        const InstallState state = ComputeState(product);
        toAnnounce_.emplace_back(product, state);
        if (std::exchange(Cached(product), state) != NotInstalled || state == NotInstalled) return;
        // The old key's event came after a reinstallation. Refresh finds no change, so watch the new key.
        toWatch_.push_back(product);
        if (state == WaitingToInstall) AwaitInstallations();
    }

    void AwaitInstallations() {
        IScheduler* const scheduler = Find<IScheduler>();
        if (!scheduler) {
            TUVA_TRACE(tracer(), 500) << "Scheduler is not available";
            return;
        }
        std::ignore = scheduler->Add(Schedule(kInstallFinishedSchedule, "ProductInstallFinished")
                                         .StartAfter(kInstallFinishedDelay)
                                         .RepeatEverySeconds(kInstallFinishedDelay));
    }

    void PromoteFinishedInstallations() {
        for (const Product& product : kProducts) {
            if (Cached(product.id) != WaitingToInstall) continue;
            if (IsFinished(product.id)) {
                toAnnounce_.emplace_back(product.id, Cached(product.id) = Installed);
            } else {
                TUVA_TRACE(tracer(), 700) << "Product " << product.id << " is still installing";
            }
        }
        if (IsAnyWaiting()) return;
        if (IScheduler* const scheduler = Find<IScheduler>()) {
            std::ignore = scheduler->Remove(kInstallFinishedSchedule);
        } else {
            TUVA_TRACE(tracer(), 500) << "Scheduler isn't available";
        }
    }
    bool IsAnyWaiting() const { return std::ranges::count(states_, WaitingToInstall) != 0; }

    // Runs `action` under generalLock_. If it throws, its queued changes wait for the next call.
    template <class Action>
    void Change(Action action) {
        std::ignore = Guarded([&] {
            std::scoped_lock lock(generalLock_);
            action();
            for (const auto& [product, state] : std::exchange(toAnnounce_, {})) Announce(product, state);
            for (const id product : std::exchange(toWatch_, {})) WatchLater(product);
        });
    }

    void Announce(id product, InstallState state) {
        std::ignore = PushSequentialTask([this, product, cached = Cached(product), state] {
            TUVA_TRACE(tracer(), 700)
                << "Product " << product << " state changed: " << cached << " -> " << state;
            detectorEvents_.Fire(&IVxProductDetectorEvents::OnProductStateChanged, product, state);
        });
    }

    void WatchLater(id product) {
        TUVA_TRACE(tracer(), 700) << "Process queue for product " << product;
        PushTask([this, product] {
            TUVA_TRACE(tracer(), 700) << "Async call for " << product;
            std::scoped_lock lock(watchersLock_);
            if (watching_) WatchProduct(product);
        });
    }

    // --- Watching, guarded by watchersLock_

    void StartWatching() {
        {
            std::scoped_lock lock(generalLock_);
            for (const Product& product : kProducts) GetCachedState(product.id);
            if (IsAnyWaiting()) AwaitInstallations();
        }
        watching_ = true;
        std::ignore = TUVA_TRY(tracer(), Watch(upgradeCodesWatcher_, kUpgradeCodesKey, false, kNamesOnly,
                                               [this] { Change([&] { Refresh(); }); }));
        for (const Product& product : kProducts) WatchProduct(product.id);
        tuva::Check(stopEvent_.Reset());  // the last thread may have ended without consuming it
        tuva::Check(
            waitThread_.Start([this] { std::ignore = Guarded([&] { WaitOnProductChangeEvent(); }); }));
    }

    // Opens the key again each time, because a recreated key is a different one.
    void WatchProduct(id product) {
        const tuva::string16_t path = GetKeyPath(product, tracer());
        if (path.empty()) return;
        const result_t result = Watch(productWatchers_[IndexOf(product)], path, true, kEveryChange,
                                      [this, product] { Change([&] { OnProductKeyChanged(product); }); });
        TUVA_TRACE(tracer(), 700) << "Begin product " << product << " registry key monitoring '" << path
                                  << "' result=" << result;
    }

    result_t Watch(std::unique_ptr<RegistryWatcher>& kept, std::u16string_view path, bool subtree,
                   std::uint32_t filter, std::function<void()> callback) {
        auto watcher = std::make_unique<RegistryWatcher>();
        result_t result =
            watcher->key.Open(winapi::HKEY_LOCAL_MACHINE, path, winapi::KEY_NOTIFY | winapi::KEY_WOW64_64KEY);
        if (Succeeded(result))
            result = Get<tuva::IRegistryChangeNotifier>().Watch(watcher->watch, watcher->key.get(), subtree,
                                                                filter, std::move(callback));
        if (Succeeded(result)) kept = std::move(watcher);
        return result;
    }

    void StopWatching() {
        std::scoped_lock lock(watchersLock_);
        watching_ = false;
        productWatchers_ = {};
        upgradeCodesWatcher_.reset();
        std::ignore = stopEvent_.Set();
        waitThread_.Join();
    }

    // --- The event of the vendor's programs

    void WaitOnProductChangeEvent() {
        if (!productChangeEvent_) return;
        TUVA_TRACE(tracer(), 700) << "WaitOnProductChangeEvent begin";
        const winapi::HANDLE events[] = {productChangeEvent_.get(), stopEvent_.get()};
        for (;;) {
            const winapi::DWORD woken =
                winapi::WaitForMultipleObjects(2, events, winapi::FALSE, winapi::INFINITE);
            TUVA_TRACE(tracer(), 700) << "WaitOnProductChangeEvent, wait event result = " << woken;
            if (IsStopping() || woken != winapi::WAIT_OBJECT_0) break;
            std::scoped_lock lock(generalLock_);
            for (const Product& product : kProducts)
                if (Cached(product.id) == Installed) Announce(product.id, Installed);
            if (winapi::ResetEvent(productChangeEvent_.get())) continue;
            const winapi::DWORD error = winapi::GetLastError();
            TUVA_TRACE(tracer(), 300) << "ResetEvent ProductChangeEvent failed, winErr = " << error;
            break;
        }
        TUVA_TRACE(tracer(), 700) << "WaitOnProductChangeEvent stop";
    }

    void TraceIfNotOpened(result_t result) {
        if (Succeeded(result)) return;
        TUVA_TRACE(tracer(), 300) << "OpenProductEvent failed, rc = " << result;
    }

    // --- This product

    void RecordOwnState(InstallState state) {
        std::ignore = Guarded([&] {
            const bool installed = state == Installed;
            {
                std::scoped_lock lock(installed_);
                if (installed_ == installed) return;
                installed_ = installed;
            }
            if (installed) SendInstalledStatistics();
        });
    }

    void SendInstalledStatistics() {
        constexpr std::uint32_t kEventGroup = 4, kAction = 4;
        TUVA_TRACE(tracer(), 700) << "VESP Installed statistics";
        if (!statisticsEnabled_) return;
        tuva::InterfacePtr<IProtectionUsageControl> control;
        tuva::Check(Get<IFeatureUsageControlFactory>().CreateProtectionUsageControl(u"Vpn", control));
        tuva::Check(
            control->AddUiStatistic(kEventGroup, kAction, {}, tuva::any_struct_t(InstalledStatistics())));
    }

    std::array<InstallState, kProducts.size()> states_;
    std::vector<std::pair<id, InstallState>> toAnnounce_;
    std::vector<id> toWatch_;

    tuva::EventList<IVxProductDetectorEvents> detectorEvents_;
    PersistentParam<bool> installed_{*this, {"VESPUsageStat", "VESPInstalled"}};
    std::atomic<bool> statisticsEnabled_ = true;
    tuva::windows::Event goingToStop_, stopEvent_, productChangeEvent_;

    std::recursive_mutex watchersLock_;  // guards the members below
    std::set<IVxProductDetectorEvents*> subscribers_;
    bool watching_ = false;
    std::unique_ptr<RegistryWatcher> upgradeCodesWatcher_;
    std::array<std::unique_ptr<RegistryWatcher>, kProducts.size()> productWatchers_;
    tuva::windows::Thread waitThread_;
};

}  // namespace

extern const LogicRegistryRecord kVxProductDetector = LogicRegistryRecord::Of<VxProductDetector>();

}  // namespace bl::partner
