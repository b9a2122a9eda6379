// Migrates the user's settings when the product is upgraded.
#include "bl/core/package.h"
#include "bl/vpn_features/product_settings.h"
#include "tuva/host/upgrade.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

// Carries the VPN settings over between two product versions, repairing combinations that the new
// version should not receive.
class VpnClientUpgrader final : public tuva::Implements<tuva::ISettingsUpgrader> {
public:
    static constexpr tuva::ClassId kClassId = kVpnSettingsUpgraderClass;

    explicit VpnClientUpgrader(tuva::IServiceLocator& locator)
        : tracer_(tuva::MakeComponentTracer(locator, "VpnClientUpgrader")) {}

    // Reads the settings struct from `old`, corrects it in memory and writes it to `now`; the
    // other two stores are ignored. A failed check ends the lambda before the write, so `now` gets
    // either a corrected struct or nothing.
    result_t Upgrade(tuva::ISettingsStore*, tuva::ISettingsStore* old, tuva::ISettingsStore*,
                     tuva::ISettingsStore* now) override {
        return tuva::Guarded(tracer_.get(), [&] {
            TUVA_TRACE(tracer_.get(), 700) << "Upgrade";
            tuva::any_struct_t stored;
            const result_t found = old->GetServiceSettings(ProductSettingsClsid, stored);
            // Missing settings are no failure: there is nothing to migrate, so nothing is written.
            if (found == tuva::eNotFound) return;
            tuva::Check(tuva::Succeeded(found));
            auto* const settings = stored.As<ProductSettings>();
            tuva::Check(settings != nullptr);
            Correct(*settings);
            // `settings` points into `stored`, so this view already holds the corrected values.
            tuva::Check(now->SetServiceSettings(ProductSettingsClsid, stored.view()));
        });
    }

private:
    // Older versions could enable user DNS without a server, and a protocol that is no longer offered.
    static void Correct(ProductSettings& settings) {
        // With an empty server the switch goes off; with a server it keeps the user's choice.
        if (settings.userDnsServer.empty()) settings.userDnsServerEnabled = false;
        if (settings.protocol == ProtocolChoice::Hydra) settings.protocol = ProtocolChoice::Auto;
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace

extern const ServiceObject kSettingsUpgrader = ServiceObject::Of<VpnClientUpgrader>();

}  // namespace bl::vpn_features
