// Provides the host's engine while the license agreement is accepted, until the product stops.
//
// `generalLock_` is held while the engine is initialized or released, so that neither overlaps the other and
// subscribers are notified in order.
#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/agreement_ids.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/tm_events.h"
#include "bl/machine/vm_detector.h"
#include "bl/notifications/quiet_modes.h"
#include "internals.h"
#include "layout.h"
#include "tuva/expect.h"

namespace bl::ipm {
namespace {

using namespace product_platform;
using licensing::agreements::IAcceptanceFactChangedEvent;
using tuva::result_t;
using tuva::sOk;
using EnginePtr = tuva::InterfacePtr<ipm_pdk::IIpmComponent>;

// Brings the engine in line with the agreement. Agreement changes, the delayed startup and the
// getters end in TryInitializeIpmComponent, which compares the current acceptance with `engine_`
// and creates or releases the engine. Repeated calls are fine, since an existing engine is reused.
class IpmComponentLoader final
    : public Logic<IpmComponentLoader, WithPipeline,
                   Requires<IFilteringParamsProviderControl, IContentStatusNotifier,
                            IIpmAgreementsAcceptanceFactProvider, IStaticContentLoader>,
                   Publishes<IIpmComponentLoader>, Listens<IAcceptanceFactChangedEvent>,
                   CreatedBy<ICustomizeServiceSettingsEvent, IStartupDelayedEvent, IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xE0636E73};
    static constexpr char kName[] = "IpmComponentLoader";

    explicit IpmComponentLoader(Context context) : Logic(std::move(context)) {
        // Without the subscription the engine still follows the agreement, but not before a getter
        // or the delayed startup calls TryInitializeIpmComponent.
        if (Failed(Subscribe<IAcceptanceFactChangedEvent>())) {
            TUVA_TRACE(tracer(), 500) << "Subscription to IAcceptanceFactChangedEvent failed";
        }
    }

    result_t GetIpmComponent(EnginePtr& engine) override { return TryInitializeIpmComponent(&engine); }

    // The engine is initialized first, so a refusal such as eNotReady is returned without looking
    // up the manager.
    result_t GetParamsManager(tuva::InterfacePtr<ipm_pdk::IIpmParamsManager>& manager) override {
        if (const result_t result = TUVA_TRY(tracer(), TryInitializeIpmComponent()); Failed(result))
            return result;
        return TraceFailure(tracer(), tuva::GetInterfaceNoThrow(*context().locator, manager),
                            "tuva::GetInterface(GetServiceLocator(), paramsManager.Ref())");
    }

    result_t OnAcceptanceFactChanged(const licensing::agreements::AgreementAcceptanceFact& fact) override {
        if (fact.agreementId != agreements::kEula) return sOk;
        TUVA_TRACE(tracer(), 700) << "Eula accepted: " << (fact.accepted ? "yes" : "no");
        // `fact.accepted` isn't passed on: the task reads the acceptance again when it runs, so
        // after a quick accept and withdrawal the last task follows the newest state.
        return FollowAgreementLater();
    }

    result_t OnStartupDelayed() override {
        // Makes the next successful TryInitializeIpmComponent invalidate the parameters, whether
        // or not the engine already exists.
        paramsAreStale_ = true;
        return FollowAgreementLater();
    }

    result_t OnGoingToStop() override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            // Stays set, so tasks queued earlier that run after this point get eNotReady and can't
            // bring the engine back.
            goingToStop_ = true;
            DeinitializeIpmComponent(/*notify=*/false);
        });
    }

    result_t OnCustomizeServiceSettings(std::u16string_view service, tuva::any_struct_t& settings) override {
        if (service != ipm_pdk::kIpmService) return sOk;
        auto* const own = settings.As<ipm_pdk::IpmSettings>();
        if (tuva::Expect(tracer(), own != nullptr,
                         "settings.IsValid() && settings.GetSerId() == (static_cast<tuva::types::serid_t>("
                         "tuva::SerObjId_Unqualified<ipm_pdk::IpmSettings>::eIID))"))
            std::ignore = Guarded([&] { UpdateIpmComponentSettings(*own); });
        return sOk;
    }

