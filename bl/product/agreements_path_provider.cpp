#include "bl/agreements/agreement_finder.h"
#include "bl/core/package.h"
#include "bl/product/feature_sets.h"
#include "tuva/host/environment.h"
#include "tuva/windows/environment.h"

namespace bl::product {
namespace {

using namespace agreements;
using namespace product_platform;
using namespace tuva;

class AgreementsPathProvider final : public Implements<IAgreementsPathProvider> {
public:
    static constexpr ClassId kClassId{0xAEA4BF05};

    explicit AgreementsPathProvider(IServiceLocator& locator) : own_(locator) {}

    result_t GetPath(const AgreementFilter& filter, string16_t& path) override {
        const result_t result = Guarded(own_.tracer.get(), [&] { return Find(filter, path); });
        if (Failed(result)) path.clear();
        return result;
    }

private:
    result_t Find(const AgreementFilter& filter, string16_t& path) const {
        IServiceLocator& locator = *own_.locator;
        const auto manager = Get<AgreementFinder::Manager>(locator);
        AgreementFinder::Agreement agreement;
        const result_t found = AgreementFinder(own_.tracer.get(), *manager).TryFind(filter, agreement);
        if (Failed(found)) return found;

        const auto environment = Get<IEnvironment>(locator);
        const auto read = [&](std::u16string_view name) {
            return GetEnvironmentString(environment.get(), name);
        };
        constexpr std::uint32_t kFeatureSet = 0;  // this product has a single feature set
        return Get<IAgreementsPath>(locator, IAgreementsPath::kServiceKey)
            ->FindAgreementPath(read(u"%Doc%"), read(u"%Localization%"), agreement,
                                FeatureSetProductType(kFeatureSet, read(u"%ProductType%")), path);
    }

    const ObjectEnvironment own_;
};

}  // namespace

extern const ServiceObject kAgreementsPathProvider = ServiceObject::Of<AgreementsPathProvider>();

}  // namespace bl::product
