#include "portal_fixture.h"

namespace bl::portal {
namespace {

using enum ConnectionStatus;

struct UnacceptorTest : PortalTest {
    UnacceptorTest() {
        Register(kMyNorvaneAgreementUnacceptor);
        for (const char* id : {"Eula", "MyNorvane", "MyNorvaneLite", "MyNorvaneFeatures"})
            agreements->Answer(id, true);
    }
    auto Unacceptor() { return Get<IMyNorvaneAgreementUnacceptor>(); }
    int Accepted() {
        return IsAccepted("MyNorvane") + IsAccepted("MyNorvaneLite") + IsAccepted("MyNorvaneFeatures");
    }
};

TEST_F(UnacceptorTest, RevokesAgreementsAtSignOutUnlessSkipped) {
    EXPECT_EQ(Unacceptor()->SkipNextReset(), tuva::sOk);
    for (const auto status : {Connected, Unregistering, Unregistered}) Become(status);
    EXPECT_EQ(Accepted(), 3);

    EXPECT_EQ(Unacceptor()->SkipNextReset(), tuva::sOk);
    EXPECT_EQ(Unacceptor()->CancelSkipNextReset(), tuva::sOk);
    Become(Unregistered);
    EXPECT_EQ(Accepted(), 0);
    EXPECT_TRUE(IsAccepted("Eula"));
}

TEST_F(UnacceptorTest, RevokesAgreementsWhenTheLastSuppressionEnds) {
    EXPECT_EQ(Unacceptor()->SuppressResets(), tuva::sOk);
    Become(Unregistered);
    Become(Connected);
    EXPECT_EQ(Unacceptor()->ResumeResets(), tuva::sOk);
    EXPECT_EQ(Accepted(), 3);

    EXPECT_EQ(Unacceptor()->SuppressResets(), tuva::sOk);
    EXPECT_EQ(Unacceptor()->SuppressResets(), tuva::sFalse);
    Become(Unregistered);
    EXPECT_EQ(Unacceptor()->ResumeResets(), tuva::sFalse);
    EXPECT_EQ(Accepted(), 3);
    EXPECT_EQ(Unacceptor()->ResumeResets(), tuva::sOk);
    EXPECT_EQ(Accepted(), 0);
}

TEST_F(UnacceptorTest, RetriesAFailedRevocationAtTheNextStart) {
    agreements->changeResult = tuva::eAccessDenied;
    EXPECT_EQ(Unacceptor()->SuppressResets(), tuva::sOk);
    EXPECT_EQ(Unacceptor()->ResumeResets(), tuva::eAccessDenied);
    EXPECT_THAT(Traces(), AllOf(HasSubstr("agreement::MyNorvane)"), Not(HasSubstr("MyNorvaneLite"))));

    agreements->changeResult = tuva::sOk;
    Restart();
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    EXPECT_EQ(Accepted(), 0);
}

TEST_F(UnacceptorTest, CompletesAnInterruptedSignOutAtTheNextStart) {
    for (const auto last : {Connected, Unregistering}) {
        EXPECT_EQ(Accepted(), 3);
        Unacceptor();
        Become(last);
        Restart();
        client->status = Unregistered;
        Fire(&IStartupDelayedEvent::OnStartupDelayed);
    }
    EXPECT_EQ(Accepted(), 0);

    agreements->Answer("MyNorvane", true);
    Restart();
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    EXPECT_EQ(Accepted(), 1) << "the interrupted sign-out is completed only once";
}

}  // namespace
}  // namespace bl::portal
