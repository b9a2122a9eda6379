// What another installed product of the maker says of itself.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace vx_product {
enum class id : std::uint32_t;
}

namespace product_platform {

// Its operations throw when the product can't be found.
struct IInstalledProductInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE8E4E284};
    // With `reset` it forgets what it knew, also of the same product.
    virtual void SetProduct(vx_product::id product, bool reset) = 0;
    // "%InstallResult%"; empty when the product has no such value.
    virtual tuva::string16_t ExpandEnvironmentString(std::string_view name) = 0;
};

}  // namespace product_platform
