/*
 * Writes a product type, name and version to a simulated registry and checks what two providers
 * report: one returns texts, the other a record of numbers. The type's number depends on whether
 * the unified application ID is in use.
 */
#include "bl/product/product_information.h"

#include "bl/core/product_hotfix.h"
#include "testing/logic_test.h"
#include "winapi/machine/registry.h"

namespace bl::product {

extern const product_platform::LogicRegistryRecord kProductInformationProvider;

namespace {

using testing::ElementsAre;

struct FakeHotfix final : tuva::Implements<product_platform::IProductHotfix> {
    bool IsNotUsingLatestBinaries() override { return false; }
    bool CheckFailedByNotUsingLatestBinaries() override { return false; }
    // The two names begin with different letters. The hotfix number expected below, 'b', is the
    // first letter of the last hotfix's name in lower case.
    tuva::result_t GetFullHotfixName(tuva::string16_t& names) override { return names = u"A.B7", tuva::sOk; }
    tuva::result_t GetLastHotfixName(tuva::string16_t& name) override { return name = u"B7", tuva::sOk; }
};

struct ProductInformationTest : vesp::LogicTest {
    ProductInformationTest() { Register(kProductInformationProvider); }

    void Install(const char16_t* type, const char16_t* version) {
        constexpr char16_t kKey[] = u"HKLM\\Software\\NorvaneLab\\QMX21.26\\environment";
        machine.registry().SetText(kKey, u"ProductType", type);
        machine.registry().SetText(kKey, u"ProductName", u"Norvane VPN");
        machine.registry().SetText(kKey, u"ProductVersion", version);
        // Comes after the registry is filled, so that the restarted logic finds the new values.
        Restart();
    }
    // Fields that weren't written stay 9.
    std::vector<std::uint32_t> Numbers() {
        // No expected number is 9, so a 9 in the result marks a field left alone.
        ZephProductInfo info{9, 9, 9, 9, 9, 9};
        EXPECT_EQ(Get<IZephProductInfoProvider>()->GetProductInfo(info), tuva::sOk);
        return {info.type, info.major, info.minor, info.build, info.revision, info.hotfix};
    }
};

TEST_F(ProductInformationTest, ReportsTheInstalledTypeNameAndVersion) {
    Install(u"vesp", u"1.2.3.4");
    const auto provider = Get<IProductInformationProvider>();
    tuva::string16_t type, name, version;
    EXPECT_EQ(provider->GetProductType(type), tuva::sOk);
    EXPECT_EQ(provider->GetProductName(name), tuva::sOk);
    EXPECT_EQ(provider->GetProductVersion(version), tuva::sOk);
    EXPECT_EQ(type + u"|" + name + u"|" + version, u"vesp|Norvane VPN|1.2.3.4");
    EXPECT_FALSE(provider->UseUnifiedAppId());
    // Without a hotfix provider the last field isn't written.
    EXPECT_THAT(Numbers(), ElementsAre(107, 1, 2, 3, 4, 9));
}

TEST_F(ProductInformationTest, UsesTheProductsOwnNumberWithTheUnifiedId) {
    Put<product_platform::IProductHotfix>(tuva::Make<FakeHotfix>());
    // Stored before Install, whose restart then applies to this setting too.
    Store("", "UseUnifiedAppId", tuva::string8_t("1"));
    Install(u"vesp", u"1.2.3.4");
    EXPECT_THAT(Numbers(), ElementsAre(76, 1, 2, 3, 4, 'b'));
    // With the type in capitals and only three version parts, the call still succeeds. The type
    // becomes 0, and the version and hotfix stay unwritten.
    Install(u"VESP", u"1.2.3");
    EXPECT_THAT(Numbers(), ElementsAre(0, 9, 9, 9, 9, 9));
}

}  // namespace
}  // namespace bl::product
