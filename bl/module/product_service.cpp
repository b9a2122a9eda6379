// The product's service object: the business logic with all logics of this product.
#include "bl/module/product_service.h"

#include "bl/core/bl_core.h"
#include "bl/core/package.h"
#include "customizers.h"
#include "tuva/windows/system.h"

namespace bl::module {
namespace {

using namespace product_platform;

class ProductService final : public BlCore {
public:
    static constexpr tuva::ClassId kClassId = kProductServiceClass;
    using BlCore::BlCore;

private:
    void RegisterLogics(factory_container& container, ILogicContainer& logics) override {
        const std::uint32_t osVersion = tuva::system::GetOsVersionCode();
        for (const Package* package : AllPackages())
            for (const LogicRegistryRecord* record : package->logics)
                if (osVersion >= record->minimumOsVersion) container.Register(*record);
        SetCustomizers(container, logics);
    }
};

}  // namespace

extern const ServiceObject kProductService = ServiceObject::Of<ProductService>();

}  // namespace bl::module
