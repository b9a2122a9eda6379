// Detects which of the vendor's products are installed.
#pragma once

#include <array>
#include <string>

#include "tuva/object.h"

namespace vx_product {

enum class id : std::uint32_t { Hux, Tarq2, Mirl1, Vesp /* this one */, Velto, Yorv, Wend, Marlo };

enum class InstallState : std::int32_t {
    Invalid = -1,
    NotInstalled = 0,
    Installed = 1,
    WaitingToInstall = 2
};

// Below HKEY_LOCAL_MACHINE. Contains a key for each installed product, named after its upgrade code.
inline constexpr std::u16string_view kUpgradeCodesKey =
    u"SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Installer\\UpgradeCodes";

struct Product {
    vx_product::id id;
    std::string_view name;
    std::u16string_view upgradeCode;  // as in the registry
};
inline constexpr std::array<Product, 8> kProducts{{
    {id::Hux, "Hux", u"3E81A5C07D2B94F4B86C1D09E7F35A24"},
    {id::Tarq2, "Tarq2", u"9B47D0E2613FA8C49A05C7B3D48E162F"},
    {id::Mirl1, "Mirl1", u"C2F6918B4E07D534A7E3B05F92D16C88"},
    {id::Vesp, "Vesp", u"71D3C8A95F6E20B48C49F2A6037BE5D1"},
    {id::Velto, "Velto", u"5A0E7B34C9D1F624B1F8640DA3C297E5"},
    {id::Yorv, "Yorv", u"E8942F6D07A3B1549D72E5C81B60F43A"},
    {id::Wend, "Wend", u""},
    {id::Marlo, "Marlo", u"06BC53F1A8947ED4A52D9E7046F1C3B9"},
}};

inline std::u16string KeyOf(id product) {
    return std::u16string(kUpgradeCodesKey)
        .append(u"\\")
        .append(kProducts.at(static_cast<std::size_t>(product)).upgradeCode);
}

constexpr std::string_view NameOf(InstallState state) {
    switch (state) {
        case InstallState::Invalid:
            return "Invalid";
        case InstallState::NotInstalled:
            return "NotInstalled";
        case InstallState::Installed:
            return "Installed";
        case InstallState::WaitingToInstall:
            return "WaitingToInstall";
    }
    return "Unknown";
}

}  // namespace vx_product

namespace product_platform {

inline constexpr tuva::ClassId kVxProductDetectorClass{0x5F06ED24};

// Fired one after another, sometimes with an unchanged state.
struct IVxProductDetectorEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x84B379CE};
    virtual tuva::result_t OnProductStateChanged(vx_product::id product, vx_product::InstallState state) = 0;
};

// Watches the registry only while it has subscribers.
struct IVxProductDetector : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB09BB9FC};
    // Leaves `state` unchanged on failure.
    virtual tuva::result_t GetState(vx_product::id product, vx_product::InstallState& state) = 0;
    virtual tuva::result_t Subscribe(IVxProductDetectorEvents* subscriber) = 0;    // 0x80000067 if subscribed
    virtual tuva::result_t Unsubscribe(IVxProductDetectorEvents* subscriber) = 0;  // 1 if not subscribed
};

struct IVxProductDetectorSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0B3F9016};
    // Enables statistics about this product's own installation. Returns `enabled`.
    virtual bool SetStatisticsEnabled(bool enabled) = 0;
};

}  // namespace product_platform
