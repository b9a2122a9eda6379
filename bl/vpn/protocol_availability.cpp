// Determines the available protocols from the product's features, the VPN provider, and feature flags.
#include "bl/core/logic.h"
#include "bl/core/product_features.h"
#include "bl/features/feature_flags.h"
#include "bl/vpn/current_provider.h"
#include "bl/vpn/tunnel_settings.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;
using vpn_client_facade::VpnProvider;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IVpnProtocolAvailabilityProviderEvents>>;

// Returns an empty name if the provider never offers AmneziaWG.
std::string_view AmneziaFlagOf(KnownVpnProvider provider) {
    // Each provider group has a flag of its own, so AmneziaWG can be switched on for one group and
    // stay off for the other.
    if (provider == VpnProvider::RuvuVpn) return "tolk.vpn.SupportAmneziaWgOnRuvuVpn";
    if (provider == VpnProvider::SdWanRu || provider == VpnProvider::SdWanGlobal)
        return "tolk.vpn.SupportAmneziaWgOnSdWan";
    return {};
}

// Writes each protocol as its number on a line of its own.
std::string Listed(const ProtocolChoices& protocols) {
    std::string text;
    for (const ProtocolChoice protocol : protocols)
        text += "\n<" + std::to_string(static_cast<std::uint32_t>(protocol)) + ">";
    return text.empty() ? " None" : text;
}

// The first `GetProtocols` call fills the stored list. After that the three events keep it current
// through `Recompute`, which publishes differences.
class VpnProtocolAvailabilityProvider final
    : public Logic<VpnProtocolAvailabilityProvider, WithPipeline,
                   Requires<IProductFeatureProvider, ICurrentVpnProvider>, MayUse<IFeatureFlags>,
                   Publishes<IVpnProtocolAvailabilityProvider, Subscribers>,
                   Follows<IProductFeatureProviderEvents, ICurrentVpnProviderEvents>,
                   Listens<IFeatureFlagsEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x1A30167A};
    static constexpr char kName[] = "VpnProtocolAvailabilityProvider";

    explicit VpnProtocolAvailabilityProvider(Context context) : Logic(std::move(context)) {
        // The flag service is optional, so its events are subscribed by hand, and only if the
        // service exists.
        if (Find<IFeatureFlags>()) tuva::Check(Logic::Subscribe<IFeatureFlagsEvents>());
    }

    // Computes the first list under the lock, so that it can't replace a newer one.
    result_t GetProtocols(ProtocolChoices& protocols) override {
        const auto get = [&] {
            std::scoped_lock lock(generalLock_);
            // An empty list means either not computed yet or no protocol available. In the second
            // case, each call computes it again.
            if (protocols_.empty()) {
                protocols_ = Compute();
                TUVA_TRACE(tracer(), 800) << "Available protocols is " << Listed(protocols_);
            }
            protocols = protocols_;
        };
        return tuva::Guarded(tracer(), get, "GetProtocols failed");
    }

    result_t OnFeaturesStatusChanged(const tuva::vector_t<FeatureStatusChange>&) override {
        return Recompute();
    }
    result_t OnFeatureFlagsChanged() override { return Recompute(); }
    result_t OnCurrentVpnProviderChanged(KnownVpnProvider, KnownVpnProvider) override { return Recompute(); }

private:
    result_t Recompute() {
        return Guarded([&] {
            // Held from reading the inputs until the list is stored. If two events overlap, the
            // second reads its inputs only after the first has stored its list, so the later
            // reading wins.
            std::scoped_lock recomputing(recomputeLock_);
            const ProtocolChoices protocols = Compute();
            // Taken only after `Compute`, so `GetProtocols` can return the old list in the
            // meantime.
            std::scoped_lock lock(generalLock_);
            // The stored list starts empty. An event before the first `GetProtocols` call is
            // therefore published if any protocol is available, and ignored if none is.
            if (std::exchange(protocols_, protocols) == protocols) return tuva::sOk;
            TUVA_TRACE(tracer(), 800) << "Available protocols changed to " << Listed(protocols);
            // Queued under `generalLock_`, so subscribers see lists in the order in which they
            // were stored.
            return PushSequentialTask([this, protocols] {
                Subscribers::Fire(&IVpnProtocolAvailabilityProviderEvents::OnAvailableProtocolsChanged,
                                  protocols);
            });
        });
    }

    // With both protocols available, the result is Auto, WireGuard, AmneziaWG. With one, it's just
    // that one, and with none it's empty.
    ProtocolChoices Compute() {
        IProductFeatureProvider* const features = &Get<IProductFeatureProvider>();
        ProtocolChoices protocols;
        if (IsProductFeatureEnabled(features, "Wireguard")) protocols.push_back(ProtocolChoice::WireGuard);
        // The provider and its flag are queried only if the product has the feature.
        if (IsProductFeatureEnabled(features, "AmneziaWG") && ProviderHasAmnezia())
            protocols.push_back(ProtocolChoice::AmneziaWG);
        // Auto needs at least two protocols to choose from. It's inserted last because the size
        // tells how many were found, but it goes to the front of the list.
        if (protocols.size() > 1) protocols.insert(protocols.begin(), ProtocolChoice::Auto);
        return protocols;
    }

    bool ProviderHasAmnezia() {
        const std::string_view flag = AmneziaFlagOf(Get<ICurrentVpnProvider>().GetProvider());
        // The name is tested first, so no flag is looked up for a provider that has none.
        return !flag.empty() && IsFeatureFlagEnabled(Find<IFeatureFlags>(), flag, tracer());
    }

    // Keeps an older list from being stored last, because the three events come on three threads. Taken
    // before `generalLock_`.
    std::mutex recomputeLock_;
    ProtocolChoices protocols_;  // guarded by `generalLock_`
};

}  // namespace

extern const LogicRegistryRecord kVpnProtocolAvailabilityProvider =
    LogicRegistryRecord::Of<VpnProtocolAvailabilityProvider>();

}  // namespace bl::vpn
