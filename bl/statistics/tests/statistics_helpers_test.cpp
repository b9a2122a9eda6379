#include "bl/statistics/ipm_technical_usage.h"
#include "bl/statistics/statistics_product_info.h"
#include "fake_product.h"
#include "testing/logic_test.h"
#include "tuva/text.h"

namespace bl::statistics {
namespace {

using namespace tuva;
using StatisticsHelpersTest = vesp::LogicTest;

TEST_F(StatisticsHelpersTest, KeepsTheLastLanguageWhenUpdatingProductInfoFails) {
    StatisticsProductInfo info(*locator);
    EXPECT_TRUE(Failed(info.Initialise()));
    const auto product = Make<FakeProduct>();
    Put<product_platform::IBinaryMachineId>(product);
    Put<IProductLocaleManager>(product);
    EXPECT_EQ(info.Initialise(), sOk);
    EXPECT_THAT(info.Get(), ::testing::FieldsAre(u"10.0.19045", u"", Guid{7}, "en-US"));

    for (const char* locale : {"de", ""}) {
        product->locale = locale;
        EXPECT_EQ(info.UpdateDynamicData(), sOk);
        EXPECT_EQ(info.Get().localization, "de");
    }
    EXPECT_THAT(Traces(), ::testing::HasSubstr("stat\tFailed to update dynamic product info"));
}

struct FakeControl final : Implements<product_platform::IStructuredFeatureUsageControl> {
    result_t AddData(std::u16string_view source, std::u16string_view action, anydescrptr_t data) override {
        calls += text::Utf16ToUtf8(source) + " " + text::Utf16ToUtf8(action) + " " +
                 static_cast<const IpmStatisticRecord*>(data.object)->contentId + ";";
        return sOk;
    }
    result_t Finish() override { return calls += "flush;", sOk; }
    string8_t calls;
};

TEST_F(StatisticsHelpersTest, PassesMessageActionsToTheControlAsynchronously) {
    EXPECT_EQ(IpmTechnicalUsage(nullptr, context->threadPool).Add(u"Toast", {}), sFalse);
    const auto control = Make<FakeControl>();
    EXPECT_EQ(IpmTechnicalUsage(control, context->threadPool).Add(u"Toast", {"Ready", "c1"}), sOk);
    Settle();
    EXPECT_EQ(control->calls, "Toast Action c1;flush;");
}

}  // namespace
}  // namespace bl::statistics
