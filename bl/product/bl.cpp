// Turns the host's messages and calls into the events of the product's lifecycle.
#include "bl/core/factory_container.h"
#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/message_dispatcher.h"
#include "bl/core/product_sync_data.h"
#include "bl/core/reboot_manager.h"
#include "bl/core/tm_events.h"
#include "hung_detector.h"
#include "ostrel/guarded.h"
#include "ostrel/remote_client.h"
#include "tuva/host/power.h"
#include "tuva/host/service_control.h"
#include "tuva/host/storage.h"
#include "tuva/host/trace_control.h"

namespace bl::product {
namespace {

using namespace product_platform;
using ost::error_t;
using tuva::result_t;

constexpr std::int64_t kLongRunSeconds = 120;

// An optional service that the product looks up when it stops, but never calls.
struct ILifetimeCompanion : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFE9E2A8A};
};

std::int64_t NowInSeconds() {
    return tuva::DateTime::Now().ToEpochSeconds();
}

void CheckError(error_t error, std::source_location where = std::source_location::current()) {
    tuva::Check(ost_tuva::OstrelErrorToTuvaResult(error), where);
}

class Bl final
    : public Logic<
          Bl, Requires<IInitMode, IProductRunInfo, IProductSyncData>, MayUse<ILifetimeCompanion>,
          Serves<IObjectInitDone, IBlSettings>, Publishes<IBl, IStartDelayedTasksEvent>,
          Listens<tuva::ISystemPowerEvents, tuva::IHostTracesEnabledEvent>, CreatedBy<IScheduledStartEvent>,
          Fires<IDelayedTasksStartedEvent, IReadyForDelayedStartEvent, IProductReadyEvent, IStartupEvent,
                IInitFinishedEvent, IStartupDelayedEvent, IBeforeGoingToStopEvent, IGoingToStopEvent,
                ISetSettingsEvent, IProductSettingsChangedEvent, ITracesEnabledEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x1E08E1D0};
    static constexpr char kName[] = "BlConstruction";

    explicit Bl(Context context);

    void GetStartKind(StartupType& kind) override { kind = startKind_; }
    bool IsInitMode() override { return Get<IInitMode>().IsInitMode(); }
    bool IsStartAfterReboot() override { return startAfterReboot_; }
    bool IsStopping() override { return stopRequested_ || powerStop_; }

    error_t SetSettings(const ost::Serializable& settings) override;
    error_t GetSettings(ost::Serializable& settings) override;

    error_t PrepareObjectInitDone() override;
    error_t ObjectInitDone(std::shared_ptr<factory_container> container) override;
    error_t Stop() override;

    result_t OnStartDelayedTasks() override;
    bool OnScheduledStart(const ost::cProfileBase& task, const ost::cTaskStartInfo*) override;

    result_t OnSystemSuspending() override { return tuva::sOk; }
    result_t OnSystemWakedUp() override { return tuva::sOk; }
    result_t OnSystemShutdown() override {
        powerStop_ = true;
        return tuva::sOk;
    }
    result_t OnTracesEnabled() override {
        if (!IsStopping()) Fire(&ITracesEnabledEvent::OnTracesEnabled);
        return tuva::sOk;
    }

private:
    error_t OnMessage(ost::MessageId id);
    error_t Startup();
    error_t PublishSettings();
    void StartDelayed();
    void PrepareToStop();
    void AnnounceStop();
    void ShutDown();

    template <class Action>
    error_t Attempt(const char* failure, Action action) {
        return ost_tuva::Guarded(tracer(), action, failure);
    }

    // Set before any event announces the start.
    bool startAfterReboot_ = false;
    StartupType startKind_ = StartupType::Unknown;

    std::atomic<bool> objectInitDone_ = false;
    std::atomic<bool> settingsPublished_ = false;
    std::atomic<bool> started_ = false;
    std::atomic<bool> stopRequested_ = false;
    std::atomic<bool> powerStop_ = false;
    // Set by the end of the startup and by a stop message that arrives too early. The later one stops the
    // product.
    std::atomic<bool> stopRendezvous_ = false;

    std::shared_ptr<factory_container> container_;  // guarded by generalLock_

    std::recursive_mutex delayedStartLock_;
    std::recursive_mutex startupLock_;  // serializes start and stop; guards the rest
    tuva::InterfacePtr<tuva::IShutdown> remoteClientShutdown_;
    std::int64_t startTime_ = 0;
};

