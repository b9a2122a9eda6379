// Remembers the VPN provider, because the servers decide on it some time after startup. Without a provider,
// all features are blocked, and connections have no kill switch.
#include "bl/vpn/current_provider.h"

#include "accepted_provider.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/vpn/provider_mode.h"
#include "bl/vpn/providers.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;
using vpn_client_facade::VpnProvider;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<ICurrentVpnProviderEvents>>;

// Default of the stored parameter until a mode names a provider. FindOut depends on IsSupported
// rejecting this value, as it then turns to the accepted statement.
constexpr VpnProvider kNoProvider{0xFFFFFFFF};

class CurrentVpnProvider final
    : public Logic<CurrentVpnProvider, WithPipeline, Requires<IVpnStatementProvider>,
                   Publishes<ICurrentVpnProvider, Subscribers>,
                   Listens<IVpnProviderModeRequesterEvents, IVpnStatementProviderEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x3D7B94E2};
    static constexpr char kName[] = "CurrentVpnProvider";

    explicit CurrentVpnProvider(Context context) : Logic(std::move(context)) {
        // Subscribing comes before the first reading, so a change in between isn't missed. That
        // reading is stored without an event; subscribers hear only of later changes.
        tuva::Check(Logic::Subscribe<IVpnProviderModeRequesterEvents>());
        tuva::Check(Logic::Subscribe<IVpnStatementProviderEvents>());
        std::scoped_lock lock(generalLock_);
        current_ = FindOut();
    }

    // Reads the atomic without `generalLock_`, so callers don't wait while an update reads the
    // statements.
    KnownVpnProvider GetProvider() override { return current_; }

    result_t OnVpnProviderModeChanged(const VpnProviderMode& mode) override {
        // A mode without a supported provider is ignored and doesn't erase the one remembered
        // earlier.
        if (!mode.vpnProvider || !IsSupported(*mode.vpnProvider)) return tuva::sOk;
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            // Has to be stored before Update, which reads it back through FindOut.
            ofLastMode_ = *mode.vpnProvider;
            Update();
        });
    }

    // The argument isn't used, because FindOut asks for the accepted statement again under the
    // lock.
    result_t OnStatementChanged(IVpnStatement*) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            Update();
        });
    }

private:
    // --- Called under `generalLock_`, so that an older reading of the statements can't replace a newer one

    KnownVpnProvider FindOut() {
        // The provider from the last mode takes precedence, so a changed statement has an effect
        // only while no supported one is stored.
        if (const VpnProvider provider = ofLastMode_; IsSupported(provider)) return provider;
        return GetAcceptedVpnProvider(Get<IVpnStatementProvider>(), tracer());
    }

    void Update() {
        // `now` is initialized first, then swapped in, which yields the old value in the same
        // step.
        const KnownVpnProvider now = FindOut(), before = current_.exchange(now);
        if (now == before) return;
        TUVA_TRACE(tracer(), 700) << "Current vpn provider is " << (now ? GetName(*now) : "<None>");
        // Both values are captured by copy because `current_` may have changed again when the task
        // runs. A switch from A to none to B is thus reported as two events, (A, none) and (none,
        // B).
        std::ignore = PushSequentialTask([this, before, now] {
            Subscribers::Fire(&ICurrentVpnProviderEvents::OnCurrentVpnProviderChanged, before, now);
        });
    }

    PersistentParam<VpnProvider> ofLastMode_{*this, "VpnProvider", kNoProvider};
    std::atomic<KnownVpnProvider> current_;
};

}  // namespace

extern const LogicRegistryRecord kCurrentVpnProvider = LogicRegistryRecord::Of<CurrentVpnProvider>();

}  // namespace bl::vpn
