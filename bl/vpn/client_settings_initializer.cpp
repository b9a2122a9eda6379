// Sets the VPN client's installation ID and server addresses before it starts.
#include "bl/core/logic.h"
#include "bl/core/tm_events.h"
#include "bl/vpn/updatable_base.h"
#include "bl/vpn_features/product_info_provider.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::Check;
using tuva::VpnClientSettings;

using Hosts = tuva::vector_t<tuva::VpnServiceHost>;

// The first two names share one address and the third has three. SetHosts copies this list only
// into an empty one, so it never mixes with entries from another source.
Hosts BuiltInHosts() {
    return {{"discovery.norvane.example", {"192.0.2.10"}},
            {"vpn.norvane.example", {"192.0.2.10"}},
            {"status.zeph.norvane.example", {"192.0.2.31", "192.0.2.32", "192.0.2.33"}}};
}

class VpnClientSettingsInitializer final
    : public Logic<VpnClientSettingsInitializer, Requires<IVespProductInfoProvider>, MayUse<IUpdatableBase>,
                   CreatedBy<ICustomizeServiceSettingsEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xCDE8C799};
    static constexpr char kName[] = "VpnClientSettingsInitializer";
    using Logic::Logic;

    // Another service's event ends with sOk and its settings untouched. For the two accepted
    // names, a failed Check inside the lambda stops the work at that point, and the fields after
    // it stay unset.
    tuva::result_t OnCustomizeServiceSettings(std::u16string_view service,
                                              tuva::any_struct_t& settings) override {
        if (service != tuva::kVpnClientService && service != u"vesp.MacVpnClient") return tuva::sOk;
        return Guarded([&] {
            // An empty structure has to be refused before the cast, because Initialize writes
            // straight through the reference it gets.
            Check(static_cast<bool>(settings));
            Initialize(tuva::Cast<VpnClientSettings>(settings));
        });
    }

private:
    // Only the client knows what the three numbers mean.
    void Initialize(VpnClientSettings& client) {
        client.installationId = InstallationId();
        client.second = 1;
        client.knownProblemsUrl = Variable(u"VpnKnownProblemUrl");
        client.discoveryUrl = NarrowVariable(u"DiscoveryUrl");
        // The second variable is a fallback: with both set, `DiscoveryUrl` wins and
        // `ProdDiscoveryUrl` isn't read.
        if (client.discoveryUrl.empty()) client.discoveryUrl = NarrowVariable(u"ProdDiscoveryUrl");
        client.third = 76;
        // Only the exact text "0" turns this off. Other text, even an empty one, leaves it on.
        if (Variable(u"UseUpdatableDnsResolverSetting") != u"0") SetHosts(client.serviceHosts);
        client.first = 3;
    }

    // The ID is mandatory, so a failed copy ends the initialization. It passes through UTF-8
    // because the result of that conversion is what the GUID parser is given.
    tuva::Guid InstallationId() {
        tuva::string16_t id;
        Check(Get<IVespProductInfoProvider>().CopyInstallationId(id));
        return tuva::GuidFromString(tuva::text::Utf16ToUtf8(id));
    }

    void SetHosts(Hosts& hosts) {
        // The base is an optional dependency, so its absence is normal and leads to the built-in
        // list. Once it is found, however, a failure or a null result from it is an error and
        // doesn't fall back.
        if (auto* const base = Find<IUpdatableBase>()) {
            tuva::InterfacePtr<IVpnServicesData> data;
            Check(base->GetVpnServicesData(data));
            Check(data != nullptr);
            Check(data->GetVpnServices(hosts));
        }
        // Covers both a missing base and a base that succeeds with no hosts.
        if (hosts.empty()) hosts = BuiltInHosts();
    }

    tuva::string16_t Variable(std::u16string_view name) const {
        return tuva::GetEnvironmentString(context().environment.get(), name);
    }

    tuva::string8_t NarrowVariable(std::u16string_view name) const {
        tuva::string8_t text;
        Check(tuva::text::WideToMultibyte(Variable(name), text));
        return text;
    }
};

}  // namespace

extern const LogicRegistryRecord kVpnClientSettingsInitializer =
    LogicRegistryRecord::Of<VpnClientSettingsInitializer>();

}  // namespace bl::vpn
