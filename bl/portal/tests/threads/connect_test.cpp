#include <future>

#include "portal_fixture.h"
#include "tuva/host/portal_accounts.h"

namespace bl::portal {
namespace {

using namespace std::chrono_literals;
using namespace tolk;
using enum ConnectionStatus;

struct Accounts final : tuva::Implements<IAccountAccessor, ISignInSession, IOperationController> {
    result_t CreateSignInSession(ISignInSessionCallback* callback,
                                 InterfacePtr<IOperationController>& controller) override {
        controller = InterfacePtr<IOperationController>(this);
        return callback->OnSessionCreated(sessionResult, captcha, hasSession ? this : nullptr);
    }
    MOCK_METHOD(result_t, GetUisDiscoveryExternalIdentityProvidersAsync2,
                (const UisDiscoveryRequest&, IUisDiscoveryCallback*, InterfacePtr<IOperationController>&),
                (override));
    result_t Login(const Credentials& credentials, std::string_view, ILoginCallback* callback,
                   InterfacePtr<IOperationController>& controller) override {
        EXPECT_EQ(credentials.login, "änn");
        EXPECT_EQ(credentials.password.view(), "sesame");
        controller = InterfacePtr<IOperationController>(this);
        return answer(*callback);
    }
    bool IsRunning() override { return running; }
    MOCK_METHOD(result_t, Wait, (std::uint32_t), (override));
    MOCK_METHOD(result_t, Cancel, (), (override));

    static result_t Succeed(ILoginCallback& callback) {
        return callback.OnLoginSucceeded({tuva::sensitive_string8_t("t0ken")});
    }

    result_t sessionResult = tuva::sOk;
    Captcha captcha;
    bool hasSession = true, running = false;
    std::function<result_t(ILoginCallback&)> answer = Succeed;
};

struct ConnectTest : PortalTest {
    ConnectTest() {
        Put<IAccountAccessor>(accounts);
        Register(kTolkConnect);
        agreements->Answer("MyNorvane", false);
    }

    result_t Connect() { return Get<ITolkConnect>()->ConnectToTolk("änn", "sesame"); }
    result_t Disconnect() { return Get<ITolkConnect>()->DisconnectFromTolk(); }

    // These return when the call waits.
    std::future<result_t> BeginConnect() {
        EXPECT_CALL(*client, RegisterByToken(std::u16string_view(u"änn"), "t0ken"));
        return Begin(&ConnectTest::Connect);
    }
    std::future<result_t> BeginDisconnect() {
        client->status = Connected;
        EXPECT_CALL(*client, Unregister);
        return Begin(&ConnectTest::Disconnect);
    }
    std::future<result_t> Begin(result_t (ConnectTest::*call)()) {
        auto result = std::async(std::launch::async, call, this);
        machine.clock().AwaitSleepers(1);
        return result;
    }

    void BeginToStop() {
        stopping = true;
        Fire(&IGoingToStopEvent::OnGoingToStop);
    }

