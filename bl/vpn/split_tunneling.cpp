// Provides the user's split tunneling settings, and tells whether the host supports them.
#include "bl/core/logic.h"
#include "bl/core/product_features.h"
#include "bl/vpn/tunnel_settings.h"
#include "bl/vpn_features/settings_access.h"
#include "tuva/host/application_binding.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using app_ctrl::IApplicationBindingProvider;
using tuva::result_t;

// The client's mode numbers, which are the reverse of those in the user's settings.
constexpr std::uint32_t kListedBypass = 0;
constexpr std::uint32_t kOnlyListed = 1;

// Keeps no state: the feature and the user's settings are read on each call, so a change shows at
// the next one.
class SplitTunnelingSettingsProvider final
    : public Logic<SplitTunnelingSettingsProvider, Requires<IProductFeatureProvider>,
                   Serves<ISplitTunnelingSettingsProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0x62DCC94B};
    static constexpr char kName[] = "SplitTunnelingSettingsProvider";
    using Logic::Logic;

    // Returns `sOk` only with at least one application in `split`. The feature being off, the
    // setting being off and a list without enabled applications all give `sFalse`.
    result_t GetSettings(vpn_client_facade::SplitTunnelingSettings& split) override {
        return Guarded([&] {
            if (!IsProductFeatureEnabled(&Get<IProductFeatureProvider>(), "SplitTunneling"))
                return tuva::sFalse;
            const ProductSettings settings = GetSettingsOrThrow(*context().locator);
            if (!settings.splitTunnelingEnabled) return tuva::sFalse;

            // With `AllButExcluded`, and A enabled and B disabled among the excluded applications,
            // the result is mode 0 with A alone. Any other mode gives 1 and draws on the included
            // applications.
            const bool excludes = settings.splitTunnelingMode == SplitTunnelingMode::AllButExcluded;
            // Replaces whatever the caller passed in, so old applications do not mix with the new.
            // The mode is set even if the list then stays empty, so `split` is meaningful only
            // with `sOk`.
            split = {.mode = excludes ? kListedBypass : kOnlyListed};
            for (const SplitTunnelingApp& app :
                 excludes ? settings.splitTunnelingExcludedApps : settings.splitTunnelingIncludedApps)
                if (app.enabled) split.applications.push_back(app.application);
            return split.applications.empty() ? tuva::sFalse : tuva::sOk;
        });
    }
};

// Support is judged by whether the host's binding provider also offers `IApplicationBinding`; the
// binding itself is not used here.
class SplitTunnelingSupportState final
    : public Logic<SplitTunnelingSupportState, Publishes<ISplitTunnelingSupportState>> {
public:
    static constexpr tuva::ClassId kClassId{0xADAC108C};
    static constexpr char kName[] = "SplitTunnelingSupportState";
    using Logic::Logic;

    result_t IsSplitTunnelingSupported() override {
        const result_t found = Guarded([&] {
            const auto provider = tuva::Get<IApplicationBindingProvider>(*context().locator);
            return provider.As<app_ctrl::IApplicationBinding>() ? tuva::sOk : tuva::sFalse;
        });
        // Comparing with `sOk` covers both a failed lookup and a provider without the interface.
        // Callers see `sFalse` for either, not an error.
        if (found != tuva::sOk) {
            TUVA_TRACE(tracer(), 700) << "Split tunneling is not available";
            return tuva::sFalse;
        }
        TUVA_TRACE(tracer(), 700) << "IApplicationBinding was found. Split tunneling is available";
        return tuva::sOk;
    }
};

}  // namespace

extern const LogicRegistryRecord kSplitTunnelingSettingsProvider =
    LogicRegistryRecord::Of<SplitTunnelingSettingsProvider>();
extern const LogicRegistryRecord kSplitTunnelingSupportState =
    LogicRegistryRecord::Of<SplitTunnelingSupportState>();

}  // namespace bl::vpn
