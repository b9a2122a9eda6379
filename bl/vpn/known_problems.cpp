// Asks the servers for known problems when something fails, and keeps other requests from a provider that is
// disabled.
//
// The general lock is held while the facade and the timer are told, so that they end up as the last report
// wants. The timer's call is waited for under it, and so never takes it.
#include "bl/vpn/known_problems.h"

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/logic_callback.h"
#include "bl/vpn/facade.h"
#include "bl/vpn/readiness_events.h"
#include "bl/vpn/regional_settings.h"
#include "bl/vpn/tunnel_settings.h"
#include "bl/vpn/vpn_connection.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

namespace facade = vpn_client_facade;
using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IKnownInfraProblemsProviderEvents>>;

constexpr std::uint32_t Every1Hour = 3'600'000;

bool IsInLocation(std::optional<InfraProblem> problem) {
    return problem == InfraProblem::VpnNodeLocationUnavailableFromUserRegion ||
           problem == InfraProblem::VpnNodeLocationUnavailableForAllUsers;
}

class KnownInfraProblemsProvider final
    : public Logic<KnownInfraProblemsProvider, WithPipeline,
                   Requires<IVpnProtocolSettingsProvider, IVpnProviderRegionalSettingsCacheInvalidator>,
                   Uses<facade::IKnownProblemsRequester, facade::IFacadeConfigurator, tuva::ITimer>,
                   Publishes<IKnownInfraProblemsProvider, Subscribers>,
                   Follows<facade::IKnownProblemsRequesterEvents, IVpnReadinessStateProviderEvents,
                           IVpnConnectionEvents>,
                   CreatedBy<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x99ECE82B};
    static constexpr char kName[] = "KnownInfraProblemsProvider";

    using Logic::Logic;

    result_t GetProblem(InfraProblem& problem) override {
        std::scoped_lock lock(generalLock_);
        if (!currentProblem_) return tuva::sFalse;
        problem = *currentProblem_;
        return tuva::sOk;
    }

    result_t OnKnownProblemsReceived(const std::optional<InfraProblem>& problem) override {
        TUVA_TRACE(tracer(), 800) << (problem ? "Are" : "No") << " known infrastructure problems";
        std::scoped_lock lock(generalLock_);
        if (reconnectionCause_ == facade::ReconnectionCause::InfraRequestError && IsInLocation(problem)) {
            TUVA_TRACE(tracer(), 700) << "Vpn reconnecting by infra request error but zeph returns problem "
                                         "is in location. Ignore problem";
            return tuva::sOk;
        }
        const bool isNews = problem != currentProblem_;
        // The block outlasts a problem that was forgotten. It goes first: who hears that the problem is
        // revoked asks the servers at once.
        if (!problem && (isNews || areRequestsBlocked_)) LiftBlock();
        if (!isNews) return tuva::sOk;
        SetProblem(problem);
        if (problem == InfraProblem::VpnProviderDisabled) Block();
        return tuva::sOk;
    }

    result_t OnReadinessStateChanged(VpnReadinessState state) override {
        if (state == VpnReadinessState::InfraError) CheckProblems();
        if (state == VpnReadinessState::Ready) ForgetProblem();
        return tuva::sOk;
    }

    result_t OnConnectionStateChanged(ConnectionState, const ConnectionInfo& now) override {
        if (!IsConnected(now.state)) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "OnConnectionStateChanged: connected";
        std::scoped_lock lock(generalLock_);
        reconnectionCause_.reset();
        ForgetProblem();
        return tuva::sOk;
    }

    result_t OnReconnectionAttempt(const ConnectionInfo&,
                                   const facade::ReconnectionAttempt& attempt) override {
        if (attempt.number != 1) return tuva::sOk;
        TUVA_TRACE(tracer(), 800) << "Vpn is reconnecting";
        {
            std::scoped_lock lock(generalLock_);
            reconnectionCause_ = attempt.cause;
        }
        AskForProblems(attempt.problems);
        return tuva::sOk;
    }

    result_t OnGoingToStop() override {
        TUVA_TRACE(tracer(), 700) << "Going to stop";
        std::scoped_lock lock(generalLock_);
        CancelSchedule();
        return tuva::sOk;
    }

