// Combines the states of the Internet, the location lists, known problems, and the connection into one.
//
// `generalLock_` is held while requesting lists, so that an early answer isn't overwritten with Initializing.
// `GetState` doesn't take it, because callers may hold locks of their own.
#include "bl/vpn/readiness.h"

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/logic_callback.h"
#include "bl/network/internet_state.h"
#include "bl/vpn/dashboard_location.h"
#include "bl/vpn/infra_errors.h"
#include "bl/vpn/known_problems.h"
#include "bl/vpn/locations_provider.h"
#include "bl/vpn/readiness_events.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/vpn_statements.h"
#include "tuva/expect.h"
#include "tuva/host/vpn_results.h"
#include "tuva/letter_case.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;
using vpn_client_facade::RequestKind;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IVpnReadinessStateProviderEvents>>;

// Connecting and disconnecting disturb the network for a while.
constexpr std::uint32_t kUpdateStateDelayMs = 10'000;

// The values index the names in `GetName`, so the two lists must keep the same order.
enum class Component { Error, Ready, Initializing };

const char* GetName(Component component) {
    constexpr const char* kNames[] = {"error", "ready", "initializing"};
    return kNames[static_cast<int>(component)];
}

// Anything but `sOk` means that the list is still to come. That includes `sFalse` and failures: a
// component turns to Error only through `OnInfraRequestError`.
Component AfterAsking(result_t answer) {
    return answer == tuva::sOk ? Component::Ready : Component::Initializing;
}

