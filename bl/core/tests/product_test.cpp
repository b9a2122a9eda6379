#include <gmock/gmock.h>

#include "bl/core/product_features.h"
#include "bl/core/product_id.h"
#include "bl/core/ui_session_id.h"
#include "tuva/testing.h"

namespace product_platform {
namespace {

using tuva::result_t;

TEST(ProductIdTest, FindsAProductByEitherCode) {
    for (const auto& [code, id] : {std::pair{u"vesp", ProductId::Vesp},
                                   {u"velm", ProductId::Velm},
                                   {u"morsk", ProductId::Velm},
                                   {u"HUX", ProductId::Undefined}})
        EXPECT_EQ(ProductIdFromProductType(code), id);
    EXPECT_EQ(ProductTypeFromProductId(ProductId::Velm), "velm");
    EXPECT_THROW(ProductTypeFromProductId(ProductId{16}), tuva::CheckResultFailedException);
}

class Features : public tuva::Implements<IProductFeatureProvider> {
public:
    using Text = std::string_view;
    using Texts = tuva::vector_t<tuva::string8_t>;
    MOCK_METHOD(result_t, HasFeature, (Text, bool&), (override));
    MOCK_METHOD(result_t, GetFeatureState, (Text, FeatureState&), (override));
    MOCK_METHOD(result_t, GetFeatureStatus, (Text, FeatureStatus&), (override));
    MOCK_METHOD(result_t, GetFeatureStates, (const Texts&, tuva::vector_t<FeatureState>&), (override));
    MOCK_METHOD(result_t, GetFeatureStatuses, (const Texts&, tuva::vector_t<FeatureStatus>&), (override));
    MOCK_METHOD(result_t, GetFeatures, (Texts&), (override));
    MOCK_METHOD(result_t, HasBlockReason, (Text, Text, bool&), (override));
    MOCK_METHOD(result_t, IsFeatureAvailable, (Text, Text, bool&), (override));
};

TEST(ProductFeaturesTest, TreatsFeaturesAsDisabledUnlessKnownToBeEnabled) {
    const auto features = tuva::Make<testing::NiceMock<Features>>();
    ON_CALL(*features, GetFeatureState).WillByDefault([](std::string_view name, FeatureState& state) {
        state = name == "Blocked" ? FeatureState::Blocked : FeatureState::Enabled;
        return name == "Failing" ? tuva::eUnexpected : tuva::sOk;
    });
    const auto locator = tuva::Make<tuva::testing::Locator>();
    EXPECT_FALSE(IsProductFeatureEnabled(*locator, "KillSwitch"));
    EXPECT_FALSE(IsProductFeatureEnabled(nullptr, "KillSwitch"));
    locator->Add(tuva::InterfacePtr<IProductFeatureProvider>(features));
    EXPECT_TRUE(IsProductFeatureEnabled(*locator, "KillSwitch"));
    EXPECT_FALSE(IsProductFeatureEnabled(*locator, "Blocked"));
    EXPECT_FALSE(IsProductFeatureEnabled(*locator, "Failing"));
}

TEST(UiSessionIdTest, TracesSpecialIdsByName) {
    EXPECT_EQ(tuva::testing::Traced([](auto& out) {
                  out << UiSessionId::Any << " " << UiSessionId::Invalid << " " << UiSessionId{5};
              }),
              "any invalid 5");
}

}  // namespace
}  // namespace product_platform
