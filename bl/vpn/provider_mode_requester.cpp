// Chooses the VPN provider: the one whose statement the user has accepted, if it's for sale, or else the
// promoted one.
#include <algorithm>

#include "accepted_provider.h"
#include "async_controller.h"
#include "bl/core/logic.h"
#include "bl/vpn/provider_mode.h"
#include "bl/vpn/regional_settings.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;
using vpn_client_facade::VpnProvider;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IVpnProviderModeRequesterEvents>>;
using Callers = std::vector<Caller<IVpnProviderModeCallback>>;

// A provider that the settings don't mention counts as not for sale. The end check must come
// before `entry` is read.
bool IsOnOffer(const RegionalSettings& settings, VpnProvider provider) {
    const auto entry =
        std::ranges::find(settings.vpnProviderSettings, provider, &ProviderRegionalSettings::provider);
    return entry != settings.vpnProviderSettings.end() && entry->isSalesEnabled;
}

// A request queues its caller and asks for regional settings. Their arrival triggers a decision,
// which `Complete` sends to the waiting callers and, if it's new, to subscribers. A statement
// change takes the same path without a caller.
class VpnProviderModeRequester final
    : public Logic<VpnProviderModeRequester, WithPipeline,
                   Requires<IVpnStatementProvider, IVpnProviderRegionalSettingsRequester>,
                   Publishes<IVpnProviderModeRequester, Subscribers>,
                   Answers<IVpnProviderRegionalSettingsCallback>, Follows<IVpnStatementProviderEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0xD39F151F};
    static constexpr char kName[] = "VpnProviderModeRequester";

    using Logic::Logic;

    result_t PerformRequest(IVpnProviderModeCallback* callback,
                            tuva::InterfacePtr<tuva::IAsyncController>& controller) override {
        TUVA_TRACE(tracer(), 700) << "Perform request";
        return Guarded([&] {
            // A caller that isn't admitted gets an error, and no settings are requested for it.
            const auto caller = AdmitCaller(tracer(), callback, controller);
            if (!caller) return tuva::eInvalidArgument;
            {
                // The caller is queued before the settings are requested, so even an immediate
                // answer finds it. The block ends before the request because an answer takes
                // `decisionLock_`, which must not be taken while this lock is held.
                std::scoped_lock lock(generalLock_);
                // `Shutdown` empties the queue once, and a caller added afterwards would miss that
                // cancellation.
                if (!isShutDown_) pending_.push_back(caller);
            }
            AskForSettings();
            return tuva::sOk;
        });
    }

    // Acceptance and revocation are treated alike: either may change the decision, and `Decide`
    // reads the statements afresh.
    result_t OnStatementChanged(IVpnStatement* statement) override {
        if (!tuva::Expect(tracer(), statement != nullptr, "statement")) return tuva::eInvalidArgument;
        TUVA_TRACE(tracer(), 800) << "Vpn statement changed";
        return Guarded([&] { AskForSettings(); });
    }

    // Accepting one statement revokes another, so two of these calls can overlap. `decisionLock_` is held
    // while reading the statements, so that an older reading isn't published last. For the same reason,
    // callers who arrive meanwhile wait for the next decision.
    result_t OnRegionalSettingsReceived(const RegionalSettings& settings) override {
        TUVA_TRACE(tracer(), 700) << "Regional settings request is completed";
        return Guarded([&] {
            std::scoped_lock decision(decisionLock_);
            // One answer serves all waiting callers. If two requests are pending, the first answer
            // completes both, and the second finds no callers and can only publish a change.
            Callers callers = TakePending();
            Complete(std::move(callers), Decide(settings));
        });
    }

    // Cancels waiting callers, because no decision will follow. Their callbacks may hold this logic.
    void Shutdown() override {
        Logic::Shutdown();
        // Declared before the lock, so it's destroyed after the lock is released. Letting go of
        // the callbacks can then run other code without holding `generalLock_`.
        Callers cancelled;
        std::scoped_lock lock(generalLock_);
        isShutDown_ = true;
        cancelled.swap(pending_);
    }

private:
    // The answer comes in `OnRegionalSettingsReceived`. If the request can't even start, no answer
    // will come, so the waiting callers are completed here.
    void AskForSettings() {
        const result_t result = Guarded([&] {
            tuva::InterfacePtr<tuva::IAsyncController> controller;
            return Get<IVpnProviderRegionalSettingsRequester>().PerformRequest(this, controller);
        });
        if (Succeeded(result)) return;
        TUVA_TRACE(tracer(), 300) << "Regional settings request cannot perform rc="
                                  << tuva::trace::WriteHex32{tuva::Code(result)};
        // Callers get a mode without a provider instead of waiting on. It's also published if it
        // differs from the last one.
        Complete(TakePending(), {std::nullopt, VpnProviderModeSource::RegionalSettings});
    }

    // If the user accepted A but A isn't for sale and the settings promote B, the result is B with
    // `RegionalSettings` as its source. The promoted provider is passed on without a sales check.
    VpnProviderMode Decide(const RegionalSettings& settings) {
        const auto accepted = GetAcceptedVpnProvider(Get<IVpnStatementProvider>(), tracer());
        if (accepted && IsOnOffer(settings, *accepted)) {
            TUVA_TRACE(tracer(), 700) << "Vpn statement accepted and sales enabled";
            return {accepted, VpnProviderModeSource::VpnStatement};
        }
        TUVA_TRACE(tracer(), 700) << "Use result from regional settings";
        return {settings.promoteVpnProvider, VpnProviderModeSource::RegionalSettings};
    }

    // Leaves an empty queue behind, so no caller is answered twice.
    Callers TakePending() {
        std::scoped_lock lock(generalLock_);
        return std::exchange(pending_, {});
    }

    // Callers are answered whether or not the mode is new, but subscribers hear only of changes.
    // If A is already published and a request ends with the same mode, the caller gets A and no
    // event is fired.
    void Complete(Callers callers, const VpnProviderMode& mode) {
        if (!callers.empty()) {
            TUVA_TRACE(tracer(), 700) << "Complete request(s). Vpn provider is " << ToString(mode);
            PushTask(
                Answering(std::move(callers), &IVpnProviderModeCallback::OnVpnProviderModeReceived, mode));
        }
        std::scoped_lock lock(generalLock_);
        if (std::exchange(published_, mode) == mode) return;
        TUVA_TRACE(tracer(), 700) << "Vpn provider mode has changed. Vpn provider is " << ToString(mode);
        // Queued under `generalLock_`, so that events keep the order in which the modes were
        // stored.
        std::ignore = PushSequentialTask([this, mode] {
            Subscribers::Fire(&IVpnProviderModeRequesterEvents::OnVpnProviderModeChanged, mode);
        });
    }

    std::mutex decisionLock_;  // taken before `generalLock_`

    // Guarded by `generalLock_`:
    Callers pending_;
    // Empty until the first completion, so the first mode always counts as a change, even one
    // without a provider.
    std::optional<VpnProviderMode> published_;
    bool isShutDown_ = false;
};

}  // namespace

extern const LogicRegistryRecord kVpnProviderModeRequester =
    LogicRegistryRecord::Of<VpnProviderModeRequester>();

}  // namespace bl::vpn
