#include "bl/partner/other_product_registration.h"

#include "bl/core/lifecycle.h"
#include "bl/partner/other_product_connected.h"
#include "bl/portal/registration.h"
#include "testing/fake_portal.h"
#include "testing/fake_product_sync_data.h"
#include "testing/logic_test.h"

namespace bl::partner {

using namespace product_platform;
extern const LogicRegistryRecord kTolkVespOtherProductRegistration;

namespace {

using namespace testing;
using tolk::ConnectionStatus;
using tuva::InterfacePtr;
using tuva::Make;
using tuva::result_t;
using Id = PortalApplicationId;

struct OtherProducts final
    : tuva::Implements<ITolkRegistration, IOtherProductCredentialsProvider, IHuxVespIntegrationPolicy,
                       ITolkVespOtherProductRegistrationEvents> {
    result_t GetRegistrationProducts(tuva::vector_t<Id>& out) override { return out = products, tuva::sOk; }
    result_t GetCredentials(tuva::vector_t<OtherProductCredentials>& out) override {
        return out = credentials, tuva::sOk;
    }
    bool IsIntegrationUnsupported() override { return unsupported; }
    result_t OnCompatibleProductFound(std::u16string_view account) override {
        return offered = account, tuva::sOk;
    }
    MOCK_METHOD(result_t, Register, (const OtherProductCredentials&), (override));
    MOCK_METHOD(result_t, AddRegistrationProduct, (Id), (override));
    MOCK_METHOD(result_t, GetApplicationId, (Id&), (override));

    tuva::vector_t<Id> products{Id::Dov, Id::Hux, Id::Velm};
    tuva::vector_t<OtherProductCredentials> credentials{{5, 0, u"stranger"},
                                                        {1, 0, u"bob"},
                                                        {2, 0, u"ann", tuva::sensitive_string8_t("t0ken")},
                                                        {2, 0, u"second"},
                                                        {17, 0, u"ann"}};
    bool unsupported = false;
    std::u16string offered;
};

struct OtherProductRegistrationTest : vesp::LogicTest {
    OtherProductRegistrationTest() {
        Put<ITolkRegistration>(others);
        Put<IOtherProductCredentialsProvider>(others);
        Put<IHuxVespIntegrationPolicy>(others);
        Put<ITolkAutomaticRegistration>(automatic);
        Put<ITolkAutomaticRegistrationNotifications>(automatic);
        Put<tolk::ITolkClient>(client);
        Put<IProductSyncData>(state);
        PutEvents<ITolkConnectionStatusEvent>();
        Register(kTolkVespOtherProductRegistration);
        Listen();
    }

    void Listen() {
        Fire(&IStartupDelayedEvent::OnStartupDelayed);
        Subscribe<ITolkVespOtherProductRegistrationEvents>(others.get());
    }
    auto Registration() { return Get<ITolkVespOtherProductRegistration>(); }
    FlowState Flow() { return automatic->flows.at("TolkVespOtherProductRegistration"); }
    std::u16string Search() {
        EXPECT_EQ(Get<IOtherProductConnectedNotification>()->OnTolkConnected(), tuva::sOk);
        Settle();
        return std::exchange(others->offered, {});
    }
    void ConnectAs(std::u16string_view login) {
        client->login = login;
        for (const auto status : {ConnectionStatus::Connecting, ConnectionStatus::Connected})
            Fire(&ITolkConnectionStatusEvent::OnConnectionStatusChanged, status);
    }

