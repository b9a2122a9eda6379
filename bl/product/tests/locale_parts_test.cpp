/*
 * Checks how a locale is split into language, script, region and variant, given as text or read
 * from the locale manager. Text that doesn't fit the pattern is kept whole as the language, but an
 * empty text throws.
 */
#include "bl/product/locale_parts.h"

#include "bl/product/product_locale.h"
#include "testing/logic_test.h"

namespace product_platform {
namespace {

using tuva::result_t;

// The bars show which part is empty: "es||419|" has a region but no script.
std::string Joined(const LocaleParts& parts) {
    return std::string(parts.language + "|" + parts.script + "|" + parts.region + "|" + parts.variant);
}

TEST(LocalePartsTest, SplitsOnlyWellFormedLocales) {
    EXPECT_EQ(Joined(LocaleParts("de")), "de|||");
    EXPECT_EQ(Joined(LocaleParts("zh-Hans")), "zh|Hans||");
    EXPECT_EQ(Joined(LocaleParts("es-419")), "es||419|");
    EXPECT_EQ(Joined(LocaleParts("sr-Latn-RS-x1")), "sr|Latn|RS|x1");
    for (const std::string odd :
         {"EN-US", "en-us", "en-", "en-US-", "en-Latn-x1", "en-US-X", "en-US-a-b", "fil-PH"})
        EXPECT_EQ(Joined(LocaleParts(odd)), odd + "|||");
    // A parser that recursed for each character would exhaust the stack here.
    EXPECT_EQ(LocaleParts("en-US-" + std::string(1'000'000, 'a')).variant.size(), 1'000'000);
    EXPECT_THROW(LocaleParts(""), tuva::CheckFailedException);
}

using ProductLocalePartsTest = vesp::LogicTest;

TEST_F(ProductLocalePartsTest, ReadsTheLocaleFromTheLocaleManager) {
    struct Manager final : tuva::Implements<IProductLocaleManager> {
        result_t GetLocale(tuva::string8_t& locale) override { return locale = "pt-BR", result; }
        result_t GetLocalizationList(tuva::vector_t<tuva::string8_t>&) override { return tuva::sOk; }
        bool IsAutoLocalizationDisabled() override { return false; }
        result_t result = tuva::sOk;
    };
    // No manager is registered yet.
    EXPECT_THROW(LocaleParts{locator.get()}, tuva::CheckResultFailedException);
    const auto manager = tuva::Make<Manager>();
    Put<IProductLocaleManager>(manager);
    EXPECT_EQ(Joined(LocaleParts(locator.get())), "pt||BR|");
    // The manager still fills in "pt-BR", so only its result can cause the exception.
    manager->result = tuva::eNotFound;
    EXPECT_THROW(LocaleParts{locator.get()}, tuva::CheckResultFailedException);
}

}  // namespace
}  // namespace product_platform
