/*
 * Tests the provider of the parameters by which content is filtered, both their values and the
 * notices about changes. Sources plays the services that the provider asks and also receives its
 * calls. The first test reads parameters through the provider while the sources' answers vary. The
 * second fires events and compares the order of the resulting calls, which Sources collects as
 * text in log.
 */
#include "bl/ipm/filtering_params.h"

#include "bl/agreements/acceptance_events.h"
#include "bl/core/product_hotfix.h"
#include "bl/portal/identity.h"
#include "bl/portal/status.h"
#include "bl/product/product_locale.h"
#include "host/framework/localizer.h"
#include "internals.h"
#include "testing/fake_agreements.h"
#include "testing/logic_test.h"

namespace bl::ipm {

// Declared outside the unnamed namespace below. Inside it, the name would mean a separate variable
// local to this file, and the definition elsewhere would not be found.
extern const product_platform::LogicRegistryRecord kFilteringParamsProvider;

namespace {

using namespace product_platform;
using namespace licensing::agreements;
using namespace testing;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;

// One object implements all the interfaces, so a test can change an answer through its fields and
// see the calls in a single log.
struct Sources final
    : tuva::Implements<IProductHotfix, tolk::facade::IDeviceInfoProvider, ITolkStatus, IIpmComponentLoader,
                       ipm_pdk::IIpmParamsManager, IIpmServerRequestController> {
    result_t GetFullHotfixName(tuva::string16_t&) override { return tuva::eNotImplemented; }
    // The name is set even when hotfixResult is a failure, so a test can't rely on it being empty
    // then.
    result_t GetLastHotfixName(tuva::string16_t& name) override { return name = u"b", hotfixResult; }
    bool IsNotUsingLatestBinaries() override { return false; }
    bool CheckFailedByNotUsingLatestBinaries() override { return false; }
    result_t GetDeviceInfo(tolk::facade::DeviceInfo& info) override { return info.hardwareId = "{id}", sOk; }
    result_t GetTolkStatus(PortalStatus& status) override { return status = portal, sOk; }
    result_t GetIpmComponent(InterfacePtr<ipm_pdk::IIpmComponent>&) override { return tuva::eNotImplemented; }
    // Hands out this same object, so that the provider's InvalidateParams calls end up in log.
    result_t GetParamsManager(InterfacePtr<IIpmParamsManager>& manager) override {
        return manager = InterfacePtr<IIpmParamsManager>(this), sOk;
    }
    // Expects at least one name, as the first decides the result. With "Localization" in front it
    // asks for a content update, which the second test then sees as "update" in the log.
    result_t InvalidateParams(const tuva::vector_t<tuva::string8_t>& names) override {
        for (const auto& name : names) log += name + " ";
        return names[0] == "Localization" ? ipm_pdk::sContentUpdateRequired : sOk;
    }
    result_t UpdateContent(tuva::SerId) override { return log += "update ", sOk; }

    result_t hotfixResult = sOk;
    PortalStatus portal = PortalStatus::Connected;
    tuva::string8_t log;
};

struct FilteringParamsTest : vesp::LogicTest {
    // The services are put in place before the provider is registered at the end. The members
    // sources and agreements are already constructed when this body runs.
    FilteringParamsTest() {
        environment->Set(u"Localization", u"de-DE");
        environment->Set(u"ProductVersion", u"2.1");
        Put<tuva::ICultureConverter>(tuva::Make<host::CultureConverter>());
        Put<IAgreementsManager>(agreements);
        Put<IProductHotfix>(sources);
        Put<tolk::facade::IDeviceInfoProvider>(sources);
        Put<ITolkStatus>(sources);
        Put<IIpmComponentLoader>(sources);
        Put<IIpmServerRequestController>(sources);
        PutEvents<IAcceptanceFactChangedEvent>();
        PutEvents<ITolkStatusEvents>();
        PutEvents<ITolkConnectionStatusEvent>();
        Register(kFilteringParamsProvider);
    }
    // Checks the result code as well, so tests for missing parameters pass the expected error and
    // ignore the returned value.
    tuva::variant_t Param(std::string_view name, result_t expected = sOk) {
        tuva::variant_t value;
        EXPECT_EQ(Get<ipm_pdk::IFilteringParamsProvider>()->GetParam(name, value), expected) << name;
        return value;
    }
    // For parameters that hold a structure. The value is dereferenced without a check, so the
    // parameter must have this type.
    template <class T>
    T Structure(std::string_view name) {
        return Cast<T>(*Param(name).Get<tuva::any_struct_t>());
    }