Bl::Bl(Context context) : Logic(std::move(context)) {
    std::ignore = Subscribe<tuva::ISystemPowerEvents>();
    std::ignore = Subscribe<tuva::IHostTracesEnabledEvent>();
    AddConnection(this->context().dispatcher->RegisterHandler(
        MessageDispatcher::Mode::Deciding, MessageDispatcher::Target::TaskManager, ost::MessageClass::Core,
        [this](const ost::Message& message) { return OnMessage(message.id); }, GetWeakSelf()));
}

error_t Bl::OnMessage(ost::MessageId id) {
    if (id == ost::kStart) {
        const error_t error = Startup();
        if (Failed(error)) {
            TUVA_TRACE(tracer(), 300)
                << "Startup returned error, err = " << tuva::trace::WriteHex64{Code(error)};
        }
        return error;
    }
    if (id == ost::kStartupFinished && started_) {
        TUVA_TRACE(tracer(), 700) << "Startup finished event";
        Fire(&IReadyForDelayedStartEvent::OnReadyForDelayedStart);
    }
    if (id == ost::kStop && (objectInitDone_ || stopRendezvous_.exchange(true))) PrepareToStop();
    return ost::sOk;
}

// --- Start --------------------------------------------------------------------------------------------

error_t Bl::PrepareObjectInitDone() {
    return Attempt("ObjectInitDone failed: ",
                   [&] { Get<IProductRunInfo>().GetStartInfo(startAfterReboot_, startKind_); });
}

error_t Bl::ObjectInitDone(std::shared_ptr<factory_container> container) {
    return Attempt("ObjectInitDone failed: ", [&] {
        {
            std::scoped_lock lock(generalLock_);
            container_ = std::move(container);
        }
        objectInitDone_ = true;
        auto* const subscribers = Hub<IProductReadyEvent>();
        if (!subscribers)
            throw tuva::CheckResultFailedException(tuva::eUnexpected) << "ObjectInitDone signal failed";
        subscribers->Fire(&IProductReadyEvent::OnProductReady);
    });
}

error_t Bl::Startup() {
    TUVA_TRACE(tracer(), 700) << "startup: entered";
    if (stopRequested_) return ost::sFalse;
    std::scoped_lock lock(startupLock_);
    if (stopRequested_) return ost::sFalse;  // a stop began meanwhile
    tuva::Check(!started_);

    if (const error_t error = PublishSettings(); Failed(error)) return error;
    // The task manager sends the start message again after the init mode has ended.
    if (Get<IInitMode>().CheckInitModeOnStart()) return ost::eUnspecifiedError;

    TUVA_TRACE(tracer(), 700) << "startup (default mode)";
    const result_t found = tuva::GetInterfaceNoThrow(*context().locator, remoteClientShutdown_,
                                                     Code(ost::kRemoteClientFactoryClass));
    if (Failed(found)) return ost_tuva::TuvaResultToOstrelError(found);
    Fire(&IStartupEvent::OnStartup, startKind_ != StartupType::NotFirstStartInSession);
    Fire(&IInitFinishedEvent::OnInitFinished);
    TUVA_TRACE(tracer(), 700) << "startup: done";
    started_ = true;
    startTime_ = NowInSeconds();

    if (stopRendezvous_.exchange(true)) PrepareToStop();
    return ost::sOk;
}

error_t Bl::PublishSettings() {
    if (settingsPublished_) return ost::sOk;
    ost::cBLSettings settings;
    if (Failed(settings.Assign(ProductStateLock(Get<IProductSyncData>())->settings, false)))
        return ost::eUnexpected;
    TUVA_TRACE(tracer(), 700) << "OnSetSettings";
    Fire(&ISetSettingsEvent::OnSetSettings, settings);
    settingsPublished_ = true;
    return ost::sOk;
}

result_t Bl::OnStartDelayedTasks() {
    TUVA_TRACE(tracer(), 700) << "OnStartDelayedTasks notification";
    return Guarded([this] { PushTask([this] { StartDelayed(); }); });
}