// Events set one component each, then `Compute` reduces them all to one state and `SetState`
// publishes it if it's new. Connection events act on the state directly or hold updates back.
// `generalLock_` must stay recursive, because several handlers take it and then call `Change`,
// which takes it again on the same thread.
class VpnReadinessStateProvider final
    : public Logic<
          VpnReadinessStateProvider, WithPipeline,
          Requires<IDashboardLocationSettingsManager, ILocationsCacheInvalidator>,
          Uses<ILocationsProvider, tuva::ITimer>, Publishes<IVpnReadinessStateProvider, Subscribers>,
          Listens<ILocationsProviderEvents, IVpnConnectionEvents, IKnownInfraProblemsProviderEvents,
                  IVpnStatementProviderEvents, IInternetStateEvents, IInfraRequestErrorPublisherEvents>,
          CreatedBy<IStartupEvent, IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x24667BDE};
    static constexpr char kName[] = "VpnReadinessStateProvider";
    using Logic::Logic;

    result_t GetState(VpnReadinessState& state) override { return state = state_, tuva::sOk; }

    // Asks again even if the lists have been requested before, unlike an Internet event.
    result_t Refresh() override {
        return Change([&] { AskForLists(); });
    }

    // --- Product lifecycle

    // The constructor can't subscribe, because KnownInfraProblemsProvider needs this logic when it's created.
    result_t OnStartup(bool) override {
        return Guarded([&] {
            KeepProfile();  // before any event can request the lists
            tuva::Check(Logic::Subscribe<ILocationsProviderEvents>());
            tuva::Check(Logic::Subscribe<IVpnConnectionEvents>());
            tuva::Check(Logic::Subscribe<IKnownInfraProblemsProviderEvents>());
            tuva::Check(Logic::Subscribe<IVpnStatementProviderEvents>());
            tuva::Check(Logic::Subscribe<IInternetStateEvents>());
            tuva::Check(Logic::Subscribe<IInfraRequestErrorPublisherEvents>());
            std::scoped_lock lock(generalLock_);  // keeps this reading from replacing a later report
            // The reading comes after the subscription, so a change in between isn't missed. It
            // goes through the event handler, so an available Internet also triggers the first
            // request for lists.
            return OnInternetStateChanged(ReadInternetState());
        });
    }

    result_t OnGoingToStop() override {
        TUVA_TRACE(tracer(), 700) << "OnGoingToStop";
        return Guarded([&] {
            // The product may stop before `OnStartup` has subscribed.
            if (IsSubscribed<IKnownInfraProblemsProviderEvents>())
                std::ignore = Logic::Unsubscribe<IKnownInfraProblemsProviderEvents>();
            std::scoped_lock lock(generalLock_);
            CancelTimer();
        });
    }

    // --- Components

    result_t OnInternetStateChanged(InternetState state) override {
        return Change([&] {
            // Any state other than Available counts as an error, including an unreadable one,
            // which `ReadInternetState` reports as NotAvailable.
            internet_ = state == InternetState::Available ? Component::Ready : Component::Error;
            // Only the first time the Internet is available are lists requested here. If it drops
            // and returns, the components keep their values and just the state is computed again.
            if (internet_ == Component::Ready && !isRefreshDone_) AskForLists();
        });
    }

    result_t OnLocationsChanged(const Locations&) override {
        TUVA_TRACE(tracer(), 800) << "Locations info changed";
        // An arriving list also clears an earlier Error.
        return Change([&] { locations_ = Component::Ready; });
    }

    result_t OnProxyLocationsChanged(const Locations&) override {
        TUVA_TRACE(tracer(), 800) << "Proxy locations info changed";
        return Change([&] { proxyLocations_ = Component::Ready; });
    }

    // Profile names may arrive in lowercase.
    result_t OnProfileLocationsChanged(const tuva::string8_t& profile, const Locations&) override {
        // Taken before `profile_` is read and held through `Change`. Lists of other profiles don't
        // affect the state.
        std::scoped_lock lock(generalLock_);
        if (!profile_ || !tuva::text::EqualsIgnoreCase(profile, profile_->name)) return tuva::sOk;
        TUVA_TRACE(tracer(), 800) << "Profile " << profile << " locations info changed";
        return Change([&] { profile_->locations = Component::Ready; });
    }

    // These locations play no part in readiness.
    result_t OnUltraReliableLocationsChanged(const Locations&) override { return tuva::sOk; }

    result_t OnInfraRequestError(const ErrorInfo& error) override {
        const result_t result = tuva::Result(error.error);
        TUVA_TRACE(tracer(), 800) << "Request [" << GetName(error.request)
                                  << "] error occured, rc = " << result;
        // Held over the whole switch, because `NoteError` gets pointers to guarded components.
        std::scoped_lock lock(generalLock_);
        switch (error.request) {
            case RequestKind::Regions:
                return NoteError(&locations_, error.request, result);
            case RequestKind::ProxyRegions:
                return NoteError(&proxyLocations_, error.request, result);
            case RequestKind::ProfileRegions:
                return NoteError(profile_ ? &profile_->locations : nullptr, error.request, result);
            default:
                // Other requests have no component, but computing here lets a recorded
                // `isProviderDisabled_` take effect.
                return Guarded([&] { Compute(); });
        }
    }

    // --- VPN provider

    result_t OnInfraProblem(InfraProblem problem) override {
        TUVA_TRACE(tracer(), 700) << "Infra problem published";
        if (problem != InfraProblem::VpnProviderDisabled) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Vpn provider disabled";
        std::scoped_lock lock(generalLock_);
        isProviderDisabled_ = true;  // takes effect with the next `Compute`
        return tuva::sOk;
    }

    result_t OnInfraProblemRevoked() override {
        TUVA_TRACE(tracer(), 700) << "Infra problem revoked";
        // Asking again replaces any Error left from the time of the problem with Ready or
        // Initializing.
        return Change([&] {
            isProviderDisabled_ = false;
            AskForLists();
        });
    }

    result_t OnStatementChanged(IVpnStatement* statement) override {
        if (!tuva::Expect(tracer(), statement != nullptr, "statement")) return tuva::eInvalidArgument;
        // Only `sOk` means accepted. A revoked statement or a failed check requests nothing.
        if (statement->IsAccepted() != tuva::sOk) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Vpn statement accepted";
        return Refresh();
    }

    // --- Connection

    result_t OnConnectionStateChanged(ConnectionState, const ConnectionInfo& now) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            // Holds back computed updates while the connection is being made. The timer from an
            // earlier disconnection must go too, or it would end the hold too soon. If it was
            // charged at 0 s and Connecting comes at 4 s, it would otherwise fire at 10 s, perhaps
            // in the middle of connecting.
            if (now.state == ConnectionState::Connecting) {
                AllowUpdate(false);
                CancelTimer();
            } else if (IsConnected(now.state)) {
                // Skips `Compute`, so a working connection means Ready whatever the components
                // say, and even while updates are held back.
                SetState(VpnReadinessState::Ready);
            } else if (IsDisconnected(now.state)) {
                // Updates resume when the timer fires, not at once. During a stop no timer is
                // charged, so none is left behind after `OnGoingToStop` has cancelled it.
                if (!IsStopping()) ChargeTimer();
                // The lists may name regions that no longer work, so they are dropped and
                // requested anew. If updates are still held back, the new components show in the
                // state once the timer fires.
                if (now.stateReason == ConnectionStateReason::RegionIsNotSupported) RenewLists();
            }
        });
    }

