#include "bl/core/package.h"
#include "bl/features/feature_flags.h"
#include "bl/updater/sources_provider.h"
#include "tuva/host/environment.h"
#include "tuva/windows/environment.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using namespace tuva;

// Environment variables with the server addresses.
struct Servers {
    std::u16string_view https, http;
};
constexpr Servers kIpV4Servers{u"%UpdateServerHttps%", u"%UpdateServerHttp%"};
constexpr Servers kDualStackServers{u"%DualStackUpdateServerHttps%", u"%DualStackUpdateServerHttp%"};

class HardcodedSourcesProvider final : public Implements<::updater::ISourcesProvider> {
public:
    static constexpr ClassId kClassId{0xFBE89CB4};

    explicit HardcodedSourcesProvider(IServiceLocator& locator)
        : tracer_(MakePrefixedTracer(Get<ITracer>(locator), "HardcodedSourcesProvider")),
          locator_(&locator) {}

    result_t GetSources(vector_t<string16_t>& https, vector_t<string16_t>& http) override {
        return Guarded(tracer_.get(), [&] {
            TUVA_TRACE(tracer_.get(), 700) << "Use hardcoded update sources";
            const bool dualStack = IsIpV6Enabled();
            TUVA_TRACE(tracer_.get(), 700) << (dualStack ? "Use IPv4/IPv6 sources" : "Use IPv4 sources");
            const Servers& servers = dualStack ? kDualStackServers : kIpV4Servers;
            Append(https, servers.https);
            Append(http, servers.http);
        });
    }

private:
    bool IsIpV6Enabled() const {
        return sOk == Guarded(tracer_.get(), [&] {
                   InterfacePtr<IFeatureFlags> flags;
                   Check(GetInterfaceNoThrow(*locator_, flags));
                   return flags->IsFeatureEnabled("bl.IpV6UpdateEnabled");
               });
    }

    void Append(vector_t<string16_t>& sources, std::u16string_view name) const {
        string16_t origin = GetEnvironmentString(Get<IEnvironment>(*locator_).get(), name);
        if (!origin.empty()) sources.push_back(std::move(origin));
    }

    const InterfacePtr<ITracer> tracer_;
    const InterfacePtr<IServiceLocator> locator_;
};

}  // namespace

extern const ServiceObject kHardcodedSourcesProvider = ServiceObject::Of<HardcodedSourcesProvider>();

}  // namespace bl::updater
