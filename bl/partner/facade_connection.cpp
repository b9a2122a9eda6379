// Keeps the product connected to the partner suite's facade.
//
// A connection lasts from Start to the next Stop. Meanwhile, a loop on its own thread registers with the
// suite whenever it can be reached. The pipeline loads and unloads the suite's libraries and notifies
// subscribers, so that the suite's objects are released before their libraries. generalLock_ is held while
// registering, so that no Stop comes between a registration and storing its result.
#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/agreements_service.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/named_objects.h"
#include "bl/core/persistent_param.h"
#include "bl/partner/base_product.h"
#include "bl/partner/base_product_events.h"
#include "bl/partner/hux_facade_events.h"
#include "facade_adapter.h"
#include "published_objects.h"
#include "remote_connection.h"
#include "tuva/host/storage.h"

namespace bl::partner {
namespace {

using namespace product_platform;
using namespace vesp;
using licensing::agreements::AgreementAcceptanceFact;
using licensing::agreements::IAcceptanceFactChangedEvent;
using tuva::InterfacePtr;
using tuva::result_t;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IHuxVespFacadeConnectionEvents>>;

constexpr std::uint32_t kRecheckMs = 60'000;
constexpr std::uint32_t kFacadeVersion = 1;

enum class FacadeEvent { End = 0, Recheck = 1, Reinit = 2 };

class HuxVespFacadeConnection final
    : public Logic<HuxVespFacadeConnection, WithPipeline, Requires<ICompatibleBaseProductController>,
                   Serves<IHuxRemoteConnectionSetter, IVespFacadeControl>,
                   Publishes<IHuxFacadeProvider, Subscribers>,
                   Listens<IAcceptanceFactChangedEvent, ICompatibleBaseProductControllerEvents>,
                   CreatedBy<IStartupDelayedEvent, IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xE03BB32F};
    static constexpr char kName[] = "HuxVespFacadeConnection";

    explicit HuxVespFacadeConnection(Context context)
        : Logic(std::move(context)), remote_(MakeHuxRemoteConnection(*this->context().locator)) {
        // Without these events, it takes up to a minute to find the suite.
        std::ignore = TUVA_TRY(tracer(), CreateNamedEvent(syncEvent_, kFacadeSyncEvent));
        std::ignore = TUVA_TRY(tracer(), CreateNamedEvent(reinitEvent_, kFacadeReinitEvent));
        tuva::Check(wakeEvent_.Create(true));
        tuva::Check(Logic::Subscribe<IAcceptanceFactChangedEvent>());
        tuva::Check(Logic::Subscribe<ICompatibleBaseProductControllerEvents>());
    }

    // --- Requests

    result_t GetFacade(InterfacePtr<IHuxFacade>& facade) override {
        std::scoped_lock lock(generalLock_);
        facade = facade_;
        return facade ? tuva::sOk : tuva::eNotReady;
    }

    result_t NotifyDisconnecting() override {
        TUVA_TRACE(tracer(), 700) << "HUX disconnecting";
        return Guarded([&] {
            if (const auto lost = Deinitialize(true)) EndItsQuiet(*lost);
        });
    }

    result_t SetRemoteConnection(IHuxRemoteConnection* connection) override {
        if (!TUVA_EXPECT(tracer(), connection != nullptr)) return tuva::eInvalidArgument;
        InterfacePtr other(connection);
        std::scoped_lock lock(generalLock_);
        std::swap(remote_, other);
        return tuva::sOk;
    }

    // --- Events

    result_t OnStartupDelayed() override {
        return Guarded([&] { Start(); });
    }

    result_t OnAcceptanceFactChanged(const AgreementAcceptanceFact& fact) override {
        if (fact.agreementId != agreements::kEula || !fact.accepted) return tuva::sOk;
        TUVA_TRACE(tracer(), 800) << "Eula accepted";
        return Guarded([&] { Start(); });
    }

    result_t OnInstallationStateChanged(vx_product::InstallState state) override {
        TUVA_TRACE(tracer(), 800) << "Installation state = " << NameOf(state);
        return Guarded([&] {
            std::scoped_lock lock(switchLock_);
            if (state != vx_product::InstallState::Installed) {
                std::scoped_lock connection(generalLock_);
                ownReinitSignal_ = reinitEvent_ && Succeeded(reinitEvent_.Set());
                Stop();
            }
            Start();  // after a removal, another compatible product may be left
        });
    }

    result_t OnGoingToStop() override {
        TUVA_TRACE(tracer(), 700) << "Stop product";
        return Guarded([&] { StopForGood(); });
    }

    void Shutdown() override {
        std::ignore = Guarded([&] { StopForGood(); });
        Logic::Shutdown();
    }

private:
    // Counts the Stops. Work that began before the last one must not continue.
    using Epoch = std::uint64_t;

