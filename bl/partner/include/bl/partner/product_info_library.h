// The library in the folder of each of the maker's products that says what is installed there.
#pragma once

#include <cstdint>

namespace product_platform {

inline constexpr char16_t kProductInfoLibrary[] = u"product_info.dll";

enum class ProductInfoText : std::uint32_t { Info5 = 5, ProductType = 6, ServiceName = 7, RegistryRoot = 8 };

// Capacities count characters; 0 is success.
struct ISetupProductInfo {
    virtual void Release() = 0;
    virtual std::uint32_t GetText(ProductInfoText index, char16_t* buffer, std::uint32_t capacity) = 0;
    virtual std::uint32_t ExpandString(const char16_t* name, char16_t* buffer, std::uint32_t capacity) = 0;

protected:
    ~ISetupProductInfo() = default;
};

using CreateSetupProductInfo3 = void(ISetupProductInfo** info);

}  // namespace product_platform
