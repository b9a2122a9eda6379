#include "facade_adapter.h"

#include <shared_mutex>

#include "tuva/expect.h"
#include "tuva/host/storage.h"
#include "tuva/rw_lock.h"

namespace vesp {
namespace {

using tuva::InterfacePtr;
using tuva::result_t;

class HuxFacadeAdapter final : public tuva::Implements<IHuxFacade, tuva::IShutdown> {
public:
    HuxFacadeAdapter(tuva::IServiceLocator& locator, IHuxPartnerFacade* facade, tuva::IObject* registration)
        : tracer_(tuva::MakeComponentTracer(locator, "HuxFacadeAdapter")),
          facade_(facade),
          registration_(registration) {
        if (!facade) throw tuva::InvalidArgumentException();
    }

    result_t GetTierInfo(std::uint32_t& tierId, std::uint32_t& featureId) override {
        return Attached([&] { return Forward(&IHuxTier::GetTierInfo, tierId, featureId); });
    }

    result_t IsProtectionRunning(bool& running) override {
        return Attached([&] { return Forward(&IHuxProtection::IsProtectionRunning, running); });
    }

    result_t Navigate(std::uint32_t controlId) override {
        return Attached([&] {
            InterfacePtr<IHuxPartnerUiControl> uiControl;
            const result_t result = Delivered(Traced(facade_->GetUiControl(uiControl)), uiControl);
            return Failed(result) ? result : Traced(uiControl->Navigate(controlId));
        });
    }

    result_t GetAntiTrackingState(HuxAntiTrackingState& state) override {
        return Attached([&] {
            const auto antiTracking = facade_.As<IHuxAntiTracking>();
            if (antiTracking && Succeeded(Traced(antiTracking->GetAntiTrackingState(state))))
                return tuva::sOk;
            return AskOlderAntiTracking(state);
        });
    }

    result_t GetAntiTrackingSubscriptionIface(
        InterfacePtr<IHuxAntiTrackingSubscription>& subscription) override {
        return Attached([&] {
            return Delivered(Forward(&IHuxAntiTrackingSwitch::GetAntiTrackingSubscriptionIface, subscription),
                             subscription);
        });
    }

    result_t GetAntiBannerState(HuxAntiBannerState& state) override {
        return Attached([&] { return Forward(&IHuxAntiBanner::GetAntiBannerState, state); });
    }

    result_t GetAntiBannerSubscriptionIface(InterfacePtr<IHuxAntiBannerSubscription>& subscription) override {
        return Attached([&] {
            return Delivered(Forward(&IHuxAntiBanner::GetAntiBannerSubscriptionIface, subscription),
                             subscription);
        });
    }

    result_t NotifyEvent(HuxEvent event) override {
        return Attached([&] { return Traced(facade_->NotifyEvent(event)); });
    }

    result_t Shutdown() override {
        // Released after unlocking, because the suite may wait for one of its calls that needs the lock.
        InterfacePtr<IHuxPartnerFacade> facade;
        InterfacePtr<tuva::IObject> registration;
        std::scoped_lock lock(lock_);
        if (!IsAttached()) return tuva::eNotReady;
        facade = std::move(facade_);
        registration = std::move(registration_);
        return tuva::sOk;
    }

private:
    bool IsAttached() const { return tuva::Expect(tracer_.get(), facade_ != nullptr, "m_facade"); }

    template <class Call>
    result_t Attached(Call call) {
        return tuva::Guarded(tracer_.get(), [&] {
            std::shared_lock lock(lock_);
            return IsAttached() ? call() : tuva::eNotReady;
        });
    }

    template <class Interface, class... Outputs>
    result_t Forward(result_t (Interface::*operation)(Outputs&...), Outputs&... outputs) {
        InterfacePtr<Interface> partner;
        const result_t rc = facade_->QueryInterface(Interface::kIid, partner.PutVoid());
        if (Failed(Delivered(TUVA_TRY(tracer_.get(), rc), partner))) return tuva::eNotSupported;
        return Traced((*partner.*operation)(outputs...));
    }

    result_t AskOlderAntiTracking(HuxAntiTrackingState& state) {
        using enum HuxAntiTrackingState;
        const result_t supported = Forward(&IHuxAntiTrackingSwitch::IsAntiTrackingSupported);
        if (Failed(supported)) return supported;
        if (supported != tuva::sOk) return state = Unsupported, tuva::sOk;
        const result_t enabled = Forward(&IHuxAntiTrackingSwitch::IsAntiTrackingEnabled);
        if (Failed(enabled)) return enabled;
        state = enabled == tuva::sOk ? Block : Disabled;
        return tuva::sOk;
    }

    // Traces all results of the suite except 0.
    result_t Traced(result_t result) const {
        if (Succeeded(result))
            return tuva::Expect(tracer_.get(), result == tuva::sOk, "__callResult"), result;
        return tuva::TraceFailure(
            tracer_.get(), result,
            result == tuva::eNotReady ? "_callResult" : "_expectRemoteCallSucceededResult");
    }

    // A success without an object counts as a failure.
    template <class Interface>
    result_t Delivered(result_t result, const InterfacePtr<Interface>& object) const {
        return Failed(result) || TUVA_EXPECT(tracer_.get(), object != nullptr) ? result : tuva::eUnexpected;
    }

    const InterfacePtr<tuva::ITracer> tracer_;
    tuva::RWLock lock_;  // held shared during calls to the suite
    InterfacePtr<IHuxPartnerFacade> facade_;
    InterfacePtr<tuva::IObject> registration_;
};

}  // namespace

InterfacePtr<IHuxFacade> MakeHuxFacadeAdapter(tuva::IServiceLocator& locator, IHuxPartnerFacade* facade,
                                              tuva::IObject* registration) {
    return tuva::Make<HuxFacadeAdapter>(locator, facade, registration);
}

}  // namespace vesp