void Bl::StartDelayed() {
    std::scoped_lock lock(delayedStartLock_);
    if (IsStopping()) {
        TUVA_TRACE(tracer(), 500) << "Ready to start delayed tasks but stop is signaled";
        return;
    }
    TUVA_TRACE(tracer(), 700) << "Delayed startup started";
    Fire(&IStartupDelayedEvent::OnStartupDelayed);

    if (IsStopping()) return;
    TUVA_TRACE(tracer(), 700) << "Starting delayed persistent tasks/services";
    ost::ITaskManager& taskManager = *context().container->GetTaskManager();
    if (const error_t error = taskManager.StartDelayedServices(); Failed(error)) {
        TUVA_TRACE(tracer(), 300) << "Failed to start delayed persistent services, err = "
                                  << tuva::trace::WriteHex64{Code(error)};
    }

    if (IsStopping()) return;
    if (const error_t error = taskManager.StartDelayedTasks(); Failed(error)) {
        TUVA_TRACE(tracer(), 300) << "Failed to start delayed persistent tasks, err = "
                                  << tuva::trace::WriteHex64{Code(error)};
    }
    TUVA_TRACE(tracer(), 700) << "All delayed tasks have been started";
    Fire(&IDelayedTasksStartedEvent::OnDelayedTasksStarted);
}

bool Bl::OnScheduledStart(const ost::cProfileBase& task, const ost::cTaskStartInfo*) {
    if (started_) return true;
    TUVA_TRACE(tracer(), 700) << "Not started up yet. Cancel task " << task.name;
    return false;
}

// --- Stop ---------------------------------------------------------------------------------------------

error_t Bl::Stop() {
    PrepareToStop();
    objectInitDone_ = false;
    return ost::sOk;
}

void Bl::PrepareToStop() {
    if (stopRequested_.exchange(true)) return;
    TUVA_TRACE(tracer(), 700) << "PrepareToStop";
    std::unique_ptr<HungDetector> detector;
    // If the detector can't be armed, stop without it.
    if (const auto parameters = ReadHungDetectorParameters(*context().locator); parameters.timeoutMs != 0)
        std::ignore = Guarded([&] { detector.reset(new HungDetector(*context().locator, parameters)); });

    AnnounceStop();
    // Wait for a running delayed start, which ends at its next step: it must not send events after the stop.
    {
        std::scoped_lock delayedStartEnded(delayedStartLock_);
    }
    std::scoped_lock lock(startupLock_);
    TUVA_TRACE(tracer(), 700) << "Before OnBeforeGoingToStop";
    Fire(&IBeforeGoingToStopEvent::OnBeforeGoingToStop);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    ShutDown();
    TUVA_TRACE(tracer(), 700) << "PrepareToStop done";
}

void Bl::AnnounceStop() {
    if (const auto service = tuva::TryGet<tuva::IServiceControl>(*context().locator))
        std::ignore = service->ReportStopPending();
    TUVA_TRACE(tracer(), 700) << "Before sysSendMsg pm_PRODUCT_GOING_TO_STOP";
    std::ignore = Guarded(
        [&] { return context().container->sysSendMsg(ost::MessageClass::Product, ost::kGoingToStop); });
}

void Bl::ShutDown() {
    std::unique_lock general(generalLock_);
    const auto container = std::exchange(container_, nullptr);
    general.unlock();
    if (container) {
        container->StartShutdown(true);
        TUVA_TRACE(tracer(), 700) << "StartShutdown done.";
    }
    if (NowInSeconds() - startTime_ > kLongRunSeconds)
        if (const auto observer = tuva::TryGet<ILongRunObserver>(*context().locator))
            std::ignore = observer->OnLongRunEnded();
    if (remoteClientShutdown_) std::ignore = remoteClientShutdown_->Shutdown();
}

// --- The product's settings ---------------------------------------------------------------------------

error_t Bl::SetSettings(const ost::Serializable& settings) {
    return Attempt("SetSettings failed", [&] {
        ost::SerializablePtr before;
        CheckError(before.Create(settings.GetTypeId()));
        {
            // Not marked as a change: the settings come from the task manager.
            const ProductStateWriteLock lock(Get<IProductSyncData>());
            CheckError(before->Assign(lock->settings, false));
            CheckError(lock->settings.Assign(settings, false));
        }
        if (!settingsPublished_) return;
        TUVA_TRACE(tracer(), 700) << "OnSettingsChanged";
        Fire(&IProductSettingsChangedEvent::OnProductSettingsChanged, *before, settings);
        TUVA_TRACE(tracer(), 700) << "Settings were set successfully";
    });
}

error_t Bl::GetSettings(ost::Serializable& settings) {
    auto* const copy = ost::Cast<ost::cBLSettingsBase>(&settings);
    if (!copy) return ost::eInvalidArgument;
    const error_t error = copy->Assign(ProductStateLock(Get<IProductSyncData>())->settings, false);
    TUVA_TRACE(tracer(), 700) << "GetSettings, init mode: " << copy->InitMode;
    return error;
}

}  // namespace

extern const LogicRegistryRecord kBl = LogicRegistryRecord::Of<Bl>();

}  // namespace bl::product
