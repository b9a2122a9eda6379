// Starts and stops Wi-Fi protection, as the user's setting and the partner suite allow.
//
// The controller is called under `generalLock_`, so that it receives the changes in order.
#include "bl/wifi/protection_state.h"

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/logic_callback.h"
#include "bl/partner/base_product.h"
#include "bl/partner/hux_facade_events.h"
#include "bl/vpn_features/settings_access.h"
#include "protection_controller.h"

namespace bl::wifi {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IWiFiProtectionStateEvents>>;

constexpr std::uint32_t kBrimwelProtectionStateWaitTimeoutMs = 30'000;

class WiFiProtectionState final
    : public Logic<WiFiProtectionState, WithPipeline, Requires<IWiFiProtectionController>,
                   MayUse<ICompatibleBaseProductController>, Uses<tuva::ITimer>,
                   Publishes<IWiFiProtectionState, Subscribers>,
                   Follows<IHuxVespFacadeConnectionEvents, tuva::ISettingsChangedEvent>,
                   CreatedBy<IStartupEvent, IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x86C992CC};
    static constexpr char kName[] = "vpn.wifi_protection.state";

    using Logic::Logic;

    result_t SetAllowableStateByOtherProduct(ProtectionState state) override {
        return Change([&] {
            allowedByOtherProduct_ = state == ProtectionState::Enable;
            TUVA_TRACE(tracer(), 700) << "Wi-Fi protection "
                                      << (allowedByOtherProduct_ ? "allowed" : "disallowed") << " by Brimwel";
            CancelWait();
        });
    }

    result_t GetProtectionState(WiFiProtectionStateInfo& info) override {
        std::scoped_lock lock(generalLock_);
        info = current_;
        return tuva::sOk;
    }

    result_t OnStartup(bool) override {
        TUVA_TRACE(tracer(), 800) << "Startup";
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            settingEnabled_ = GetSettingsOrThrow(*context().locator).dozadIdorederiz.enabled;
            Evaluate();
            if (settingEnabled_ && IsSuiteRunning()) {
                awaitsSuite_ = WaitForSuite();
            } else {
                Apply();
            }
        });
    }

    result_t OnGoingToStop() override {
        TUVA_TRACE(tracer(), 800) << "Going to stop";
        return Guarded([&] { CancelWait(); });
    }

    result_t OnFacadeConnected(IHuxFacade*) override {
        TUVA_TRACE(tracer(), 700) << "Brimwel facade connected";
        return tuva::sOk;
    }

    result_t OnFacadeDisconnected() override {
        TUVA_TRACE(tracer(), 700) << "Brimwel facade disconnected";
        return Change([&] { allowedByOtherProduct_ = true; });
    }

    result_t OnSettingsChanged(tuva::ClassId service, std::uint32_t,
                               const tuva::any_struct_t& changed) override {
        if (service != ProductSettingsClsid) return tuva::sOk;
        const ProductSettings* const settings = ExpectProductSettings(tracer(), changed);
        if (!settings) return tuva::eInvalidArgument;
        return Guarded([&] {
            const bool enabled = settings->dozadIdorederiz.enabled;
            std::scoped_lock lock(generalLock_);
            // The settings also change with each network connection, which must not end this wait.
            if (awaitsSuite_ && enabled == settingEnabled_) return;
            settingEnabled_ = enabled;
            EndWait();
        });
    }
    result_t OnServiceSettingsChanged(std::u16string_view) override { return tuva::sOk; }

private:
    result_t Change(const auto& change) {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            change();
            EndWait();
        });
    }

    // --- Waiting for the partner suite, which may forbid the protection

    bool IsSuiteRunning() {
        auto* const suite = Find<ICompatibleBaseProductController>();
        return suite && suite->IsServiceRunning() == tuva::sOk;
    }

    // Returns false if the timer can't be set. Then the next event starts the protection.
    bool WaitForSuite() {
        TUVA_TRACE(tracer(), 700) << "Wait Brimwel Wi-Fi protection state";
        return Succeeded(Guarded([&] {
            return TUVA_TRY(tracer(),
                            Get<tuva::ITimer>().Set(waitEnd_.get(), kBrimwelProtectionStateWaitTimeoutMs));
        }));
    }

    void CancelWait() {
        const result_t result = Get<tuva::ITimer>().Cancel(waitEnd_.get());
        TUVA_TRACE(tracer(), 700) << "Cancel Brimwel protection state wait rc = " << result;
    }

    void OnWaitExpired() {
        TUVA_TRACE(tracer(), 700) << "Wait Brimwel protection state timeout expired";
        std::scoped_lock lock(generalLock_);
        awaitsSuite_ = false;
        Apply();
    }

    // --- Called with `generalLock_` held

    void EndWait() {
        awaitsSuite_ = false;
        Evaluate();
        Apply();
    }

    void Evaluate() {
        const WiFiProtectionStateInfo now{
            settingEnabled_ && allowedByOtherProduct_ ? ProtectionState::Enable : ProtectionState::Disable,
            settingEnabled_ && !allowedByOtherProduct_ ? ProtectionStateReason::ByOtherProduct
                                                       : ProtectionStateReason::BySettings};
        TUVA_TRACE(tracer(), 700) << "Wi-Fi protection state is " << GetName(now.state) << " "
                                  << GetName(now.reason);
        if (std::exchange(current_, now) == now) return;
        std::ignore = PushSequentialTask(
            [this, now] { Subscribers::Fire(&IWiFiProtectionStateEvents::OnProtectionStateChanged, now); });
    }

    // Failed calls are repeated at the next event.
    void Apply() {
        if (applied_ == current_.state) return;
        const bool start = current_.state == ProtectionState::Enable;
        TUVA_TRACE(tracer(), 700) << (start ? "Start" : "Stop") << " Wi-Fi protection";
        IWiFiProtectionController& controller = Get<IWiFiProtectionController>();
        const result_t result = start ? TraceFailure(tracer(), controller.StartProtection(),
                                                     "Get<IWiFiProtectionController>()->StartProtection()")
                                      : TraceFailure(tracer(), controller.StopProtection(),
                                                     "Get<IWiFiProtectionController>()->StopProtection()");
        if (Succeeded(result)) applied_ = current_.state;
    }

    bool settingEnabled_ = false;
    bool allowedByOtherProduct_ = true;
    bool awaitsSuite_ = false;
    WiFiProtectionStateInfo current_;
    ProtectionState applied_ = ProtectionState::Disable;

    const tuva::InterfacePtr<tuva::IRunnable> waitEnd_ =
        MakeCallback(GetWeakSelf(), [this] { OnWaitExpired(); });
};

}  // namespace

extern const LogicRegistryRecord kWiFiProtectionState = LogicRegistryRecord::Of<WiFiProtectionState>();

}  // namespace bl::wifi