    InterfacePtr<Accounts> accounts = Make<Accounts>();
};

TEST_F(ConnectTest, SignsInAndRejectsParallelCalls) {
    auto result = BeginConnect();
    EXPECT_TRUE(IsAccepted("MyNorvane"));
    EXPECT_THAT(Traces(), HasSubstr("Failed to get agreement MyNorvaneFeatures due to"));
    EXPECT_EQ(Connect(), tuva::eNotReady);
    EXPECT_EQ(Disconnect(), tuva::eNotReady);
    for (const auto status : {Registering, Connecting, Connected}) Become(status);
    EXPECT_EQ(result.get(), tuva::sOk);
    EXPECT_THAT(Traces(), Not(AnyOf(HasSubstr("sesame"), HasSubstr("t0ken"))));

    agreements->Answer("MyNorvane", false);
    EXPECT_EQ(Connect(), tuva::eUnexpected);
    EXPECT_FALSE(IsAccepted("MyNorvane"));
}

TEST_F(ConnectTest, CancelsTheRegistrationWhenSigningInFails) {
    constexpr auto kError = tuva::Result(0xA2CE0001);
    const struct {
        std::function<void(Accounts&)> arrange;
        result_t expected;
    } kCases[] = {
        {[&](auto& portal) { portal.sessionResult = kError; }, kError},
        {[](auto& portal) { portal.captcha.data = {1}; }, tuva::Result(0xA2CE0038)},
        {[](auto& portal) { portal.answer = &ILoginCallback::OnSecretCodeRequired; },
         tuva::Result(0x22CE0001)},
        {[&](auto& portal) { portal.answer = [&](auto& to) { return to.OnSessionError(kError); }; }, kError},
        {[](auto& portal) { portal.answer = [](auto&) { return tuva::sOk; }; }, tuva::eUnspecifiedError},
        {[&](auto& portal) { portal.answer = [&](auto&) { return kError; }; }, kError},
        {[](auto& portal) { portal.hasSession = false; }, tuva::eExceptionHasNoResultCode},
        {[](auto& portal) { portal.running = true; }, tuva::eExceptionHasNoResultCode},
    };
    for (const auto& [arrange, expected] : kCases) {
        accounts = Make<Accounts>();
        Put<IAccountAccessor>(accounts);
        arrange(*accounts);
        EXPECT_CALL(*client, CancelRegistration);
        EXPECT_EQ(Connect(), expected);
        Mock::VerifyAndClearExpectations(client.get());
    }
}

TEST_F(ConnectTest, FailsWhenAgreementsCannotBeAccepted) {
    agreements->changeResult = tuva::eOutOfSpace;
    EXPECT_CALL(*client, CancelRegistration);
    EXPECT_EQ(Connect(), tuva::eOutOfSpace);
}

TEST_F(ConnectTest, EndsTheWaitOnErrorTimeoutOrStop) {
    EXPECT_CALL(*client, CancelRegistration).Times(3);
    auto result = BeginConnect();
    Fire(&ITolkRegistrationEvents::OnRegistrationError, tuva::eAccessDenied);
    EXPECT_EQ(result.get(), tuva::eAccessDenied);

    result = BeginConnect();
    machine.clock().Advance(299'999ms);
    machine.clock().AwaitSleepers(1);
    machine.clock().Advance(1ms);
    EXPECT_EQ(result.get(), tuva::eOperationTimeout);

    result = BeginConnect();
    BeginToStop();
    EXPECT_EQ(result.get(), tuva::eOperationTimeout);
    EXPECT_EQ(Connect(), tuva::eOperationCancelled);
    EXPECT_EQ(Disconnect(), tuva::eOperationCancelled);
}

TEST_F(ConnectTest, CancelsSigningInWhenTheProductStopsBeforeTheWait) {
    accounts->answer = [&](ILoginCallback& callback) { return BeginToStop(), Accounts::Succeed(callback); };
    EXPECT_CALL(*client, CancelRegistration);
    EXPECT_EQ(Connect(), tuva::eOperationCancelled);
}

TEST_F(ConnectTest, CancelsSigningOutWhenTheProductStopsBeforeTheWait) {
    struct Stopper : vesp::FakePortalClient {
        result_t GetConnectionStatus(ConnectionStatus& now) override {
            return stop(), now = Connected, tuva::sOk;
        }
        std::function<void()> stop;
    };
    const auto stopper = Make<StrictMock<Stopper>>();
    stopper->stop = [&] { BeginToStop(); };
    Put<ITolkClient>(stopper);
    EXPECT_EQ(Disconnect(), tuva::eOperationCancelled);
}

TEST_F(ConnectTest, SignsOutOnlyWhenConnected) {
    EXPECT_EQ(Disconnect(), tuva::sOk);
    client->status = Registered;
    EXPECT_EQ(Disconnect(), tuva::eUnspecifiedError);

    auto result = BeginDisconnect();
    machine.clock().Advance(5min);
    EXPECT_EQ(result.get(), tuva::eOperationTimeout);

    result = BeginDisconnect();
    for (const auto status : {Unregistering, Unregistered}) Become(status);
    EXPECT_EQ(result.get(), tuva::sOk);

    client->status = Connected;
    EXPECT_CALL(*client, Unregister).WillOnce(Return(tuva::eAccessDenied));
    EXPECT_EQ(Disconnect(), tuva::eAccessDenied);
}

}  // namespace
}  // namespace bl::portal