    bool IsOver(Epoch epoch) const { return epoch != epoch_ || stoppedForGood_ || IsStopping(); }

    // --- Starting and stopping

    void Start() {
        std::scoped_lock lock(switchLock_);
        try {
            tuva::Check(agreements::IsEulaAccepted(*context().locator));
            BaseProductInfo info;
            if (Failed(Get<ICompatibleBaseProductController>().GetInfo(info))) {
                TUVA_TRACE(tracer(), 700) << "No compatible base product detected";
                if (suiteDecidesOnQuiet_) EndItsQuiet(SuiteLink(context()));  // the suite may be gone
                return;
            }
            TUVA_TRACE(tracer(), 700)
                << "Find compatible base product: " << info.productType
                << " localization: " << info.localization << " path: " << info.installPath;
            tuva::Check(PushSequentialTask([this, info, epoch = epoch_.load()] { Initialize(info, epoch); }));
        } catch (...) {
            Stop();
            std::ignore = tuva::handle_current_exception(tracer());
        }
    }

    // Runs on the pipeline.
    void Initialize(const BaseProductInfo& info, Epoch epoch) {
        std::unique_lock lock(generalLock_);
        if (IsOver(epoch) || remote_->IsInitialized()) return;
        lock.unlock();
        loop_.Join();  // the previous loop needs the lock to end
        lock.lock();
        if (IsOver(epoch)) return;

        TUVA_TRACE(tracer(), 700) << "Initialize facade";
        remote_->Initialize(info.installPath, info.registryRoot);
        // The signal was for the previous connection, whose loop may not have consumed it.
        if (std::exchange(ownReinitSignal_, false)) std::ignore = reinitEvent_.Reset();
        const result_t started =
            loop_.Start([this, epoch] { std::ignore = Guarded([&] { RunLoop(epoch); }); });
        if (Failed(started)) remote_->Deinitialize();  // so that the next Start tries again
        tuva::Check(started);
        winapi::SetThreadDescription(loop_.handle().get(), kFacadeConnectionThread);
    }

    void Stop() {
        std::scoped_lock lock(generalLock_);
        TUVA_TRACE(tracer(), 700) << "Deinitialize facade";
        ++epoch_;
        const auto lost = Deinitialize(true);
        std::ignore = PushSequentialTask([this, lost, remote = remote_] {
            TUVA_TRACE(tracer(), 700) << "Deinitialize huxRemoteConnection";
            remote->Deinitialize();
            TUVA_TRACE(tracer(), 700) << "Deinitialize huxRemoteConnection completed";
            if (lost && !stoppedForGood_) EndItsQuiet(*lost);
        });
    }

    void StopForGood() {
        if (stoppedForGood_.exchange(true)) return;
        Stop();
        std::ignore = pipeline().WaitForAllTasks();  // afterwards, no task starts a loop
        loop_.Join();
    }

    void ReInitialize() {
        TUVA_TRACE(tracer(), 700) << "ReInitializeFacade";
        std::scoped_lock lock(switchLock_);
        Stop();
        std::ignore = Get<ICompatibleBaseProductController>().ForceReinit();
        Start();
    }

    // --- The loop

    void RunLoop(Epoch epoch) {
        FacadeEvent event;
        do {
            if (TryInitialize(epoch)) {
                event = WaitWhileConnected(epoch);
                const auto lost = Deinitialize(false);
                if (lost && event != FacadeEvent::End) std::ignore = Guarded([&] { EndItsQuiet(*lost); });
                if (event != FacadeEvent::Recheck) break;
            }
            event = WaitForFacadeEvent(epoch);
        } while (event == FacadeEvent::Recheck);
        TUVA_TRACE(tracer(), 800) << "Finish loop facade connection: event = " << static_cast<int>(event);
        if (event == FacadeEvent::Reinit) ReInitialize();
    }

    FacadeEvent WaitWhileConnected(Epoch epoch) {
        for (;;) {
            if (const FacadeEvent event = WaitForFacadeEvent(epoch); event != FacadeEvent::Recheck)
                return event;
            std::scoped_lock lock(generalLock_);
            if (!facade_ || !remote_->IsConnected()) return FacadeEvent::Recheck;
        }
    }

    // Every Stop sets the wake event, and every wait that consumes it checks the epoch afterwards.
    FacadeEvent WaitForFacadeEvent(Epoch epoch) {
        const winapi::HANDLE signalled = WaitForAnyEvent();
        if (IsOver(epoch)) return FacadeEvent::End;
        if (reinitEvent_ && signalled == reinitEvent_.get()) {
            TUVA_TRACE(tracer(), 700) << "Reinit facade event received";
            return FacadeEvent::Reinit;
        }
        if (syncEvent_ && signalled == syncEvent_.get()) {
            TUVA_TRACE(tracer(), 700) << "Sync facade event received";
        }
        return FacadeEvent::Recheck;
    }

