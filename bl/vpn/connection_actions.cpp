// Adapts restarts and the proxy cache to the VPN connection's state.
#include "bl/vpn/connection_actions.h"

#include "bl/core/logic.h"
#include "bl/core/reboot_manager.h"
#include "bl/network/proxy.h"
#include "bl/vpn/vpn_connection.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IActionDecidersOnVpnConnectionEvents>>;

class ActionDecidersOnVpnConnection final
    : public Logic<ActionDecidersOnVpnConnection, Requires<IRebootManager, IProxySettingsControl>,
                   Publishes<Subscribers>, Follows<IVpnConnectionEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x6A6EA630};
    static constexpr char kName[] = "ActionDecidersOnVpnConnection";

    using Logic::Logic;

    // Does three things in a fixed order: tells the subscribers, sets the restart rule, then drops
    // the proxy cache. The later two are skipped when nothing relevant changed.
    tuva::result_t OnConnectionStateChanged(ConnectionState before, const ConnectionInfo& now) override {
        return Guarded([&] {
            const bool disconnected = IsDisconnected(now.state);
            // Fired ahead of the comparison below, so subscribers also get this call when the
            // state is the same as before. They must accept the same value twice in a row.
            Subscribers::Fire(&IActionDecidersOnVpnConnectionEvents::OnVpnDisconnectedChanged, disconnected);
            if (now.state == before) return;

            // Restarting the service would end the tunnel.
            Get<IRebootManager>().SetRebootServiceActivity(disconnected ? RebootServiceActivity::Allow
                                                                        : RebootServiceActivity::None);
            // States between the two ends leave the cache alone. It is dropped only on arrival at
            // a connected or disconnected state.
            if (!disconnected && !IsConnected(now.state)) return;
            TUVA_TRACE(tracer(), 700) << "VPN connection state changed. Invalidate proxy cache";
            // The result is ignored because the subscribers and the reboot manager have already
            // been told, and a cache failure shouldn't fail the whole event.
            std::ignore = Get<IProxySettingsControl>().InvalidateProxyDetectorCache();
        });
    }
};

}  // namespace

extern const LogicRegistryRecord kActionDecidersOnVpnConnection =
    LogicRegistryRecord::Of<ActionDecidersOnVpnConnection>();

}  // namespace bl::vpn