private:
    struct Profile {
        tuva::string8_t name;
        Component locations = Component::Initializing;
    };

    // The change and the computation happen under one lock, so each published state matches the
    // components at that moment.
    template <class Action>
    result_t Change(Action change) {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            change();
            Compute();
        });
    }

    // Settings are read before the lock is taken. If that fails or the name is empty, `profile_`
    // stays empty and profile lists don't count towards readiness.
    void KeepProfile() {
        LocationSettings location;
        if (Failed(
                TUVA_TRY(tracer(), Get<IDashboardLocationSettingsManager>().GetLocationSettings(location))))
            return;
        std::scoped_lock lock(generalLock_);
        if (location.profile && !location.profile->empty()) profile_ = Profile{*location.profile};
    }

    InternetState ReadInternetState() {
        tuva::InterfacePtr<INetworkStateProvider> networkStateProvider;
        InternetState state{};
        // The second call needs the provider that the first one finds, so the order matters. If
        // either fails, the state becomes NetworkError until an event reports otherwise.
        const bool isKnown =
            Succeeded(TraceFailure(tracer(), GetInterfaceNoThrow(*context().locator, networkStateProvider),
                                   "tuva::GetInterface(sl, networkStateProvider.Ref())")) &&
            Succeeded(TUVA_TRY(tracer(), networkStateProvider->GetInternetState(state)));
        return isKnown ? state : InternetState::NotAvailable;
    }

    // --- Called under `generalLock_`, except `OnTimer`

    void AskForLists() {
        TUVA_TRACE(tracer(), 800) << "Refresh state";
        // Set even if the requests below fail, so the next Internet event won't repeat them.
        isRefreshDone_ = true;
        ILocationsProvider& provider = Get<ILocationsProvider>();
        // Only the result codes matter here. The lists themselves are thrown away.
        Locations unused;
        // Overwrites the old component, so an Error becomes Initializing while a new answer is
        // awaited, and a list that isn't at hand any more stops being Ready.
        locations_ = AfterAsking(provider.GetLocations(unused));
        proxyLocations_ = AfterAsking(provider.GetProxyLocations(unused));
        if (profile_) profile_->locations = AfterAsking(provider.GetProfileLocations(profile_->name, unused));
    }

    void RenewLists() {
        // Asks again only if the old lists were really invalidated, since the provider could
        // otherwise answer with them.
        if (Succeeded(TraceFailure(tracer(), Get<ILocationsCacheInvalidator>().InvalidateLocations(),
                                   "Get<vesp::ILocationsCacheInvalidator>()->InvalidateLocations()")))
            std::ignore = Refresh();
    }

    // `component` is null if the list isn't needed.
    result_t NoteError(Component* component, RequestKind request, result_t error) {
        // Once a list is there, a failed renewal doesn't make it unusable. Ready stays Ready,
        // while Initializing or an earlier Error goes on to the checks below.
        if (!component || *component == Component::Ready) {
            TUVA_TRACE(tracer(), 800) << GetName(request) << " has already been initialized";
            return tuva::sOk;
        }
        // A cancelled request says nothing about the servers, so the component keeps its value.
        if (!Failed(error) || error == tuva::eOperationCancelled) return tuva::sOk;
        // If the provider has no such list, there is nothing to wait for, so it counts as Ready.
        // Counting it as Error would keep the state at InfraError although the other lists are
        // fine.
        const bool hasNoSuchList = error == vpn_client_facade::eNotSupportedByVpnProvider;
        return Change([&] { *component = hasNoSuchList ? Component::Ready : Component::Error; });
    }

    void Compute() {
        // Components still change while updates are held back. Nothing is lost, because `OnTimer`
        // computes from their latest values.
        if (!isUpdateAllowed_) return;
        const char* const ofProfile = !profile_                                 ? "<None>"
                                      : profile_->locations == Component::Ready ? "yes"
                                                                                : "no";
        TUVA_TRACE(tracer(), 700) << "States -> Internet: " << GetName(internet_)
                                  << ", Locations: " << GetName(locations_)
                                  << ", ProxyLocations: " << GetName(proxyLocations_)
                                  << ", ProfileLocations: " << ofProfile;
        SetState(Reduce());
    }

    // The worst problem wins: network, then infrastructure, then waiting. With the Internet ready,
    // locations in Error and proxy locations Initializing, the result is InfraError, not
    // CheckInProgress.
    VpnReadinessState Reduce() const {
        const auto anyListIs = [&](Component state) {
            // A profile counts only if one was kept at startup, so without one the two general
            // lists decide.
            return locations_ == state || proxyLocations_ == state ||
                   (profile_ && profile_->locations == state);
        };
        if (internet_ == Component::Error) return VpnReadinessState::NetworkError;
        if (isProviderDisabled_ || anyListIs(Component::Error)) return VpnReadinessState::InfraError;
        return anyListIs(Component::Initializing) ? VpnReadinessState::CheckInProgress
                                                  : VpnReadinessState::Ready;
    }

    void SetState(VpnReadinessState state) {
        // Repeated states cause no event. As the first value is InfraError, a first computation
        // with that result isn't announced either.
        if (state_.exchange(state) == state) return;
        TUVA_TRACE(tracer(), 700) << "State changed to: " << GetName(state);
        // All callers hold `generalLock_`, so events are queued in the order of the changes.
        std::ignore = PushSequentialTask("OnReadinessStateChanged", [this, state] {
            Subscribers::Fire(&IVpnReadinessStateProviderEvents::OnReadinessStateChanged, state);
        });
    }

    void AllowUpdate(bool allow) {
        if (std::exchange(isUpdateAllowed_, allow) != allow)
            TUVA_TRACE(tracer(), 700) << "Set " << (allow ? "allow" : "disallow") << " update state";
    }

    void ChargeTimer() {
        // Tells `OnTimer` that its call is still wanted. `CancelTimer` clears it.
        isTimerCharged_ = true;
        const result_t result = Get<tuva::ITimer>().Set(updateState_.get(), kUpdateStateDelayMs);
        TUVA_TRACE(tracer(), 700) << "Charge update state timer rc = " << result;
    }

    // Doesn't wait for a running callback, because the callback needs the lock.
    void CancelTimer() {
        // A callback may already be waiting for the lock when the timer is cancelled. It then
        // finds false here and leaves updates held back.
        isTimerCharged_ = false;
        const result_t result = Get<tuva::ITimer>().Cancel(updateState_.get());
        TUVA_TRACE(tracer(), 700) << "Cancel update state timer rc = " << result;
    }

    void OnTimer() {
        TUVA_TRACE(tracer(), 700) << "Update state timer worked";
        std::ignore = Change([&] {
            // Without a valid charge this changes nothing, and the `Compute` that follows in
            // `Change` returns early if updates are still held back.
            if (std::exchange(isTimerCharged_, false)) AllowUpdate(true);
        });
    }

    // Atomic because `GetState` reads it without the lock.
    std::atomic<VpnReadinessState> state_ = VpnReadinessState::InfraError;  // changed under `generalLock_`

    // Guarded by `generalLock_`:
    Component internet_ = Component::Initializing;
    Component locations_ = Component::Initializing;
    Component proxyLocations_ = Component::Initializing;
    // Set once by `KeepProfile`, so a profile chosen later isn't followed until the next start.
    std::optional<Profile> profile_;  // the user's profile at startup
    bool isProviderDisabled_ = false;
    // False from Connecting until the timer fires after a disconnection, and so also during the
    // connection itself.
    bool isUpdateAllowed_ = true;
    bool isRefreshDone_ = false;
    bool isTimerCharged_ = false;

    // `Set` and `Cancel` must get this same object, so it's created once and kept. It's bound to a
    // weak reference because this logic owns the callback, and a strong one would form a cycle.
    const tuva::InterfacePtr<tuva::IRunnable> updateState_ =
        MakeCallback(GetWeakSelf(), [this] { OnTimer(); });
};

}  // namespace

// `extern` gives the const record external linkage, which the package's table needs to take its
// address.
extern const LogicRegistryRecord kVpnReadinessStateProvider =
    LogicRegistryRecord::Of<VpnReadinessStateProvider>();

}  // namespace bl::vpn
