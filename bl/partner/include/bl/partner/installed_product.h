// Information about another installed product of the vendor.
#pragma once

#include "bl/partner/product_detector.h"
#include "bl/partner/product_info_library.h"
#include "tuva/windows/sync.h"
#include "tuva/windows/version_info.h"

namespace product_platform {

// All functions except GetProductId throw if the product isn't found, and give Windows Installer two seconds
// to list it.
struct IInstalledProductInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE8E4E284};
    virtual vx_product::id GetProductId() = 0;
    virtual std::uint16_t GetVersionMajor() = 0;
    virtual std::uint16_t GetVersionMinor() = 0;
    virtual tuva::Version GetVersion() = 0;
    virtual tuva::string16_t GetProductInfoText(ProductInfoText index) = 0;
    // Expands, for example, "%InstallResult%". Returns an empty text if there is no such value.
    virtual tuva::string16_t ExpandEnvironmentString(std::string_view name) = 0;
    virtual tuva::string8_t GetRegistryRoot() = 0;
    virtual tuva::string16_t GetInstallLocation() = 0;
    // `reset` also discards cached information about the same product. The ID changes even if this throws.
    virtual void SetProduct(vx_product::id product, bool reset) = 0;
};

// Describes Hux until SetProduct is called. `stop` must outlive the provider, and ends its waits.
tuva::InterfacePtr<IInstalledProductInfoProvider> MakeInstalledProductInfoProvider(
    tuva::ITracer* tracer, const tuva::windows::WaitableHandle& stop);

}  // namespace product_platform
