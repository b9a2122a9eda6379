#include "bl/portal/single_sign_on.h"

#include "portal_fixture.h"
#include "testing/fake_host_flags.h"
#include "tuva/host/portal_accounts.h"

namespace bl::portal {

extern const LogicRegistryRecord kSsoOptionsAvailability;

namespace {

using namespace std::chrono_literals;
using namespace tolk;
using Options = tuva::vector_t<SsoOption>;

struct Discovery final : tuva::Implements<IAccountAccessor, IOperationController> {
    result_t CreateSignInSession(ISignInSessionCallback*, InterfacePtr<IOperationController>&) override {
        return tuva::eNotImplemented;
    }
    result_t GetUisDiscoveryExternalIdentityProvidersAsync2(
        const UisDiscoveryRequest&, IUisDiscoveryCallback* callback,
        InterfacePtr<IOperationController>& controller) override {
        requests.emplace_back(callback);
        controller = InterfacePtr<IOperationController>(this);
        return result;
    }
    bool IsRunning() override { return true; }
    result_t Wait(std::uint32_t) override { return tuva::eOperationTimeout; }
    result_t Cancel() override { return ++cancelled, tuva::sOk; }

    std::vector<InterfacePtr<IUisDiscoveryCallback>> requests;
    result_t result = tuva::sOk;
    int cancelled = 0;
};

struct Caller final : tuva::Implements<ISsoOptionsCallback> {
    result_t OnSsoOptions(const Options& options) override { return heard.push_back(options), tuva::sOk; }
    std::vector<Options> heard;
};

const Options kOffered = {{"mail", true}, {"weCHAT", false}};
const Options kOwnAccounts = {{"{Account_portal_option}", true}};

struct SingleSignOnTest : vesp::LogicTest {
    SingleSignOnTest() {
        Put<IAccountAccessor>(portal);
        Put<tuva::IHostFeatureFlags>(flags);
        Register(kSsoOptionsAvailability);
    }
    auto Logic() { return Get<ISsoOptionsAvailability>(); }
    result_t Ask() { return Logic()->GetAvailableSsoOptions(caller.get()); }
    void Answer(result_t result = tuva::sOk) {
        const tuva::vector_t<ExternalIdentityProvider> providers = {
            {.id = "mail", .isAvailable = true, .authorizeUrl = "in", .authUnavailableHelpUrl = "help"},
            {.id = "hidden", .isHidden = true, .isAvailable = true},
            {.id = "weCHAT"}};
        EXPECT_EQ(portal->requests.back()->OnResult(result, providers), tuva::sOk);
    }
    std::vector<Options> Heard() { return Settle(), std::exchange(caller->heard, {}); }
    void FillCache() {
        ASSERT_EQ(Ask(), tuva::sOk);
        Answer();
        ASSERT_THAT(Heard(), ElementsAre(kOffered));
    }

    const InterfacePtr<Discovery> portal = Make<Discovery>();
    const InterfacePtr<vesp::FakeHostFlags> flags = Make<vesp::FakeHostFlags>();
    const InterfacePtr<Caller> caller = Make<Caller>();
};

TEST_F(SingleSignOnTest, SharesOneRequestAmongCallers) {
    EXPECT_EQ(Logic()->GetAvailableSsoOptions(nullptr), tuva::eInvalidArgument);
    EXPECT_EQ(Ask(), tuva::sOk);
    EXPECT_EQ(Ask(), tuva::sOk);
    ASSERT_EQ(portal->requests.size(), 1);
    Answer();
    EXPECT_EQ(portal->requests[0]->OnResult(tuva::sOk, {}), tuva::sOk);
    EXPECT_THAT(Heard(), ElementsAre(kOffered, kOffered));
    EXPECT_EQ(Stored<SsoAvailabilityCache>("SsoOptionsCache", "OptionsAvailability")->ssoOptions.size(), 2);
}

TEST_F(SingleSignOnTest, ReusesAnAnswerForADay) {
    const auto asksAtAge = [&](winapi::Ticks100ns age) {
        Stop();
        Store("SsoOptionsCache", "OptionsAvailability",
              SsoAvailabilityCache{tuva::DateTime(tuva::DateTime::Now().ticks() - age.count())});
        Restart();
        portal->requests.clear();
        return Ask() == tuva::sOk && !portal->requests.empty();
    };
    EXPECT_FALSE(asksAtAge(24h - 1min));
    EXPECT_THAT(caller->heard, ElementsAre(Options()));
    EXPECT_TRUE(asksAtAge(24h + 1ms));
    EXPECT_TRUE(asksAtAge(-1h));
}

TEST_F(SingleSignOnTest, ReturnsTheLastAnswerWhenTheRequestFails) {
    Store("SsoOptionsCache", "OptionsAvailability", tuva::vector_t<std::uint8_t>{1, 2, 3});
    portal->result = tuva::eNetworkError;
    EXPECT_EQ(Ask(), tuva::eNetworkError);
    EXPECT_THAT(Heard(), ElementsAre(kOwnAccounts));

    portal->result = tuva::sOk;
    FillCache();
    Advance(25h);
    EXPECT_EQ(Ask(), tuva::sOk);
    Answer(tuva::eNetworkError);
    EXPECT_THAT(Heard(), ElementsAre(kOffered));
    EXPECT_EQ(Ask(), tuva::sOk);
    EXPECT_EQ(portal->requests.size(), 4);
}

TEST_F(SingleSignOnTest, HidesAProviderWhenItsFlagIsOff) {
    flags->table["bl.WeChatSingleSignOnFeature"] = "1";
    FillCache();
    flags->table["bl.WeChatSingleSignOnFeature"] = "0";
    EXPECT_EQ(Ask(), tuva::sOk);
    EXPECT_THAT(Heard(), ElementsAre(Options{{"mail", true}}));
}

TEST_F(SingleSignOnTest, TakesUrlsFromTheLastAnswer) {
    tuva::string8_t url;
    EXPECT_EQ(Logic()->GetAuthorizeUrl("mail", url), tuva::eInvalidState);
    FillCache();
    Advance(25h);
    EXPECT_EQ(Logic()->GetAuthorizeUrl("Mail", url), tuva::eNotFound);
    EXPECT_EQ(Logic()->GetAuthorizeUrl("mail", url), tuva::sOk);
    EXPECT_EQ(url, "in");
    EXPECT_EQ(Logic()->GetAuthUnavailableHelpUrl("mail", url), tuva::sOk);
    EXPECT_EQ(url, "help");
}

TEST_F(SingleSignOnTest, AnswersAllCallersWhenTheProductStops) {
    EXPECT_EQ(Ask(), tuva::sOk);
    stopping = true;
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(portal->cancelled, 1);
    Answer();
    EXPECT_THAT(Heard(), ElementsAre(Options()));

    EXPECT_EQ(Ask(), tuva::eInvalidState);
    EXPECT_THAT(caller->heard, ElementsAre(kOwnAccounts));
    Stop();
    Answer();
}

}  // namespace
}  // namespace bl::portal
