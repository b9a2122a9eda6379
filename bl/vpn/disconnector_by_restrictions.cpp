// Stops connecting to a disabled VPN provider, which would refuse every attempt.
#include "bl/core/logic.h"
#include "bl/vpn/known_problems.h"
#include "bl/vpn/vpn_connection.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

// Reacts to the problem event alone and keeps no state of its own: whether there is an attempt to
// stop is asked from the connection each time.
class VpnDisconnectorByRestrictions final
    : public Logic<VpnDisconnectorByRestrictions, Requires<IVpnConnectionController>,
                   Follows<IKnownInfraProblemsProviderEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x0E83D79C};
    static constexpr char kName[] = "VpnDisconnectorByRestrictions";

    using Logic::Logic;

    // Can wait for the disconnection, because the connection processes it on its own pipeline.
    result_t OnInfraProblem(InfraProblem problem) override {
        return Guarded([&] {
            // The problem is compared first, so other problems don't query the connection at all.
            // An established connection is left alone; only attempts are stopped.
            if (problem != InfraProblem::VpnProviderDisabled || !IsTryingToConnect()) return;
            TUVA_TRACE(tracer(), 700) << "Stop reconnecting vpn because the vpn provider disabled";
            // These reasons travel with the request, so the connection can tell this stop from one
            // the user asked for.
            const DisconnectSettings settings{
                .actionReason = ConnectionScenario::InfraKnownProblem,
                .extendedReason = ConnectionStateReason::UnsupportedNetworkError};
            // A failed disconnect is traced but doesn't fail the event.
            std::ignore = TraceFailure(tracer(), Get<IVpnConnectionController>().Disconnect(settings),
                                       "Get<vesp::IVpnConnectionController>()->Disconnect(settings)");
        });
    }

    // Nothing has to be undone, and a stopped attempt isn't started again from here.
    result_t OnInfraProblemRevoked() override { return tuva::sOk; }

private:
    // If the state can't be read, the answer is false and no disconnect is sent. `info` is
    // examined only after a successful call. Reconnecting counts as well as Connecting, since a
    // dropped connection would also keep trying the disabled provider.
    bool IsTryingToConnect() {
        ConnectionInfo info;
        return Succeeded(TraceFailure(
                   tracer(), Get<IVpnConnectionController>().GetConnectionInfo(info),
                   "Get<vesp::IVpnConnectionController>()->GetConnectionInfo(connectionInfo)")) &&
               (info.state == ConnectionState::Connecting || info.state == ConnectionState::Reconnecting);
    }
};

}  // namespace

extern const LogicRegistryRecord kVpnDisconnectorByRestrictions =
    LogicRegistryRecord::Of<VpnDisconnectorByRestrictions>();

}  // namespace bl::vpn