    winapi::HANDLE WaitForAnyEvent() {
        std::array<winapi::HANDLE, 3> events;
        winapi::DWORD count = 0;
        for (const auto* event : {&reinitEvent_, &syncEvent_, &wakeEvent_})
            if (*event) events[count++] = event->get();
        const winapi::DWORD woken =
            winapi::WaitForMultipleObjects(count, events.data(), winapi::FALSE, kRecheckMs);
        // If waiting for all events fails, this wait keeps the loop from spinning.
        if (woken == winapi::WAIT_FAILED) std::ignore = wakeEvent_.Wait(kRecheckMs);
        return woken < count ? events[woken] : winapi::HANDLE{};
    }

    bool TryInitialize(Epoch epoch) {
        std::shared_ptr<SuiteLink> link;
        InterfacePtr<tuva::IObject> registration;  // releasing it may wait for a call that needs the lock
        const result_t result = Guarded([&] {
            std::scoped_lock lock(generalLock_);
            if (IsOver(epoch) || !remote_->IsConnected()) return tuva::sFalse;
            TUVA_TRACE(tracer(), 700) << "Facade connection started";
            InterfacePtr<IHuxAccessPoint> accessPoint;
            tuva::Check(remote_->GetAccessPoint(accessPoint));
            const auto partner = tuva::Get<IHuxPartnerFacade>(*accessPoint);
            tuva::Check(partner != nullptr);

            suiteDecidesOnQuiet_ = true;
            link = std::make_shared<SuiteLink>(context());
            std::uint32_t cookie = 0;
            tuva::Check(
                partner->Register(MakeVespFacade(link, this).get(), kFacadeVersion, cookie, registration));
            tuva::Check(registration != nullptr);
            const auto facade = MakeHuxFacadeAdapter(*context().locator, partner.get(), registration.get());
            TUVA_TRACE(tracer(), 700) << "Facade connected";
            tuva::Check(PushSequentialTask([this, facade] {
                Subscribers::Fire(&IHuxVespFacadeConnectionEvents::OnFacadeConnected, facade.get());
            }));
            facade_ = facade;
            link_ = link;
            registration.reset();
            return tuva::sOk;
        });
        if (Failed(result) && link) link->Cut();
        return result == tuva::sOk;
    }

    // Returns the link that it cut, for EndItsQuiet, or null if there was no connection.
    std::shared_ptr<SuiteLink> Deinitialize(bool wake) {
        std::scoped_lock lock(generalLock_);
        if (wake) std::ignore = TUVA_TRY(tracer(), wakeEvent_.Set());
        if (!facade_) return nullptr;
        auto link = std::exchange(link_, nullptr);
        link->Cut();
        std::ignore = PushSequentialTask([this, facade = std::move(facade_)] {
            TUVA_TRACE(tracer(), 700) << "Facade disconnection started";
            const auto shutdownIface = facade.As<tuva::IShutdown>();
            if (tuva::Expect(tracer(), shutdownIface != nullptr, "shutdownIface"))
                std::ignore = TUVA_TRY(tracer(), shutdownIface->Shutdown());
            Subscribers::Fire(&IHuxVespFacadeConnectionEvents::OnFacadeDisconnected);
            TUVA_TRACE(tracer(), 700) << "Facade disconnected";
        });
        return link;
    }

    // Not called when the product stops, because the suite keeps running.
    void EndItsQuiet(const SuiteLink& suite) {
        if (Succeeded(EndQuiet(suite))) suiteDecidesOnQuiet_ = false;
    }

    // Lock this before generalLock_. Start holds it while it queries other logics, so that changes in the
    // meantime are handled afterwards.
    std::recursive_mutex switchLock_;

    // Guarded by generalLock_:
    InterfacePtr<IHuxFacade> facade_;
    std::shared_ptr<SuiteLink> link_;  // set together with `facade_`
    InterfacePtr<IHuxRemoteConnection> remote_;
    bool ownReinitSignal_ = false;
    std::atomic<Epoch> epoch_ = 0;  // locked only for changes

    PersistentParam<bool> suiteDecidesOnQuiet_{*this, "SuiteDecidesOnQuiet"};
    std::atomic<bool> stoppedForGood_ = false;
    tuva::windows::Event syncEvent_, reinitEvent_, wakeEvent_;
    tuva::windows::Thread loop_;  // used only on the pipeline, until the stop
};

}  // namespace

extern const LogicRegistryRecord kHuxVespFacadeConnection =
    LogicRegistryRecord::Of<HuxVespFacadeConnection>();

}  // namespace bl::partner