private:
    IFilteringParamsProviderControl& Params() { return Get<IFilteringParamsProviderControl>(); }

    result_t FollowAgreementLater() {
        return Guarded([&] { PushTask([this] { std::ignore = TryInitializeIpmComponent(); }); });
    }

    result_t TryInitializeIpmComponent(EnginePtr* engine = nullptr) {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            if (goingToStop_ || IsStopping()) {
                TUVA_TRACE(tracer(), 700) << "We are going to stop";
                return tuva::eNotReady;
            }
            const bool accepted = Get<IIpmAgreementsAcceptanceFactProvider>().IsEulaAccepted();
            TUVA_TRACE(tracer(), 700) << "EULA accepted: " << accepted;
            if (!accepted) return DeinitializeIpmComponent(/*notify=*/true), tuva::eNotReady;

            // If this throws, `engine_` stays null and `paramsAreStale_` keeps its value, so the
            // next call tries everything again.
            if (!engine_) InitializeIpmComponent();
            if (engine) *engine = engine_;
            // The flag is cleared before the call, so a request that arrives during the
            // invalidation is kept for the next time.
            if (paramsAreStale_.exchange(false)) Params().InvalidateAllParams();
            return sOk;
        });
    }

    void InitializeIpmComponent() {
        TUVA_TRACE(tracer(), 700) << "Trying to initialize";
        // Stands outside the try block, because there is nothing to undo if subscribing fails.
        // `engine_` is set last, so it is non-null only while the subscription holds.
        Params().SubscribeToChanges();
        try {
            Get<IStaticContentLoader>().LoadStaticContent();
            engine_ = tuva::Get<ipm_pdk::IIpmComponent>(*context().locator);
        } catch (...) {
            Params().UnsubscribeFromChanges();
            throw;
        }
        NotifyLater(true);
        TUVA_TRACE(tracer(), 700) << "Service successfully initialized";
    }

    void DeinitializeIpmComponent(bool notify) {
        // Withdrawing twice therefore sends one notification. Accept, withdraw, accept sends true,
        // false, true, and the last step also invalidates the parameters.
        if (!engine_) return;
        TUVA_TRACE(tracer(), 700) << "Trying to deinitialize";
        engine_.reset();
        Params().UnsubscribeFromChanges();
        paramsAreStale_ = true;  // the engine keeps its parameters, but receives no more changes
        if (notify) NotifyLater(false);
        TUVA_TRACE(tracer(), 700) << "Service successfully deinitialized";
    }

    // Requires `generalLock_`, so that tasks are queued in the order of the state changes. A
    // failure to queue is ignored and doesn't undo the change.
    void NotifyLater(bool available) {
        std::ignore = PushSequentialTask("NotifySubscribersAboutContentStatusTask", [this, available] {
            Get<IContentStatusNotifier>().NotifySubscribersAboutContentStatus(available);
        });
    }

    void UpdateIpmComponentSettings(ipm_pdk::IpmSettings& settings) {
        TUVA_TRACE(tracer(), 700) << "UpdateIpmComponentSettings started";
        // Set in one direction: on a virtual machine the value that came in is kept.
        if (!IsVirtualMachine(tracer())) settings.isPhysicalMachine = true;
        settings.customFolder = IpmLayout::AppendCustomFolder(layout_.folder());
        settings.reserved5 = false;
    }

    const IpmLayout layout_{*context().locator};
    EnginePtr engine_;
    bool goingToStop_ = false;
    // Atomic because OnStartupDelayed sets it without `generalLock_`, which guards the two fields
    // above.
    std::atomic<bool> paramsAreStale_ = false;
};

}  // namespace

extern const LogicRegistryRecord kIpmComponentLoader = LogicRegistryRecord::Of<IpmComponentLoader>();

}  // namespace bl::ipm
