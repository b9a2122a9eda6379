// Provides the tunnel's protocol, DNS server, and MTU.
#include "bl/vpn/tunnel_settings.h"

#include <algorithm>
#include <cstdlib>
#include <stdexcept>
#include <utility>

#include "bl/core/logic.h"
#include "bl/core/product_features.h"
#include "bl/features/feature_flags.h"
#include "bl/vpn_features/settings_access.h"
#include "tuva/host/environment.h"
#include "tuva/windows/environment.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

constexpr std::uint32_t kSmallestMtu = 576;
constexpr std::uint32_t kLargestMtu = 1500;

VpnProtocol ProtocolOf(ProtocolChoice choice) {
    switch (choice) {
        case ProtocolChoice::OpenVpn:
            return VpnProtocol::OpenVpn;
        case ProtocolChoice::Hydra:
            return VpnProtocol::Hydra;
        case ProtocolChoice::WireGuard:
            return VpnProtocol::Wireguard;
        case ProtocolChoice::AmneziaWG:
            return VpnProtocol::AmneziaWG;
        default:
            return VpnProtocol::Auto;
    }
}

class VpnProtocolSettingsProvider final
    : public Logic<VpnProtocolSettingsProvider, Requires<IVpnProtocolAvailabilityProvider>,
                   Serves<IVpnProtocolSettingsProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0x2BE2F886};
    static constexpr char kName[] = "VpnProtocolSettingsProvider";
    using Logic::Logic;

    result_t GetProtocol(VpnProtocol& protocol) override {
        return Guarded([&] {
            ProtocolChoice choice = GetSettingsOrThrow(*context().locator).protocol;
            tuva::Check(choice != ProtocolChoice::Hydra);
            ProtocolChoices available;
            tuva::Check(Get<IVpnProtocolAvailabilityProvider>().GetProtocols(available));
            tuva::Check(!available.empty());
            if (std::ranges::count(available, choice) == 0) {
                choice = available.front();
                TUVA_TRACE(tracer(), 700)
                    << "Settings vpn protocol is unavailable, use " << static_cast<std::uint32_t>(choice);
            }
            protocol = ProtocolOf(choice);
        });
    }
};

class VpnDnsServerSettingsProvider final
    : public Logic<VpnDnsServerSettingsProvider, Requires<IProductFeatureProvider>,
                   Serves<IVpnDnsServerSettingsProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0x80BD870B};
    static constexpr char kName[] = "VpnDnsServerSettingsProvider";
    using Logic::Logic;

    result_t GetDnsServer(tuva::string8_t& server) override {
        return Guarded([&] {
            if (!IsProductFeatureEnabled(&Get<IProductFeatureProvider>(), "DNS")) return tuva::sFalse;
            ProductSettings settings;
            if (const result_t result = ReadProductSettings(*this, settings); Failed(result)) return result;
            if (!settings.userDnsServerEnabled) return tuva::sFalse;
            server = settings.userDnsServer;
            return tuva::sOk;
        });
    }
};

class VpnMtuSettingsProvider final : public Logic<VpnMtuSettingsProvider, MayUse<IFeatureFlags>,
                                                  Uses<tuva::IEnvironment>, Serves<IVpnMtuSettingsProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0x83C7E1AD};
    static constexpr char kName[] = "VpnMtuSettingsProvider";
    using Logic::Logic;

    result_t GetSize(std::uint32_t& bytes) override {
        return Guarded([&] {
            std::uint32_t wanted = tuva::GetEnvironmentValue(Find<tuva::IEnvironment>(), "WgMtuSize");
            if (wanted == 0) wanted = SizeByFlag();
            bytes = wanted < kSmallestMtu ? 0 : std::min(wanted, kLargestMtu);
            TUVA_TRACE(tracer(), 800) << "Mtu size is " << (bytes == 0 ? "default" : std::to_string(bytes));
        });
    }

private:
    // Throws if the flag is missing or doesn't begin with a signed 32-bit number. Negative numbers count as
    // very large.
    std::uint32_t SizeByFlag() {
        IFeatureFlags* const flags = Find<IFeatureFlags>();
        if (!flags) return 0;
        tuva::string8_t text;
        std::ignore = flags->GetFeatureValue("vesp.bl.WgMtuSize", text);
        char* end = nullptr;
        const long long size = std::strtoll(text.c_str(), &end, 10);
        if (end == text.c_str() || !std::in_range<std::int32_t>(size))
            throw std::invalid_argument("The flag vesp.bl.WgMtuSize holds no number");
        return static_cast<std::uint32_t>(size);
    }
};

}  // namespace

extern const LogicRegistryRecord kVpnProtocolSettingsProvider =
    LogicRegistryRecord::Of<VpnProtocolSettingsProvider>();
extern const LogicRegistryRecord kVpnDnsServerSettingsProvider =
    LogicRegistryRecord::Of<VpnDnsServerSettingsProvider>();
extern const LogicRegistryRecord kVpnMtuSettingsProvider = LogicRegistryRecord::Of<VpnMtuSettingsProvider>();

}  // namespace bl::vpn
