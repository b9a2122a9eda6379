#include "bl/core/product_info.h"
#include "bl/features/feature_flags.h"
#include "bl/portal/registration.h"
#include "portal_fixture.h"
#include "tuva/host/power.h"
#include "tuva/host/ui_statistics.h"
#include "winapi/machine/registry.h"

namespace bl::portal {
namespace {

struct Services final : tuva::Implements<ITolkControl, ITolkEntrySource, IUiStatisticsSender, IFeatureFlags> {
    MOCK_METHOD(result_t, Resume, (), (override));
    MOCK_METHOD(result_t, Pause, (), (override));
    MOCK_METHOD(result_t, GetEntries, (tuva::vector_t<TolkSourceEntry>&), (override));
    MOCK_METHOD(result_t, SendEvent, (std::string_view), (override));
    MOCK_METHOD(result_t, SendEvent, (std::string_view, std::uint8_t, std::uint8_t), (override));
    MOCK_METHOD(result_t, IsFeatureEnabled, (std::string_view), (override));
    MOCK_METHOD(result_t, GetFeatureValue, (std::string_view, tuva::string8_t&), (override));
};

struct TolkTest : PortalTest {
    TolkTest() {
        Put<ITolkControl>(services);
        Put<ITolkEntrySource>(services);
        Put<IUiStatisticsSender>(services);
        Put<IFeatureFlags>(services);
        PutEvents<ITolkOwnerIdChangedEvent>();
        PutEvents<ITolkInfrastructureUnavailableEvent>();
        PutEvents<tuva::ISystemPowerEvents>();
        Register(kMyAccountInfoProvider);
        Register(kTolkLogic);
        Create(kTolkLogic);
    }
    const InterfacePtr<Services> services = Make<Services>();
};

TEST_F(TolkTest, StartsTheClientOnceAndNotDuringTheStop) {
    const auto tolk = Get<ITolk>();
    ConnectionStatus status{};
    client->status = ConnectionStatus::Registered;
    EXPECT_CALL(*client, Start).WillOnce(Return(tuva::eAccessDenied)).WillOnce(Return(tuva::sOk));
    EXPECT_EQ(tolk->GetConnectionStatus(status), tuva::eAccessDenied);
    EXPECT_EQ(tolk->GetConnectionStatus(status), tuva::sOk);
    EXPECT_EQ(status, ConnectionStatus::Registered);

    tuva::string8_t userId;
    EXPECT_CALL(*client, GetUserId(Ref(userId))).WillOnce(Return(tuva::eNotReady));
    EXPECT_EQ(tolk->GetUserId(userId), tuva::eNotReady);
    tuva::string16_t token;
    EXPECT_EQ(tolk->GetAuthToken(token), tuva::eNotImplemented);

    stopping = true;
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(tolk->GetUserId(userId), tuva::eInvalidState);
    TolkSettings settings{.ssoUrl = u"as it was"};
    EXPECT_EQ(Get<ITolkSettings>()->GetSettings(settings), tuva::sOk);
    EXPECT_EQ(settings.ssoUrl, u"as it was");
}

TEST_F(TolkTest, ChoosesTheSingleSignOnMethodByFlag) {
    EXPECT_CALL(*client, Start);
    client->settings.applicationId = 28;
    TolkSettings settings;
    const auto read = [&](result_t flag) {
        EXPECT_CALL(*services, IsFeatureEnabled("bl.OpenIdSingleSignOn")).WillOnce(Return(flag));
        EXPECT_EQ(Get<ITolkSettings>()->GetSettings(settings), tuva::sOk);
        return std::tuple(settings.ssoUrl, settings.ssoClientId, settings.ssoState);
    };
    EXPECT_THAT(read(tuva::sOk), FieldsAre(u"https://uis.norvane.example/connect/authorize", u"Z4W", u""));
    EXPECT_EQ(settings.facade.applicationId, 28);

    const tuva::string16_t key =
        u"HKLM\\" + product_info::GetProductInfo().GetProductEnvironmentRegistryPath();
    machine.registry().SetText(key, u"ProductType", u"vesp");
    environment->Set(u"TolkUseTestUrls", u"1");
    environment->Set(u"TolkSsoOpenIdState", u"state");
    EXPECT_THAT(read(tuva::sOk),
                FieldsAre(u"https://beta.uis.norvane.example/connect/authorize", u"VESPWIN", u"state"));
    EXPECT_THAT(read(tuva::sFalse), FieldsAre(u"https://uis.norvane.example/passive", u"", u""));

    client->readResult = tuva::eNotReady;
    EXPECT_EQ(Get<ITolkSettings>()->GetSettings(settings), tuva::eNotReady);
}

TEST_F(TolkTest, AppendsOnlyEntriesOfOneKind) {
    const tuva::vector_t<TolkSourceEntry> all{{5, u"b", "2"}, {4, u"x", "0"}, {5, u"a", "1"}};
    EXPECT_CALL(*services, GetEntries)
        .WillOnce(DoAll(SetArgReferee<0>(all), Return(tuva::sOk)))
        .WillOnce(Return(tuva::eNotReady));
    tuva::vector_t<TolkEntry> entries{{u"mine", ""}};
    EXPECT_EQ(Get<ITolkEntryList>()->GetEntries(entries), tuva::sOk);
    EXPECT_EQ(Get<ITolkEntryList>()->GetEntries(entries), tuva::eNotReady);
    EXPECT_THAT(entries, ElementsAre(FieldsAre(u"mine", ""), FieldsAre(u"b", "2"), FieldsAre(u"a", "1")));
}

TEST_F(TolkTest, ReturnsTheApplicationId) {
    tuva::string16_t text;
    EXPECT_EQ(Get<ITolkApplicationId>()->GetApplicationId(text), tuva::sOk);
    EXPECT_EQ(text, u"28");
    environment->Set(u"ProductType", u"morsk");
    EXPECT_EQ(Get<ITolkApplicationId>()->GetApplicationId(text), tuva::eNotFound);
    EXPECT_EQ(text, u"");

    product->unified = true;
    PortalApplicationId id{};
    EXPECT_EQ(Get<ITolkRegistration>()->GetApplicationId(id), tuva::sOk);
    EXPECT_EQ(id, PortalApplicationId{42});
}

TEST_F(TolkTest, UpdatesTheLoginWhenTheAccountChanges) {
    EXPECT_CALL(*client, Start);
    const auto account = Get<IMyAccountInfoProvider>();
    EXPECT_EQ(account->SetMyAccountLoginIfEmpty(u"first"), tuva::sOk);
    EXPECT_EQ(account->SetMyAccountLoginIfEmpty(u"second"), tuva::sFalse);
    Become(ConnectionStatus::Connected);  // without a login
    client->login = u"ann";
    Become(ConnectionStatus::Connecting);
    EXPECT_EQ(state->state.accountLogin, u"first");

    Become(ConnectionStatus::Connected);
    Become(ConnectionStatus::Unregistered);
    EXPECT_EQ(state->state.accountLogin, u"ann");
    Fire(&ITolkOwnerIdChangedEvent::OnOwnerIdChanged, u"owner");
    tuva::string16_t login;
    EXPECT_EQ(account->GetMyAccountLogin(login), tuva::sOk);
    EXPECT_EQ(login, u"owner");
}

TEST_F(TolkTest, ReportsAccountActivations) {
    EXPECT_CALL(*services, SendEvent("HUX.TOLK.Account.Activated"));
    for (const bool activated : {false, true}) Fire(&ITolkRegistrationEvents::OnRegistered, activated);
}

TEST_F(TolkTest, PausesTheClientWhileTheMachineSleeps) {
    const InSequence inOrder;
    EXPECT_CALL(*services, Pause).WillOnce(Return(tuva::eNotReady));
    EXPECT_CALL(*services, Resume);
    Fire(&tuva::ISystemPowerEvents::OnSystemSuspending);
    Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp);
    Settle();
    EXPECT_THAT(Traces(), AllOf(HasSubstr("Failed processing tolk, mode(pause) res=0x80000063"),
                                HasSubstr("TOLK has been successfully resumed")));
}

}  // namespace
}  // namespace bl::portal
