/*
 * Tests the handover of a portal account from the suite to the product, and the portal events that
 * reach the suite. The suite signs in to an account, the product offers to use it, and `partner
 * register` accepts. The tests check when an offer survives a restart or a failure, and when it is
 * used up.
 */
#include "host/partner/installation.h"
#include "host/partner/suite.h"
#include "host/portal/portal_server.h"
#include "testing/product/product_test.h"

namespace host::partner {
namespace {

using namespace testing;

constexpr char kOffered[] =
    "The product offers to use this account; \"partner register\" accepts the offer.\n";
constexpr char kNoOffer[] = "partner: the product offers no account\n";

struct PortalAccountTest : ProductTest {
    // Installs the suite before a test calls `Start`.
    PortalAccountTest() { Install(world, vx_product::id::Hux); }
    std::size_t EventsAtSuite() { return world.Get<Suite>().log().events.size(); }
};

TEST_F(PortalAccountTest, OffersTheSuitesAccountUntilItHasBeenUsed) {
    Start();
    EXPECT_EQ(Run("partner register"), kNoOffer);
    EXPECT_EQ(Run("partner account eve"), "partner: the portal has no account eve\n");
    EXPECT_EQ(Run("partner account ann"), "The partner suite is signed in as ann.\n" + std::string(kOffered));
    EXPECT_THAT(Traces(), HasSubstr("Other product connected to TOLK"));

    // The offer must outlast a restart of the product.
    Restart();
    EXPECT_EQ(Run("partner register"),
              "The product is registering with the account ann.\n"
              "Balloon 0x40069 \"TolkAutoRegisterToastTag\" (signed in as ann) pops up.\n");
    EXPECT_THAT(Run("portal"), HasSubstr("Account: ann"));
    EXPECT_THAT(Run("portal logout"), HasSubstr("\"TolkAutoRegisterToastTag\" is taken down"));

    // The account has been used, so neither the logout nor a restart may bring the offer back.
    Restart();
    EXPECT_THAT(Run("partner account ann"), HasSubstr("doesn't offer"));
    EXPECT_EQ(Run("partner register"), kNoOffer);
}

TEST_F(PortalAccountTest, AllowsAnotherAttemptAfterAFailedRegistration) {
    Start();
    // Makes one registration fail. The first attempt below shows the failure balloon, and the
    // second succeeds without a new offer.
    host().Get<PortalServer>().Change(
        [](PortalSetup& setup) { setup.nextRegistration = tuva::eNetworkError; });
    Run("events on");
    EXPECT_THAT(Run("partner account ann"), AllOf(HasSubstr(kOffered), HasSubstr("account ann found")));
    EXPECT_THAT(Run("partner register"), HasSubstr("Balloon 0x3006b"));
    EXPECT_THAT(Run("partner register"), HasSubstr("Balloon 0x40069"));
}

TEST_F(PortalAccountTest, NotifiesTheConnectedSuiteOfPortalChanges) {
    Start();
    Run("portal login ann open-sesame");
    EXPECT_EQ(EventsAtSuite(), 3);

    Run("partner stop");
    Run("portal logout");
    world.Get<Suite>().Start();
    ASSERT_THAT(Run("partner"), HasSubstr("and connected"));
    // The logout happened while the suite was stopped. The count stays at 3, so a missed event
    // isn't delivered after reconnecting.
    EXPECT_EQ(EventsAtSuite(), 3);
}

}  // namespace
}  // namespace host::partner
