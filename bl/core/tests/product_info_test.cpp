#include "bl/core/product_info.h"

#include <gtest/gtest.h>

#include "bl/core/product_id.h"
#include "tuva/exception.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/registry.h"

namespace product_info {
namespace {

constexpr char16_t kBesideTheModule[] = u"C:\\Program Files\\Product\\product_info.dll";
constexpr char16_t kEnvironment[] = u"HKLM\\Software\\NorvaneLab\\QMX21.26\\environment";

template <char Mark>
tuva::result_t Fill(ProductVersionInfo* info) {
    if (info->size != sizeof(ProductVersionInfo)) return tuva::eInvalidSize;
    info->productId = tuva::string16_t(1, Mark);
    return tuva::sOk;
}

struct ProductInfoTest : testing::Test {
    void AddLibrary(std::u16string_view path, std::vector<winapi::Export> exports) {
        machine.files().Write(path, winapi::MakeImageFile({}));
        machine.modules().Add(path, std::move(exports));
    }
    winapi::Machine machine;
};

TEST_F(ProductInfoTest, UsesDefaultsWithoutTheLibrary) {
    const ProductInfo& info = GetProductInfo();
    EXPECT_EQ(info.productRegistryKey, u"Software\\NorvaneLab\\QMX21.26");
    EXPECT_EQ(tuva::FormatGuid(info.productGuid), tuva::string8_t("C49D2F18-96EB-4A07-B35C-0D81F7A2E6B9"));
    EXPECT_EQ(&GetProductInfo(), &info);
}

TEST_F(ProductInfoTest, PrefersTheLibraryBesideTheModule) {
    AddLibrary(u"C:\\Windows\\System32\\product_info.dll", {{"GetProductVersionInfo2", &Fill<'c'>}});
    AddLibrary(kBesideTheModule, {{"GetProductVersionInfo2", &Fill<'m'>}});
    EXPECT_EQ(GetProductInfo().productId, u"m");
}

TEST_F(ProductInfoTest, FindsTheLibraryInTheSystemFolder) {
    AddLibrary(u"C:\\Windows\\System32\\product_info.dll", {{"GetProductVersionInfo2", &Fill<'c'>}});
    EXPECT_EQ(GetProductInfo().productId, u"c");
}

TEST_F(ProductInfoTest, AsksTheLibraryAgainAfterAFailure) {
    AddLibrary(kBesideTheModule, {{"GetProductVersionInfo2", &Fill<'m'>}});
    machine.Fail("GetProcAddress", {.error = 127, .about = "GetProductVersionInfo2"});
    EXPECT_THROW(GetProductInfo(), tuva::CheckResultFailedException);
    EXPECT_EQ(GetProductInfo().productId, u"m");
}

TEST_F(ProductInfoTest, ExpandsReferencesInEnvironmentTexts) {
    for (const auto& [name, value] : std::initializer_list<std::pair<const char16_t*, const char16_t*>>{
             {u"Root", u"C:\\Dir\\"}, {u"Data", u"%Root%data"}, {u"Tail", u"\\tail"}, {u"A", u"%A%"}})
        machine.registry().SetText(kEnvironment, name, value);
    struct Case {
        const char16_t *text, *expanded;
        bool references;
    };
    for (const Case& c : {Case{u"%Root%\\file", u"C:\\Dir\\file", true},
                          Case{u"%Data%\\%Tail%", u"C:\\Dir\\data\\tail", true},
                          Case{u"%Unknown%x", u"x", true}, Case{u"%windir%\\%A%", u"", true},
                          Case{u"50%", u"50%", false}, Case{u"%windir%\\x", u"C:\\Windows\\x", true}}) {
        tuva::string16_t expanded;
        EXPECT_EQ(GetProductInfo().ExpandEnvironmentStrings(c.text, expanded), c.references);
        EXPECT_EQ(expanded, c.expanded);
    }
    EXPECT_EQ(GetProductInfo().GetEnvironmentString(u"Tail"), u"\\tail");
    EXPECT_EQ(GetProductInfo().GetEnvironmentString("%Data%"), u"C:\\Dir\\data");
    EXPECT_EQ(product_platform::GetCurrentProductId(), product_platform::ProductId::Undefined);
    machine.registry().SetText(kEnvironment, u"ProductType", u"vesp");
    EXPECT_EQ(product_platform::GetCurrentProductId(), product_platform::ProductId::Vesp);
}

}  // namespace
}  // namespace product_info
