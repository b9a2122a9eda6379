#include "bl/product/rebranding.h"

#include <algorithm>

#include "bl/core/package.h"
#include "constants.h"
#include "tuva/host/environment.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::product {
namespace {

using namespace product_platform;
using namespace tuva;

class RebrandingProvider final : public Implements<IRebrandingProvider> {
public:
    static constexpr ClassId kClassId{0x065F0EE7};

    explicit RebrandingProvider(IServiceLocator& locator)
        : tracer_(Get<ITracer>(locator)), environment_(Get<IEnvironment>(locator)) {}

    result_t GetRebrandingConfiguration(RebrandingConfiguration& configuration) override {
        return Guarded(tracer_.get(), [&] {
            const string16_t parameters = GetEnvironmentString(environment_.get(), kRebrandingParameters);
            configuration.hidePrices = std::ranges::count(text::Split(parameters, u";"), u"HidePrices") != 0;
        });
    }

private:
    const InterfacePtr<ITracer> tracer_;
    const InterfacePtr<IEnvironment> environment_;
};

}  // namespace

extern const ServiceObject kRebrandingProvider = ServiceObject::Of<RebrandingProvider>();

}  // namespace bl::product