private:
    // No failure of another component keeps this one from going on.
    template <class Call>
    void Try(const char* text, Call call, std::source_location where = std::source_location::current()) {
        std::ignore = TraceFailure(tracer(), Guarded(call), text, where);
    }

    void CheckProblems() {
        TUVA_TRACE(tracer(), 800) << "Checking known infrastructure problems";
        VpnProtocol protocol = VpnProtocol::Auto;
        Try("Get<vesp::IVpnProtocolSettingsProvider>()->GetProtocol(protocol)",
            [&] { return Get<IVpnProtocolSettingsProvider>().GetProtocol(protocol); });
        AskForProblems({.protocol = protocol});
    }

    void AskForProblems(const facade::KnownProblemsParams& params) {
        Try("Get<vpn_client_facade::IKnownProblemsRequester>()->GetProblems(params)",
            [&] { return Get<facade::IKnownProblemsRequester>().GetProblems(params); });
    }

    void ForgetProblem() {
        std::scoped_lock lock(generalLock_);
        if (!currentProblem_) return;
        TUVA_TRACE(tracer(), 700) << "Forget infrastructure problem";
        SetProblem(std::nullopt);
    }

    // --- Under the general lock

    void SetProblem(std::optional<InfraProblem> problem) {
        currentProblem_ = problem;
        std::ignore = PushSequentialTask([this, problem] {
            if (problem) {
                TUVA_TRACE(tracer(), 700) << "Infrastructure problem is " << GetName(*problem);
                Subscribers::Fire(&IKnownInfraProblemsProviderEvents::OnInfraProblem, *problem);
            } else {
                TUVA_TRACE(tracer(), 700) << "Infrastructure problem revoked";
                Subscribers::Fire(&IKnownInfraProblemsProviderEvents::OnInfraProblemRevoked);
            }
        });
    }

    void Block() {
        areRequestsBlocked_ = true;
        Try("Get<vesp::IVpnProviderRegionalSettingsCacheInvalidator>()->InvalidateCache()",
            [&] { return Get<IVpnProviderRegionalSettingsCacheInvalidator>().InvalidateCache(); });
        TUVA_TRACE(tracer(), 800) << "Block infra requests";
        Try("Get<vpn_client_facade::IFacadeConfigurator>()->BlockRequests( "
            "vpn_client_facade::requests_block_reason::VpnProviderIsDisabled)",
            [&] { return Get<facade::IFacadeConfigurator>().BlockRequests(facade::VpnProviderIsDisabled); });
        if (IsStopping()) return;  // nobody would cancel the timer
        TUVA_TRACE(tracer(), 800) << "Schedule request infra problems";
        Try("Get<tuva::ITimer>()->SetRepeated(m_infraProblemsRequestRunnable, Every1Hour)",
            [&] { return Get<tuva::ITimer>().SetRepeated(hourlyCheck_.get(), Every1Hour); });
    }

    void LiftBlock() {
        areRequestsBlocked_ = false;
        TUVA_TRACE(tracer(), 800) << "Remove block infra requests";
        Try("Get<vpn_client_facade::IFacadeConfigurator>()->RemoveBlockRequests( "
            "vpn_client_facade::requests_block_reason::VpnProviderIsDisabled)",
            [&] {
                return Get<facade::IFacadeConfigurator>().RemoveBlockRequests(facade::VpnProviderIsDisabled);
            });
        CancelSchedule();
    }

    void CancelSchedule() {
        TUVA_TRACE(tracer(), 800) << "Cancel request infra problems schedule";
        std::ignore = Guarded([&] { return Get<tuva::ITimer>().CancelAndWait(hourlyCheck_.get()); });
    }

    // Under the general lock:
    std::optional<InfraProblem> currentProblem_;
    std::optional<facade::ReconnectionCause> reconnectionCause_;  // from the first attempt until Connected
    bool areRequestsBlocked_ = false;

    const tuva::InterfacePtr<tuva::IRunnable> hourlyCheck_ =
        MakeCallback(GetWeakSelf(), [this] { CheckProblems(); });
};

}  // namespace

extern const LogicRegistryRecord kKnownInfraProblemsProvider =
    LogicRegistryRecord::Of<KnownInfraProblemsProvider>();

}  // namespace bl::vpn
