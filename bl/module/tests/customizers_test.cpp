/*
 * Checks which setup calls the customizers make on newly created logics, and with which arguments.
 * For each class id, a fake logic takes the place of the real one and is a mock of its interface
 * at the same time. The fixture registers the fake, installs the customizers and then creates it.
 * The fake sets its expectations in its own constructor, so they are in place before a customizer
 * can reach the object.
 */
#include "customizers.h"

#include "bl/commerce/acquisition_offers.h"
#include "bl/network/cost_aware_networking.h"
#include "bl/partner/compatible_products.h"
#include "bl/portal/registration.h"
#include "bl/system/connected_standby.h"
#include "bl/system/memory_manager.h"
#include "bl/system/os_upgrade.h"
#include "bl/system/restore_drivers.h"
#include "bl/updater/auto_update.h"
#include "bl/updater/components_updater.h"
#include "testing/logic_test.h"

namespace bl::module {
namespace {

using namespace product_platform;
using testing::ElementsAre;
using testing::FieldsAre;
using tuva::result_t;
using tuva::vector_t;
using Texts = vector_t<tuva::string16_t>;

// The mocks are plain interface implementations without a class id. FakeLogic adds the id and the
// logic base, so the object that is customized is also the one that records the calls.
struct AutoUpdate : IAutoUpdateInfo {
    MOCK_METHOD(result_t, GetSuccessPeriod, (std::uint32_t&), (override));
    MOCK_METHOD(result_t, GetFailurePeriod, (std::uint32_t&), (override));
    MOCK_METHOD(result_t, IsIdleUpdateNeeded, (), (override));
    MOCK_METHOD(result_t, IsUpdateAuto, (bool&), (override));
    MOCK_METHOD(result_t, SetHandlesReducedBases, (bool), (override));
};
struct Components : IComponentsUpdaterSetup {
    MOCK_METHOD(result_t, SetProductComponents, (const Texts&), (override));
    MOCK_METHOD(result_t, SetAlwaysIncludedProfiles, (const vector_t<const char*>&), (override));
    MOCK_METHOD(result_t, SetAlwaysUpdateComponents, (const Texts&), (override));
    MOCK_METHOD(result_t, SetFilters, (std::u16string_view), (override));
};
struct Products : ICompatibleProductsConfiguration {
    MOCK_METHOD(result_t, SetSupportedProducts, (const vector_t<SupportedProduct>&), (override));
    MOCK_METHOD(result_t, SetMinimalVersion, (std::uint16_t), (override));
};
struct Registration : ITolkRegistration {
    MOCK_METHOD(result_t, AddRegistrationProduct, (PortalApplicationId), (override));
    MOCK_METHOD(result_t, GetRegistrationProducts, (vector_t<PortalApplicationId>&), (override));
    MOCK_METHOD(result_t, GetApplicationId, (PortalApplicationId&), (override));
};
struct Memory : IMemoryManager {
    MOCK_METHOD(result_t, PerformWarmup, (bool), (override));
    MOCK_METHOD(result_t, SetPeriodicTrimInterval, (std::uint32_t, bool), (override));
};
struct Standby : IConnectedStandby {
    MOCK_METHOD(result_t, SetTaskRules, (const vector_t<TaskRule>&), (override));
};
struct Toasts : ITolkAutomaticRegistrationNotificationsSettings {
    MOCK_METHOD(result_t, SetToastDisplayMode, (BalloonDisplayMode), (override));
    MOCK_METHOD(result_t, SetReportMode, (bool), (override));
};
struct Upgrade : IOsUpgradeSetup {
    MOCK_METHOD(result_t, EnableSystemAuditReport, (bool), (override));
};
struct Metered : ICostAwareNetworking {
    MOCK_METHOD(result_t, SetSuppressedTasks, (const vector_t<TaskRule>&), (override));
    MOCK_METHOD(PaidStatus, GetPaidStatus, (), (override));
};
struct Drivers : IRestoreDrivers {
    MOCK_METHOD(result_t, SetDrivers, (vector_t<DriverEntry>&), (override));
};
struct Offers : IAcquisitionOfferConfigurator {
    MOCK_METHOD(result_t, SetPurchaseLinkParameter, (std::u16string_view), (override));
    MOCK_METHOD(result_t, SetRenewalLinkParameter, (std::u16string_view), (override));
};

// The class id is a template parameter because it decides which customizer applies. It also gives
// each combination of id and mock its own static `expect`.
template <std::uint32_t Class, class Mock>
struct FakeLogic final : Logic<FakeLogic<Class, Mock>, Answers<Mock>> {
    static constexpr tuva::ClassId kClassId{Class};
    static constexpr char kName[] = "Fake";
    // The constructor only receives a Context, so the expectations come in through this static
    // pointer. It must be set before an object is created, as the constructor calls it without a
    // null check. A plain function pointer accepts only lambdas without captures.
    static inline void (*expect)(Mock&) = nullptr;

