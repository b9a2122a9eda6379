// Types for tables that list the products and Windows versions with a feature.
#pragma once

#include <span>

#include "bl/core/product_id.h"
#include "tuva/object.h"

namespace feature_availability {

namespace product_type {
inline constexpr std::uint32_t Vesp = 0x100;  // this product
inline constexpr std::uint32_t All = 0xFFF;
}  // namespace product_type

// Throws CheckResultFailedException with 0x8000004C for a product without a bit.
std::uint32_t GetProductBit(product_platform::ProductId product);

namespace platform {
inline constexpr std::uint32_t WindowsXp = 0x1;
inline constexpr std::uint32_t WindowsVista = 0x2;
inline constexpr std::uint32_t Windows7 = 0x4;
inline constexpr std::uint32_t Windows8 = 0x8;  // and 8.1
inline constexpr std::uint32_t Windows10 = 0x10;
inline constexpr std::uint32_t Windows11 = 0x20;
inline constexpr std::uint32_t Server2008R2 = 0x400;
inline constexpr std::uint32_t Server2012R2 = 0x800;
inline constexpr std::uint32_t Server2016 = 0x1000;
inline constexpr std::uint32_t Server2019 = 0x2000;
inline constexpr std::uint32_t Server2022 = 0x4000;  // and later
inline constexpr std::uint32_t All = 0x1E007C3F;     // including versions without a bit
}  // namespace platform

// Returns the bit of the running system, or 0 before Windows XP.
std::uint32_t GetWindowsVersionBit();

constexpr bool IsForPlatform(std::uint32_t platforms, std::uint32_t versionBit) {
    return platforms == platform::All || (platforms & versionBit) != 0;
}

struct FeatureAvailabilityRecord {
    static constexpr std::uint32_t kAvailable = 0x1;

    const char* name;
    std::uint32_t products = product_type::All;
    std::uint32_t status = kAvailable;  // other bits are ignored
    std::uint32_t platforms = platform::All;
};

}  // namespace feature_availability

namespace product_platform {

struct IProductFeatureProvider2 : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x04AB3F50};
    // Doesn't copy the table. The catalog uses it only if it is set before the first request.
    virtual tuva::result_t SetFeatureAvailability(
        std::span<const feature_availability::FeatureAvailabilityRecord> table) = 0;
};

}  // namespace product_platform
