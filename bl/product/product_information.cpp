#include "bl/product/product_information.h"

#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_hotfix.h"
#include "bl/core/product_info.h"
#include "tuva/letter_case.h"
#include "tuva/windows/version_info.h"

namespace bl::product {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::string16_t;

constexpr char16_t kProductLineCode[] = u"norvane4win";

// Returns a product type's number in the reputation network, or 0.
std::uint32_t TypeNumberOf(std::u16string_view code) {
    constexpr std::pair<std::u16string_view, std::uint32_t> kNumbers[] = {{u"vesp", 76},
                                                                          {kProductLineCode, 107}};
    for (const auto& [known, number] : kNumbers)
        if (known == code) return number;
    return 0;
}

class ProductInformationProvider final
    : public Logic<ProductInformationProvider,
                   Publishes<IProductInformationProvider, IZephProductInfoProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0xA9E69A6A};
    static constexpr char kName[] = "ProductInformationProvider";

    explicit ProductInformationProvider(Context context) : Logic(std::move(context)) {
        TUVA_TRACE(tracer(), 700) << "Product type: " << type_ << ", product name: " << name_
                                  << ", product version: " << version_;
    }

    result_t GetProductType(string16_t& type) override { return Copy(type_, type); }
    result_t GetProductName(string16_t& name) override { return Copy(name_, name); }
    result_t GetProductVersion(string16_t& version) override { return Copy(version_, version); }
    bool UseUnifiedAppId() override { return useUnifiedAppId_.Get() == "1"; }

    result_t GetProductInfo(ZephProductInfo& info) override {
        std::ignore = Guarded([&] {
            info.type = TypeNumberOf(UseUnifiedAppId() ? type_.c_str() : kProductLineCode);
            FillVersion(info);
            FillHotfix(info);
        });
        TUVA_TRACE(tracer(), 700) << "Product type zeph: " << info.type << ", product build: " << info.build
                                  << ", product major: " << info.major << ", product minor: " << info.minor
                                  << ", product hotfix: " << info.hotfix
                                  << ", product revision: " << info.revision;
        return tuva::sOk;
    }

private:
    result_t Copy(const string16_t& text, string16_t& out) const {
        return Guarded([&] { out = text; });
    }

    void FillVersion(ZephProductInfo& info) const {
        tuva::Version version;
        tuva::Check(tuva::ParseFourPartVersion(version_, version) == 4);
        info.major = version.Major;
        info.minor = version.Minor;
        info.build = version.Build;
        info.revision = version.Compilation;
    }

    void FillHotfix(ZephProductInfo& info) const {
        const auto hotfixes = tuva::TryGet<IProductHotfix>(*context().locator);
        if (!hotfixes) {
            TUVA_TRACE(tracer(), 700) << "No ProductHotfix interface";
            return;
        }
        string16_t name;
        tuva::Check(hotfixes->GetLastHotfixName(name));
        if (name.empty()) return;
        info.hotfix = tuva::text::ToLowerAscii(name.front());
    }

    const PersistentParam<tuva::string8_t> useUnifiedAppId_{*this, {"", "UseUnifiedAppId"}};
    const string16_t type_ = product_info::GetProductInfo().GetProductType();
    const string16_t name_ = product_info::GetProductInfo().GetEnvironmentString(u"ProductName");
    const string16_t version_ = product_info::GetProductInfo().GetEnvironmentString(u"ProductVersion");
};

}  // namespace

extern const LogicRegistryRecord kProductInformationProvider =
    LogicRegistryRecord::Of<ProductInformationProvider>();

}  // namespace bl::product
