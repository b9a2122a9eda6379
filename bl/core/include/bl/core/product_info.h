// Identifies the product: its names, registry keys, programs, and version.
#pragma once

#include "tuva/guid.h"
#include "winapi/registry.h"

namespace product_info {

// Defaults that the optional library "product_info.dll" can change before they are read.
struct ProductVersionInfo {
    std::uint32_t size = sizeof(ProductVersionInfo);  // tells the library which fields exist

    tuva::string16_t companyShortName = u"Norvane";
    tuva::string16_t companyRegistryRoot = u"Software\\NorvaneLab";
    tuva::string16_t companyRegistryRoot2 = u"Software\\NorvaneLab";
    tuva::string16_t productId = u"QMX21.26";
    tuva::string16_t productRegistryKey = u"Software\\NorvaneLab\\QMX21.26";
    tuva::string16_t productId2 = u"QMX21.26";
    tuva::string16_t serviceBaseName = u"qmx";
    tuva::string16_t productId3 = u"QMX21.26";
    tuva::string16_t companyName = u"Norvane Lab";
    tuva::string16_t productDataPath = u"NorvaneLab\\QMX21.26";
    tuva::string16_t updateProductId = u"DOV21NTR";
    tuva::string16_t updateProductCode = u"DOV21";
    tuva::string16_t productGuidText = u"7B0E5A64-3C1D-4F92-A8D7-52C96E0B41F3";
    tuva::string16_t serviceBaseName2 = u"qmx";
    tuva::string16_t serviceExecutable = u"qmx.exe";
    tuva::string16_t serviceBaseName3 = u"qmx";
    tuva::string16_t serviceExecutable2 = u"qmx.exe";
    tuva::string16_t patchInstallerName = u"QMX21.26_PatchInstallator";
    tuva::string16_t uiBaseName = u"qmxui";
    tuva::string16_t uiExecutable = u"qmxui.exe";
    tuva::string16_t serviceBaseName4 = u"qmx";
    tuva::string16_t serviceExecutable3 = u"qmx.exe";
    tuva::string16_t serviceBaseName5 = u"qmx";
    tuva::string16_t serviceExecutable4 = u"qmx.exe";
    tuva::string16_t commandLineExecutable = u"qmx.com";
    tuva::string16_t productGuidText2 = u"C49D2F18-96EB-4A07-B35C-0D81F7A2E6B9";
    tuva::string16_t productFamilyCode = u"DOV";
    tuva::string16_t toastAppId = u"NorvaneLab.Hux.UI.Toasts";

    tuva::Guid productGuid = tuva::GuidFromString("C49D2F18-96EB-4A07-B35C-0D81F7A2E6B9");
    std::uint32_t versionMajor = 21;
    std::uint32_t versionMinor = 26;
    winapi::HKEY registryHive = winapi::HKEY_LOCAL_MACHINE;  // of productRegistryKey
};

// Exported by the library.
using GetProductVersionInfo2 = tuva::result_t(ProductVersionInfo* info);

// Adds the product's environment: named texts in the registry, which can refer to each other, and to
// environment variables of the process, as %Name%.
class ProductInfo : public ProductVersionInfo {
public:
    tuva::string16_t GetProductEnvironmentRegistryPath() const;
    tuva::string16_t GetProductDataKeyPath() const;  // below HKEY_LOCAL_MACHINE
    // Returns an empty text if the name is unknown.
    tuva::string16_t ReadEnvironmentValue(std::u16string_view name) const;
    // Reads a decimal number. Returns `otherwise` if the name is unknown.
    std::uint32_t GetUInt32(std::u16string_view name, std::uint32_t otherwise) const;
    // Removes references to unknown names. Returns false if there are no references.
    bool ExpandEnvironmentStrings(std::u16string_view text, tuva::string16_t& expanded) const;
    // Expands a text with references, or returns the value of a name.
    tuva::string16_t GetEnvironmentString(std::u16string_view text) const;
    tuva::string16_t GetEnvironmentString(std::string_view text) const;
    tuva::string16_t GetProductType() const { return GetEnvironmentString(u"ProductType"); }
};

// Returns the process's record, which the first call fills. Throws if the library was loaded but fails; the
// next call tries again.
const ProductInfo& GetProductInfo();

}  // namespace product_info
