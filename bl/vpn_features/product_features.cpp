// Provides the product's features for this Windows version, and blocks those that the VPN provider lacks.
#include "bl/core/product_features.h"

#include <algorithm>

#include "bl/core/logic.h"
#include "bl/features/feature_availability.h"
#include "bl/vpn/current_provider.h"
#include "tuva/text.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;
using vpn_client_facade::VpnProvider;
namespace platform = feature_availability::platform;

// The initial record and later updates must use the same reason, because it identifies this set of
// blocked features.
constexpr std::string_view BlockedByVpnProvider = "BlockedByVpnProvider";

// Gives each provider its own bit, so that a feature can list several in one number: a provider
// with the value 2 becomes 1 << 2 = 4. Provider values must stay below 32, the width of the mask.
constexpr std::uint32_t BitOf(VpnProvider provider) {
    return 1u << static_cast<std::uint32_t>(provider);
}
constexpr std::uint32_t kPango = BitOf(VpnProvider::Pango);
constexpr std::uint32_t kOthers =
    BitOf(VpnProvider::RuvuVpn) | BitOf(VpnProvider::SdWanRu) | BitOf(VpnProvider::SdWanGlobal);
constexpr std::uint32_t kAll = kPango | kOthers;

// The single table behind both classes below: `platforms` decides what is offered, `providers`
// what is blocked. A row without platforms applies to all of them. A row with kAll is blocked just
// while the provider is unknown.
constexpr struct Feature {
    std::string_view name;
    std::uint32_t providers;
    std::uint32_t platforms = platform::All;
} kFeatures[] = {
    {"DNS", kPango},
    {"AmneziaWG", kOthers, platform::Windows10 | platform::Windows11},
    {"Wireguard", kAll},
    {"AntiBanner", kPango},
    {"AntiTracking", kPango},
    {"PremiumLocations", kAll},
    {"ProxyLocations", kPango},
    {"InfraProfiles", kPango},
    {"SplitTunneling", kAll},
    {"KillSwitch", kAll},
};

// Returns all features if the provider is unknown.
ProductFeatures FeaturesLackedBy(KnownVpnProvider provider) {
    ProductFeatures lacked;
    // The test for an unknown provider comes first, so an empty optional is never dereferenced.
    // Pango lacks just AmneziaWG, while RuvuVpn lacks AntiBanner, AntiTracking, DNS, InfraProfiles
    // and ProxyLocations.
    for (const Feature& feature : kFeatures)
        if (!provider || !(feature.providers & BitOf(*provider))) lacked.emplace_back(feature.name);
    // Makes the result independent of the order of rows in kFeatures.
    std::ranges::sort(lacked);
    return lacked;
}

// Offers features by Windows version alone. It ignores the VPN provider, which can change at run
// time and is handled by the restrictor below.
class VespBasedFeaturesProvider final
    : public Logic<VespBasedFeaturesProvider, CreatedBy<IAskForFeaturesEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xDCF37193};
    static constexpr char kName[] = "VespBasedFeaturesProvider";
    using Logic::Logic;

    result_t OnAskForFeatures(ProductFeatures& available, ProductFeatures&) override {
        return Guarded([&] {
            const std::uint32_t versionBit = feature_availability::GetWindowsVersionBit();
            for (const Feature& feature : kFeatures) {
                // AmneziaWG is the one row this can skip, as the others keep the default
                // platform::All.
                if (!feature_availability::IsForPlatform(feature.platforms, versionBit)) continue;
                TUVA_TRACE(tracer(), 700) << "Enable feature: " << feature.name;
                // Appends without clearing, so entries already in the list stay.
                available.emplace_back(feature.name);
            }
        });
    }
};

// Needs no lock: changes arrive one at a time, so the last one wins.
class ProductFeaturesVpnProviderRestrictor final
    : public Logic<ProductFeaturesVpnProviderRestrictor,
                   Requires<IProductFeatureBlockManager, ICurrentVpnProvider>,
                   Follows<ICurrentVpnProviderEvents>, CreatedBy<IInitializeBlockFeaturesEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x3FA1B2F5};
    static constexpr char kName[] = "ProductFeaturesVpnProviderRestrictor";

    using Logic::Logic;

    // Called with the feature provider's lock held.
    result_t OnInitializeBlockFeatures(tuva::vector_t<BlockFeaturesRecord>& blocks) override {
        return Guarded([&] {
            // Asks for the provider instead of waiting for a change event, so the blocks are right
            // from the start. An unknown provider blocks every feature in the table until a change
            // event names one.
            ProductFeatures blocked = FeaturesLackedBy(Get<ICurrentVpnProvider>().GetProvider());
            TUVA_TRACE(tracer(), 700) << "On initialize block features " << tuva::text::Join(blocked, ", ");
            blocks.push_back({tuva::string8_t(BlockedByVpnProvider), std::move(blocked)});
        });
    }

    // Passes the complete list for the new provider, so the previous one isn't needed. A change
    // from Pango to RuvuVpn takes AmneziaWG off the list and puts five other features on it.
    result_t OnCurrentVpnProviderChanged(KnownVpnProvider, KnownVpnProvider now) override {
        return Guarded([&] {
            const ProductFeatures blocked = FeaturesLackedBy(now);
            TUVA_TRACE(tracer(), 700)
                << "On vpn provider changed block features " << tuva::text::Join(blocked, ", ");
            // A failure is traced and also returned, so the sender of the event learns of it.
            return TraceFailure(
                tracer(),
                Get<IProductFeatureBlockManager>().SetBlockedFeatures(BlockedByVpnProvider, blocked),
                "Get<product_platform::IProductFeatureBlockManager>()->SetBlockedFeatures( "
                "product_features_block_reasons::BlockedByVpnProvider, blockedFeatures)");
        });
    }
};

}  // namespace

extern const LogicRegistryRecord kVespBasedFeaturesProvider =
    LogicRegistryRecord::Of<VespBasedFeaturesProvider>();
extern const LogicRegistryRecord kProductFeaturesVpnProviderRestrictor =
    LogicRegistryRecord::Of<ProductFeaturesVpnProviderRestrictor>();

}  // namespace bl::vpn_features