    const InterfacePtr<OtherProducts> others = Make<OtherProducts>();
    const InterfacePtr<vesp::FakeAutomaticRegistration> automatic =
        Make<StrictMock<vesp::FakeAutomaticRegistration>>();
    const InterfacePtr<vesp::FakePortalClient> client = Make<vesp::FakePortalClient>();
    const InterfacePtr<vesp::FakeProductSyncData> state = Make<vesp::FakeProductSyncData>();
};

TEST_F(OtherProductRegistrationTest, RegistersOnlyWithTheFoundAccount) {
    tuva::string16_t account;
    EXPECT_EQ(Registration()->RegisterWithOtherProductAccount(u"ann"), tuva::eNotFound);
    EXPECT_EQ(Registration()->GetCompatibleProductAccount(account), tuva::sFalse);
    Settle();
    EXPECT_EQ(others->offered, u"ann");
    EXPECT_EQ(Registration()->GetCompatibleProductAccount(account), tuva::sOk);
    EXPECT_EQ(account, u"ann");
    EXPECT_EQ(Registration()->RegisterWithOtherProductAccount(u"bob"), tuva::eNotFound);

    EXPECT_CALL(*others, Register(Truly([](const auto& record) { return record.text1.view() == "t0ken"; })));
    EXPECT_EQ(Registration()->RegisterWithOtherProductAccount(u"ann"), tuva::sOk);
    EXPECT_EQ(Flow(), FlowState::InProcess);
    EXPECT_CALL(*automatic, ShowAutoRegisterNotification(std::u16string_view(u"ann")));
    ConnectAs(u"ann");
    EXPECT_EQ(state->state.accountLogin, u"ann");
    EXPECT_THAT(Traces(), Not(HasSubstr("t0ken")));

    EXPECT_EQ(Registration()->RegisterWithOtherProductAccount(u"ann"), tuva::eAccessDenied);
    client->status = ConnectionStatus::Connected;
    EXPECT_EQ(Registration()->RegisterWithOtherProductAccount(u"ann"), tuva::eAlreadyDone);
    EXPECT_EQ(Flow(), FlowState::Idle);
}

TEST_F(OtherProductRegistrationTest, NeverOffersAUsedAccountAgain) {
    EXPECT_EQ(Search(), u"ann");
    ConnectAs(u"\u0141a");  // the user signed in manually
    EXPECT_EQ(Registration()->RegisterWithOtherProductAccount(u"ann"), tuva::eNotFound);
    EXPECT_EQ(Registration()->MarkAccountUsed(u""), tuva::sOk);
    EXPECT_THAT(Stored<UsedAutoRegistrationCredentialsList>("TolkVespOtherProductRegistration",
                                                            "TolkAutoRegisterCredentials")
                    ->usedCredentials,
                ElementsAre(FieldsAre(0xB4E8A18CDA48FC46), FieldsAre(0xCBF29CE484222325)));

    EXPECT_EQ(Registration()->MarkAccountUsed(u"ann"), tuva::sOk);
    Restart();
    Listen();
    EXPECT_EQ(Registration()->MarkAccountUsed(u"ann"), tuva::sFalse);
    EXPECT_EQ(Search(), u"bob");
    EXPECT_EQ(Registration()->MarkAccountUsed(u"bob"), tuva::sOk);
    EXPECT_EQ(Search(), u"");
}

TEST_F(OtherProductRegistrationTest, OffersNoAccountWhileRegistrationIsImpossible) {
    automatic->flows["TolkPreinstalledCredentialsRegistration"] = FlowState::Planned;
    EXPECT_EQ(Search(), u"");
    automatic->flows["TolkPreinstalledCredentialsRegistration"] = FlowState::Idle;
    client->status = ConnectionStatus::Registering;
    EXPECT_EQ(Search(), u"");
    client->status = ConnectionStatus::Unregistered;
    others->unsupported = true;
    EXPECT_EQ(Search(), u"");
    others->unsupported = false;
    EXPECT_EQ(Search(), u"ann");
    others->products.clear();
    EXPECT_EQ(Search(), u"");
}

TEST_F(OtherProductRegistrationTest, ResetsTheFlowWhenRegistrationFails) {
    EXPECT_EQ(Search(), u"ann");
    EXPECT_CALL(*others, Register).WillOnce(Return(tuva::eInvalidState));
    EXPECT_EQ(Registration()->RegisterWithOtherProductAccount(u"ann"), tuva::eInvalidState);
    EXPECT_EQ(Flow(), FlowState::Idle);

    automatic->anotherIsInProcess = true;
    EXPECT_EQ(Registration()->RegisterWithOtherProductAccount(u"ann"), tuva::eAlreadyDone);
}

}  // namespace
}  // namespace bl::partner
