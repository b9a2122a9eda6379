#include "bl/core/init_mode.h"
#include "portal_fixture.h"

namespace bl::portal {
namespace {

using tuva::string8_t;
using enum FlowState;

struct Lifecycle final : tuva::Implements<IBl> {
    bool IsInitMode() override { return initMode; }
    MOCK_METHOD(void, GetStartKind, (StartupType&), (override));
    MOCK_METHOD(bool, IsStartAfterReboot, (), (override));
    MOCK_METHOD(bool, IsStopping, (), (override));
    bool initMode = false;
};

struct PreinstalledTest : PortalTest {
    PreinstalledTest() {
        Put<IBl>(lifecycle);
        Put<ITolkAutomaticRegistration>(automatic);
        Register(kTolkPreinstalledCredentialsProvider);
        Register(kTolkPreinstalledCredentialsRegistration);
        state->state.accountLogin = u"ann";
        Leave("user", "s3cret");
    }

    void Leave(const char* userId, const char* secret) {
        Restart();
        Store("", "UserId", string8_t(userId));
        Store("", "OneTimeRegistrationSharedSecret", string8_t(secret));
    }
    auto Registration() { return Get<ITolkPreinstalledCredentialsRegistration>(); }
    FlowState& Flow() { return automatic->flows["TolkPreinstalledCredentialsRegistration"]; }
    auto& ExpectRegistration(const char* userId = "user") {
        return EXPECT_CALL(*client, RegisterByOneTimePassword(std::u16string_view(u"ann"), userId, "s3cret"));
    }
    void FinishSetup() { Fire(&IPostInstallEvent::OnPostInstall, InstallReason::Installation); }
    void StartDelayed() { Fire(&IStartupDelayedEvent::OnStartupDelayed); }

    const InterfacePtr<Lifecycle> lifecycle = Make<Lifecycle>();
    const InterfacePtr<vesp::FakeAutomaticRegistration> automatic = Make<vesp::FakeAutomaticRegistration>();
};

TEST_F(PreinstalledTest, RegistersAfterSetupAndDelayedStart) {
    const std::function<void()> kOrders[][2] = {
        {[&] { FinishSetup(); }, [&] { StartDelayed(); }},
        {[&] { StartDelayed(); }, [&] { Fire(&IPostMigrateEvent::OnPostMigrate); }},
        {[&] { Fire(&IPostOsUpgradeEvent::OnPostOsUpgrade); }, [&] { StartDelayed(); }},
    };
    for (const auto& [first, second] : kOrders) {
        Leave("user", "s3cret");
        first();
        ExpectRegistration();
        second();
        Mock::VerifyAndClearExpectations(client.get());
        EXPECT_EQ(Flow(), InProcess);
        EXPECT_EQ(Stored<string8_t>("", "UserId"), "");
        EXPECT_EQ(Stored<string8_t>("", "OneTimeRegistrationSharedSecret"), "");
        EXPECT_EQ(Registration()->IsRegistrationAvalible(), tuva::sFalse);
    }
}

TEST_F(PreinstalledTest, PlansTheRegistrationInInitModeWithCredentials) {
    lifecycle->initMode = true;
    Registration();
    EXPECT_EQ(Flow(), Planned);
    Leave("", "s3cret");
    Registration();
    EXPECT_EQ(Flow(), Idle);
}

TEST_F(PreinstalledTest, DoesNotRegisterSomeProductsAutomatically) {
    StartDelayed();
    for (const auto* type : {u"marlopc", u"zozazid"}) {
        environment->Set(u"ProductType", type);
        FinishSetup();
    }
    environment->Set(u"ProductType", u"vesp");
    product->unified = true;
    FinishSetup();
    product->unified = false;
    agreements->Answer("MyNorvane", false);
    FinishSetup();
    EXPECT_EQ(Flow(), Planned);
}

TEST_F(PreinstalledTest, RequiresASecretAndNoOtherRegistration) {
    const auto attempt = [&] {
        const auto registration = Registration();
        Flow() = Planned;
        EXPECT_EQ(registration->RegisterWithPreinstalledCredentials(), tuva::sOk);
        return Flow();
    };
    automatic->flows["TolkVireStartupScenarioPreinstalledCredentialsRegistration"] = Planned;
    EXPECT_EQ(attempt(), Planned);
    automatic->flows.clear();
    client->status = ConnectionStatus::Registering;
    EXPECT_EQ(attempt(), Idle);
    client->status = ConnectionStatus::Unregistered;
    Leave("user", "");
    EXPECT_EQ(attempt(), Idle);

    Leave("", "s3cret");
    ExpectRegistration("");
    EXPECT_EQ(attempt(), InProcess);
}

TEST_F(PreinstalledTest, KeepsTheCredentialsWhenRegisteringFails) {
    ExpectRegistration().WillOnce(Return(tuva::eInvalidState));
    EXPECT_EQ(Registration()->RegisterWithPreinstalledCredentials(), tuva::eInvalidState);
    EXPECT_EQ(Flow(), Idle);
    EXPECT_EQ(Registration()->IsRegistrationAvalible(), tuva::sOk);
}

TEST_F(PreinstalledTest, CountsARegistrationWithoutTheAgreementAsAvailable) {
    tuva::string16_t login;
    bool preinstalled = false;
    EXPECT_EQ(Registration()->GetRegistrationLogin(login, preinstalled), tuva::sOk);
    EXPECT_THAT(std::tie(login, preinstalled), FieldsAre(u"ann", true));
    EXPECT_EQ(Registration()->DiscardRegistration(true), tuva::sOk);
    client->status = ConnectionStatus::Connected;
    EXPECT_EQ(Registration()->IsRegistrationAvalible(), tuva::sFalse);

    agreements->Answer("MyNorvane", false);
    client->login = u"bob";
    EXPECT_EQ(Registration()->IsRegistrationAvalible(), tuva::sOk);
    EXPECT_EQ(Registration()->GetRegistrationLogin(login, preinstalled), tuva::sOk);
    EXPECT_THAT(std::tie(login, preinstalled), FieldsAre(u"bob", false));
    EXPECT_EQ(Registration()->DiscardRegistration(false), tuva::sOk);
    EXPECT_CALL(*client, Unregister);
    EXPECT_EQ(Registration()->DiscardRegistration(true), tuva::sOk);

    agreements->Answer("MyNorvane", true);
    EXPECT_EQ(Registration()->IsRegistrationAvalible(), tuva::sFalse);
}

}  // namespace
}  // namespace bl::portal
