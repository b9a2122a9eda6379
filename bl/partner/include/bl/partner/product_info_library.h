// The library in which the vendor's products describe their installations.
#pragma once

#include <cstdint>

namespace product_platform {

inline constexpr char16_t kProductInfoLibrary[] = u"product_info.dll";

enum class ProductInfoText : std::uint32_t { Info5 = 5, ProductType = 6, ServiceName = 7, RegistryRoot = 8 };

// Capacities are in characters. Both functions return 0 on success.
struct ISetupProductInfo {
    virtual void Release() = 0;
    virtual std::uint32_t GetText(ProductInfoText index, char16_t* buffer, std::uint32_t capacity) = 0;
    virtual std::uint32_t ExpandString(const char16_t* name, char16_t* buffer, std::uint32_t capacity) = 0;

protected:
    ~ISetupProductInfo() = default;
};

using CreateSetupProductInfo3 = void(ISetupProductInfo** info);

}  // namespace product_platform
