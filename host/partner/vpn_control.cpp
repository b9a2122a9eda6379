/*
 * Switches the product's VPN on or off the way the suite would, through the registered product's
 * facade. Both commands hand their order to `Control`, which subscribes to the VPN's state, gives
 * the order on another thread, and lets time pass until the answer arrives. State events are
 * printed as they come, and the commands turn the final result into a message or an exception.
 */
#include "vpn_control.h"

#include <future>

#include "bl/partner/vesp_facade.h"
#include "bl/vpn/connection_types.h"
#include "host/process/require.h"
#include "winapi/time.h"

namespace host::partner {
namespace {

using namespace std::chrono_literals;
using namespace vesp;
using tuva::InterfacePtr;
using tuva::result_t;

constexpr std::chrono::seconds kTimeToHear{10};

class Listener final : public tuva::Implements<IVpnStateEvents> {
public:
    explicit Listener(std::shared_ptr<Voice> voice) : voice_(std::move(voice)) {}

    result_t OnVpnConnected(const VpnState& state) override {
        return Hear("connected, " + std::string(state.region));
    }
    result_t OnVpnDisconnected() override { return Hear("disconnected"); }

private:
    // Speaks through the shared voice, so a late event doesn't need the console.
    result_t Hear(const std::string& news) {
        voice_->Say("The partner suite is notified: \"" + news + "\".");
        return tuva::sOk;
    }

    const std::shared_ptr<Voice> voice_;
};

result_t Control(Console& console, Suite& suite,
                 const std::function<result_t(InterfacePtr<IVpnControl>)>& order) {
    Require(suite.IsProductRegistered(), "the suite isn't connected");
    const auto call = [&](IVespFacade& product) {
        InterfacePtr<IVpnControl> vpn;
        InterfacePtr<IVpnStateSubscription> states;  // subscribed until the controller is released
        Require(product.GetController(vpn.Put()));
        Require(vpn->GetVpnChangeStateSubscriptionInterface(states.Put()));
        // Subscribes before giving the order, so that an event raised during the order isn't
        // missed.
        Require(states->Subscribe(tuva::Make<Listener>(console.voice).get()));
        const result_t answer = order(vpn);
        console.host.Settle(kTimeToHear);  // the event may follow the result
        return answer;
    };
    // Let time pass until the product has answered.
    auto answer = std::async(std::launch::async, [&] { return suite.CallProduct(call); });
    // `CallProduct` blocks its thread, while the product may be waiting for time that passes only
    // if this thread settles the host. An exception thrown inside the call comes out of `get`
    // below.
    while (answer.wait_for(10ms) != std::future_status::ready) {
        console.host.Settle(kTimeToHear);
        winapi::Sleep(100);
    }
    return answer.get();
}

}  // namespace

void ConnectVpn(Console& console, Suite& suite, const std::string& region) {
    const result_t result = Control(console, suite, [&](auto vpn) {
        // Without a region, any existing tunnel will do.
        return vpn->ConnectVpn(region, /*force=*/!region.empty(), /*syncConnect=*/true,
                               static_cast<std::uint32_t>(ConnectionScenario::StartFromOtherProduct));
    });
    // The specific messages must come first, because the general `Require` throws for these
    // results too.
    Require(result != eRegionIsNotAvailable, "the region isn't available");
    Require(result != tuva::eUnspecifiedError, "the VPN can't connect");
    Require(result);
    // A success other than `sOk` means that no new connection was started.
    console.Say(result == tuva::sOk ? "The VPN is on." : "The product doesn't start a new connection.");
}

void DisconnectVpn(Console& console, Suite& suite) {
    Require(Control(console, suite, [](InterfacePtr<IVpnControl> vpn) {
        return vpn.As<IVpnDisconnect>()->Disconnect(/*syncConnect=*/true);
    }));
    console.Say("The VPN is off.");
}

}  // namespace host::partner
