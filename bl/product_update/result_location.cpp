#include "result_location.h"

#include "bl/core/product_id.h"
#include "bl/core/product_info.h"
#include "bl/product/product_information.h"
#include "switches.h"
#include "tuva/command_line.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "win32_specific.h"

namespace bl::product_update {

using namespace tuva;
using product_platform::ProductId;

namespace {

constexpr char16_t kProductUpdate[] = u"ProductUpdate";
constexpr char16_t kUnifiedKey[] = u"ProductUpdate_z4w";

string16_t KeyOfType(std::u16string_view productType) {
    return (string16_t(kProductUpdate) + u"_").append(productType);
}

// Returns the type that this product may have had before an upgrade.
std::u16string_view RelatedType(ProductId product) {
    switch (product) {
        case ProductId::Hux:
            return u"dov";
        case ProductId::Fev:
            return u"vire";
        case ProductId::Vire:
            return u"velm";
        default:
            return {};
    }
}

// Returns the placeholder itself if the type is unknown.
string16_t GetProductType(IServiceLocator& locator) {
    string16_t type;
    std::ignore = ExpandEnvironmentString(locator, u"%ProductType%", type);
    return type;
}

}  // namespace

string16_t UpdateRegistryLocation::KeyPath() const {
    return filesystem::JoinPath(root, subKey);
}

result_t UpdateRegistryLocation::GetRegStorage(std::u16string_view path, InterfacePtr<IStorage>& storage,
                                               bool create) const {
    InterfacePtr<IRegistryStorageFactory> factory;
    result_t result = TUVA_TRY(ModuleTracer(), GetInterfaceNoThrow(*m_sl, factory));
    if (Failed(result)) return result;
    result = factory->CreateRegistryStorage("hklm\\" + text::Utf16ToUtf8(path), storage, create);
    return Succeeded(result) && !storage ? eNotFound : result;
}

result_t UpdateRegistryLocation::ReadRegistryDword(std::string_view name, std::uint32_t& number) const {
    InterfacePtr<IStorage> storage;
    result_t result = TUVA_TRY(ModuleTracer(), GetRegStorage(KeyPath(), storage, false));
    if (Failed(result)) return result;
    variant_t value;
    result = TUVA_TRY(ModuleTracer(), storage->GetValue(name, value));
    if (Failed(result)) return result;
    const auto* const read = value.Get<std::uint32_t>();
    if (!read) return eInvalidType;
    number = *read;
    return sOk;
}

void UpdateRegistryLocation::RemoveRegistryNode() const {
    InterfacePtr<IStorage> storage;
    if (Failed(GetRegStorage(root, storage, false))) return;
    const result_t result = storage->RemoveNode(text::Utf16ToUtf8(subKey));
    TUVA_TRACE(ModuleTracer(), 700) << "Remove node " << root << "\\" << subKey
                                    << " result: " << trace::WriteHex32{Code(result)};
}

string16_t UpdateRegistryLocation::RegistryKeyArgument() const {
    return u" /r" + KeyPath();
}

UpdateRegistryLocation MakeSetupResultLocation(IServiceLocator& locator) {
    const string16_t type = GetProductType(locator);
    const ProductId product = product_platform::ProductIdFromProductType(type);
    const bool hasOwnKey =
        product == ProductId::MarloPc || product == ProductId::Zozazid || product == ProductId::Vesp;
    return {product_info::GetProductInfo().companyRegistryRoot, hasOwnKey ? KeyOfType(type) : kUnifiedKey,
            InterfacePtr(&locator)};
}

UpdateRegistryLocation MakeProductRegistryLocation(IServiceLocator& locator) {
    return {product_info::GetProductInfo().productRegistryKey, kProductUpdate, InterfacePtr(&locator)};
}

std::vector<UpdateRegistryLocation> GetSetupResultLocations(IServiceLocator& locator) {
    InterfacePtr<IProductInformationProvider> information;
    if (Failed(TUVA_TRY(ModuleTracer(), GetInterfaceNoThrow(locator, information)))) return {};
    std::vector<UpdateRegistryLocation> locations;
    const auto add = [&](string16_t subKey) {
        locations.push_back(
            {product_info::GetProductInfo().companyRegistryRoot, std::move(subKey), InterfacePtr(&locator)});
    };
    const string16_t type = GetProductType(locator);
    if (information->UseUnifiedAppId()) {
        add(kUnifiedKey);
        const auto related = RelatedType(product_platform::ProductIdFromProductType(type));
        if (!related.empty()) add(KeyOfType(related));
    }
    add(KeyOfType(type));
    add(kProductUpdate);
    return locations;
}

result_t PrepareUpdateStorageKey(IServiceLocator& locator) {
    const UpdateRegistryLocation location = MakeSetupResultLocation(locator);
    location.RemoveRegistryNode();
    return TUVA_TRY(ModuleTracer(), detail::CreateRegistryKey(location.KeyPath(), true));
}

string16_t OldProductDataDirArgument(IServiceLocator& locator) {
    return u" -old_prod_data_dir=" + QuoteArgument(GetEnvironmentStringOrThrow(locator, u"%DataFolder%"));
}

string16_t BuildCampaignArguments(IServiceLocator& locator, bool withOldDataDir,
                                  std::u16string_view campaignId, std::u16string_view extraArguments) {
    string16_t arguments = withOldDataDir ? OldProductDataDirArgument(locator) : string16_t();
    arguments += u" /p";
    arguments += QuoteArgument(string16_t(u"INSTALLED_BY_TFU_CAMPAIGN_ID=").append(campaignId));
    arguments += u' ';
    if (!extraArguments.empty()) arguments.append(extraArguments).append(u" ");
    return arguments;
}

}  // namespace bl::product_update
