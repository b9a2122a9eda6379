/*
 * Checks how GetServiceSettings reads a typed record by service name. The locator supplies a
 * mocked manager that knows a single name and hands out an UpdaterSettings in an any_struct_t. The
 * test goes from a locator without a manager to an unknown name, a matching read, and a read into
 * the wrong type, so each step has one cause for its result.
 */
#include "tuva/host/service_settings.h"

#include <gmock/gmock.h>

#include "tuva/testing.h"

namespace tuva {
namespace {

struct UpdaterSettings {
    string8_t region;
    TUVA_RECORD(UpdaterSettings, 0x01, region)
};
// Serves only as the wrong type: the manager never returns it, so reading into it must fail.
struct OtherSettings {
    bool on = false;
    TUVA_RECORD(OtherSettings, 0x02, on)
};

class ServiceManager : public Implements<IServiceManager> {
public:
    using Text = std::u16string_view;
    MOCK_METHOD(result_t, GetServiceSettings, (Text, any_struct_t&), (override));
    MOCK_METHOD(result_t, SetServiceSettings, (Text, const any_struct_t&), (override));
    MOCK_METHOD(result_t, GetServiceList, (vector_t<string16_t>&), (override));
    MOCK_METHOD(result_t, GetServiceSettings2, (ClassId, any_struct_t&, std::uint32_t&), (override));
    MOCK_METHOD(result_t, UpdateServiceSettings, (ClassId, std::uint32_t, ISettingsModifier*, std::uint32_t&),
                (override));
    MOCK_METHOD(result_t, TryUpdateServiceSettings,
                (ClassId, std::uint32_t, const any_struct_t&, std::uint32_t), (override));
    MOCK_METHOD(result_t, GetServiceConfig, (Text, any_struct_t&), (override));
    MOCK_METHOD(result_t, CreateTransaction, (InterfacePtr<ISettingsTransaction>&), (override));
    MOCK_METHOD(result_t, FlushSettings, (), (override));
};

TEST(ServiceSettingsTest, ReadsSettingsOnlyIfTheyHaveTheExpectedType) {
    // NiceMock suppresses gMock's warnings about calls without an EXPECT_CALL, as the test sets
    // only a default action.
    const auto manager = Make<::testing::NiceMock<ServiceManager>>();
    ON_CALL(*manager, GetServiceSettings).WillByDefault([](std::u16string_view name, any_struct_t& settings) {
        if (name != u"Updater") return eNotFound;
        settings = any_struct_t(UpdaterSettings{"eu"});
        return sOk;
    });
    const auto locator = Make<testing::Locator>();
    UpdaterSettings settings{"none"};
    // The name is one that the manager knows, so this failure comes from the missing manager
    // alone.
    EXPECT_EQ(GetServiceSettings(*locator, u"Updater", settings), eNotFound);
    locator->Add(InterfacePtr<IServiceManager>(manager));
    EXPECT_EQ(GetServiceSettings(*locator, u"Unknown", settings), eNotFound);
    // A failed read must leave the caller's record as it was.
    EXPECT_EQ(settings.region, "none");
    EXPECT_EQ(GetServiceSettings(*locator, u"Updater", settings), sOk);
    EXPECT_EQ(settings.region, "eu");
    OtherSettings other;
    // The manager itself returns sOk here. The error arises because the any_struct_t holds
    // UpdaterSettings, not OtherSettings.
    EXPECT_EQ(GetServiceSettings(*locator, u"Updater", other), eInvalidArgument);
}

}  // namespace
}  // namespace tuva