    explicit FakeLogic(LogicBase::Context context) : FakeLogic::Logic(std::move(context)) { expect(*this); }
};

struct CustomizersTest : vesp::LogicTest {
    // Creates a fake logic of this class that expects these calls in this order.
    template <std::uint32_t Class, class Mock>
    void Expect(void (*calls)(Mock&)) {
        // Static storage keeps the record alive after Expect returns.
        static constexpr auto kRecord = LogicRegistryRecord::Of<FakeLogic<Class, Mock>>();
        FakeLogic<Class, Mock>::expect = calls;
        Register(kRecord);
        // The customizers have to be installed before Create, as the test covers setup at
        // creation.
        SetCustomizers(container(), *context->container);
        // Orders the expectations that are set while this object lives. They are set inside
        // Create, by the constructor of the fake, so this line must come before that call.
        const testing::InSequence inOrder;
        Create(kRecord);
    }
};

TEST_F(CustomizersTest, SetsUpLogicsWhenTheyAreCreated) {
    // An EXPECT_CALL without Times demands exactly one call, here and below.
    Expect<0x288A7440, AutoUpdate>([](auto& logic) { EXPECT_CALL(logic, SetHandlesReducedBases(false)); });
    // Compares the whole list, so the order of the two names counts, too.
    Expect<0x215A12B3, Components>(
        [](auto& logic) { EXPECT_CALL(logic, SetProductComponents(Texts{u"DOV21NTR", u"DOV21"})); });
    Expect<0x2A371E5C, Products>([](auto& logic) {
        const auto is = [](std::uint32_t id, std::uint32_t kind) {
            return FieldsAre(vx_product::id{id}, ProductId{kind});
        };
        // ElementsAre checks number and order: exactly these four pairs must arrive, starting with
        // id 0 and kind 2.
        EXPECT_CALL(logic, SetSupportedProducts(ElementsAre(is(0, 2), is(0, 3), is(4, 8), is(7, 4))));
        EXPECT_CALL(logic, SetMinimalVersion(19));
    });
    Expect<0x9D37EA75, Registration>([](auto& logic) {
        // Each pass adds one expectation to the sequence, so 2 must be registered before 1, and 42
        // last.
        for (const std::uint32_t id : {2, 1, 17, 27, 29, 42})
            EXPECT_CALL(logic, AddRegistrationProduct(PortalApplicationId{id}));
    });
    Expect<0xC28C7F89, Memory>([](auto& logic) {
        EXPECT_CALL(logic, PerformWarmup(false));
        EXPECT_CALL(logic, SetPeriodicTrimInterval(3600000, false));
    });
    Expect<0xFB0F83BD, Standby>(
        [](auto& logic) { EXPECT_CALL(logic, SetTaskRules(ElementsAre(FieldsAre("updater", 3, 7)))); });
    Expect<0x0EA46CF0, Toasts>(
        [](auto& logic) { EXPECT_CALL(logic, SetToastDisplayMode(BalloonDisplayMode{1})); });
    Expect<0x0D9520ED, Upgrade>([](auto& logic) { EXPECT_CALL(logic, EnableSystemAuditReport(true)); });
    // The call must come even though its list is empty.
    Expect<0xF843FA8E, Metered>(
        [](auto& logic) { EXPECT_CALL(logic, SetSuppressedTasks(testing::IsEmpty())); });
    Expect<0x0E23B064, Drivers>([](auto& logic) {
        EXPECT_CALL(logic, SetDrivers(ElementsAre(FieldsAre(u"vxtun", u"root\\vxtun"))));
    });
    // The texts must arrive with their percent signs, not expanded.
    Expect<0xC024E33D, Offers>([](auto& logic) {
        EXPECT_CALL(logic, SetPurchaseLinkParameter(testing::Eq(u"%LicBuyLumoLinkSpecified%")));
        EXPECT_CALL(logic, SetRenewalLinkParameter(testing::Eq(u"%LicRenewLumoLinkSpecified%")));
    });
}

}  // namespace
}  // namespace bl::module
