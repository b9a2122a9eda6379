// Asks the servers about known problems when something fails, and blocks most other requests while the VPN
// provider is disabled.
//
// `generalLock_` is held while changing the block and the timer, so that both follow the last report. The
// hourly check must not take it, because canceling the timer waits for a running check.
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

constexpr std::uint32_t kCheckPeriodMs = 3'600'000;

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
        // The block outlasts a forgotten problem. It's lifted first, because subscribers contact the servers
        // as soon as the problem is revoked.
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
    // Calls another component and continues if that fails.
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

    // --- Called under `generalLock_`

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
        if (IsStopping()) return;  // the timer would never be canceled
        TUVA_TRACE(tracer(), 800) << "Schedule request infra problems";
        Try("Get<tuva::ITimer>()->SetRepeated(m_infraProblemsRequestRunnable, Every1Hour)",
            [&] { return Get<tuva::ITimer>().SetRepeated(hourlyCheck_.get(), kCheckPeriodMs); });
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

    // Guarded by `generalLock_`:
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