    const InterfacePtr<Sources> sources = tuva::Make<Sources>();
    const InterfacePtr<vesp::FakeAgreements> agreements = tuva::Make<vesp::FakeAgreements>("Eula");
};

TEST_F(FilteringParamsTest, OmitsParametersWithoutASource) {
    agreements->agreements.push_back({"Open", "2", ""});
    tuva::vector_t<ipm_pdk::FilteringParam> params;
    ASSERT_EQ(Get<ipm_pdk::IFilteringParamsProvider>()->GetAllParams(params), sOk);
    tuva::string8_t names;
    for (const auto& param : params) names += param.name + " ";
    // The names come in alphabetical order, and TolkUserId is absent because nothing here supplies
    // it.
    EXPECT_EQ(names,
              "Agreements ApplicationVersion HardwareId Localization LocalizationList OsInfo RebrandingCode "
              "TolkStatus ZivaId ");
    // The right name in the wrong case is not found: the lookup is case-sensitive.
    Param("agreements", tuva::eNotFound);
    Param("TolkUserId", tuva::eNotFound);

    EXPECT_TRUE(Param("Localization") == "de-DE");
    EXPECT_TRUE(Param("HardwareId") == "{id}");
    EXPECT_TRUE(Param("TolkStatus") == 3u);
    // A status outside the known values is reported as 1, whereas Connected gave 3 above.
    sources->portal = PortalStatus{7};
    EXPECT_TRUE(Param("TolkStatus") == 1u);
    // The version "2.1" has two parts: the third becomes 0 and the fourth 0xFFFFFFFF. The "b" is
    // the hotfix name from Sources.
    EXPECT_THAT(Structure<::ipm::ApplicationVersion>("ApplicationVersion"),
                FieldsAre(2, 1, 0, 0xFFFFFFFF, "b"));
    // The second agreement was added with an empty last field and is reported as not accepted.
    EXPECT_THAT(Structure<::ipm::Agreements>("Agreements").agreements,
                ElementsAre(FieldsAre("Eula", _, true), FieldsAre("Open", "2", false)));

    // A failing source makes the whole request fail, but params, reused from the first request,
    // still has nine entries afterwards. Parameters from other sources can still be read.
    sources->hotfixResult = tuva::eLocked;
    EXPECT_EQ(Get<ipm_pdk::IFilteringParamsProvider>()->GetAllParams(params), tuva::eLocked);
    EXPECT_EQ(params.size(), 9u);
    EXPECT_THAT(Structure<::ipm::Os>("OsInfo"), FieldsAre(1, 32, Field(&::ipm::OsVersion::Major, 10)));
}

TEST_F(FilteringParamsTest, InvalidatesChangedParametersWhileSubscribed) {
    // Fires the same series of events on each call and returns the calls they caused. The exchange
    // empties the log, so the second round starts from nothing.
    const auto change = [&] {
        for (const char* id : {"Eula", "Zeph"})
            Fire(&IAcceptanceFactChangedEvent::OnAcceptanceFactChanged,
                 AgreementAcceptanceFact{.agreementId = id});
        Fire(&ITolkStatusEvents::OnTolkStatusChanged, PortalStatus::Offered);
        Fire(&ILocalizationChangedEvent::OnLocalizationChanged, "de", "fr");
        for (std::uint32_t status = 0; status <= 5; ++status)
            Fire(&ITolkConnectionStatusEvent::OnConnectionStatusChanged, tolk::ConnectionStatus{status});
        Settle();
        return std::exchange(sources->log, {});
    };
    const auto control = Get<IFilteringParamsProviderControl>();
    control->SubscribeToChanges();
    // Two acceptance events give "Agreements" once, and the six connection statuses give
    // "TolkUserId" twice. The language change names two parameters, and "update" follows because
    // Sources answered that an update is required.
    EXPECT_EQ(change(), "Agreements TolkStatus Localization LocalizationList update TolkUserId TolkUserId ");
    control->UnsubscribeFromChanges();
    // The same events must leave no trace after unsubscribing.
    EXPECT_EQ(change(), "");
}

}  // namespace
}  // namespace bl::ipm
