// Descriptions of balloons about the connection.
#include "host/notifications/balloons.h"

#include "bl/vpn_features/connection_balloons.h"
#include "commands.h"
#include "host/console/console.h"

namespace host::vpn {

using namespace vesp;

// The texts are fragments without a final period. Places go through DescribePlace, so an empty
// location reads "the optimal location".
void DescribeBalloons(Console& console) {
    // Captures nothing, and the lambdas below that use it take a copy through [=]. A reference to
    // this local would dangle if a description is used after this function returns.
    const auto because = [](ConnectionStateReason reason) { return ": " + std::string(GetName(reason)); };
    Balloons& balloons = console.Get<Balloons>();
    balloons.Describe<VpnConnectedParams>(
        [](const auto& vpn) { return "connected to " + DescribePlace(vpn.location); });
    balloons.Describe<VpnDisconnectedManuallyParams>(
        [](const auto& vpn) { return "disconnected from " + DescribePlace(vpn.location); });
    // For an empty location with isReconnecting set, this gives "lost the optimal location,
    // reconnecting: " and then the name of the reason.
    balloons.Describe<VpnDisconnectedParams>([=](const auto& vpn) {
        return "lost " + DescribePlace(vpn.location) + (vpn.isReconnecting ? ", reconnecting" : "") +
               because(vpn.reason);
    });
    balloons.Describe<VpnCannotConnectParams>([=](const auto& vpn) {
        return "can't connect to " + DescribePlace(vpn.location) + because(vpn.reason);
    });
    balloons.Describe<VpnReconnectingParams>(
        [=](const auto& vpn) { return "still reconnecting" + because(vpn.reason); });
    balloons.Describe<InternetTrafficSuspendedParams>(
        [](const auto&) { return "Internet traffic is suspended"; });
    balloons.Describe<VpnUserDnsErrorParams>([](const auto&) { return "your DNS server fails"; });
}

}  // namespace host::vpn
