// Tells the VPN client which provider to prefer, at startup and after each change.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/vpn/facade.h"
#include "bl/vpn/provider_mode.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;
using vpn_client_facade::IFacadeConfigurator;

// Two routes lead to `Apply`: the answer to the one request made at startup, and the change
// events. Both hold `generalLock_` through the client call, so the routes can't overtake each
// other.
class PreferredVpnProviderConfigurator final
    : public Logic<PreferredVpnProviderConfigurator, Requires<IVpnProviderModeRequester>,
                   Uses<IFacadeConfigurator>, Answers<IVpnProviderModeCallback>,
                   Follows<IVpnProviderModeRequesterEvents>, CreatedBy<IStartupDelayedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x85FDA6A8};
    static constexpr char kName[] = "PreferredVpnProviderConfigurator";

    using Logic::Logic;

    // Passes itself as the callback, so the answer comes in `OnVpnProviderModeReceived`. The
    // controller is dropped on return, because this logic never cancels the request.
    result_t OnStartupDelayed() override {
        TUVA_TRACE(tracer(), 700) << "Startup - request vpn provider mode";
        return Guarded([&] {
            tuva::InterfacePtr<tuva::IAsyncController> controller;
            return TraceFailure(
                tracer(), Get<IVpnProviderModeRequester>().PerformRequest(this, controller),
                "Get<vesp::IVpnProviderModeRequester>()-> PerformRequest(this, asyncController.Ref())");
        });
    }

    // A change may arrive before this answer. Changes arrive in order, so the last one takes precedence.
    result_t OnVpnProviderModeReceived(const VpnProviderMode& mode) override {
        TUVA_TRACE(tracer(), 700) << "Vpn provider mode request is completed";
        std::scoped_lock lock(generalLock_);
        // If a change to B arrived first and this answer still carries A, B is applied again.
        // Without an earlier change, A is applied.
        return Apply(lastChange_.value_or(mode));
    }

    result_t OnVpnProviderModeChanged(const VpnProviderMode& mode) override {
        TUVA_TRACE(tracer(), 700) << "Vpn provider mode changed";
        std::scoped_lock lock(generalLock_);
        // Stored before the client is called, so a late answer can't bring back an older mode even
        // if that call fails.
        lastChange_ = mode;
        return Apply(mode);
    }

private:
    // Requires `generalLock_`, so that the client gets the latest mode last.
    result_t Apply(const VpnProviderMode& mode) {
        // A mode without a provider counts as success and leaves the client's preference as it
        // was.
        if (!mode.vpnProvider) return tuva::sOk;
        return TraceFailure(tracer(), Guarded([&] {
                                return Get<IFacadeConfigurator>().SetPreferredVpnProvider(*mode.vpnProvider);
                            }),
                            "Get<vpn_client_facade::IFacadeConfigurator>()-> "
                            "SetPreferredVpnProvider(mode.vpnProvider.get())");
    }

    // Empty until the first change event. A stored change without a provider also takes precedence
    // over a late answer, which then does nothing.
    std::optional<VpnProviderMode> lastChange_;
};

}  // namespace

extern const LogicRegistryRecord kPreferredVpnProviderConfigurator =
    LogicRegistryRecord::Of<PreferredVpnProviderConfigurator>();

}  // namespace bl::vpn
