/*
 * Feeds lists of feature names to the provider and checks which of them it reports as changes.
 * Servers plays both ends: it counts the requests that the provider sends and records the lists
 * that it announces. Names arrive through fired requester events, and a connection event can make
 * the provider ask again.
 */
#include "bl/vpn/protection_features.h"

#include "bl/vpn/facade.h"
#include "bl/vpn/vpn_connection.h"
#include "testing/logic_test.h"

namespace bl::vpn {

extern const product_platform::LogicRegistryRecord kProtectionFeaturesProvider;

namespace {

using namespace vesp;
using testing::ElementsAre;
using testing::IsEmpty;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;
using vpn_client_facade::IFeaturesRequester;
using vpn_client_facade::IFeaturesRequesterEvents;

struct Servers final : tuva::Implements<IFeaturesRequester, IProtectionFeaturesProviderEvents> {
    // The refusal must not show in what the provider's own GetFeatures() returns.
    result_t GetFeatures() override { return ++requests, tuva::eProhibited; }
    result_t OnProtectionFeaturesChanged(const ProtectionFeatures& now) override {
        return told.push_back(now), sOk;
    }
    int requests = 0;
    std::vector<ProtectionFeatures> told;
};

struct ProtectionFeaturesTest : LogicTest {
    ProtectionFeaturesTest() {
        Put<IFeaturesRequester>(servers);
        PutEvents<IFeaturesRequesterEvents>();
        PutEvents<IVpnConnectionEvents>();
        Register(kProtectionFeaturesProvider);
        Subscribe<IProtectionFeaturesProviderEvents>(servers.get());
    }
    const InterfacePtr<Servers> servers = tuva::Make<Servers>();
};

TEST_F(ProtectionFeaturesTest, KeepsTheLastListAndReportsChanges) {
    using enum ProtectionFeature;
    ProtectionFeatures features{AntiTracking};
    // No list has arrived yet, so the answer is sFalse and the caller's list stays as it was.
    EXPECT_EQ(Get<IProtectionFeaturesProvider>()->GetFeatures(features), tuva::sFalse);
    EXPECT_THAT(features, ElementsAre(AntiTracking));

    // Names are compared with case, so "Ad-Block" gives an empty list, which is reported because
    // it is the first. The second list is equal to it and isn't. Unknown names such as "x" are
    // skipped, so the fourth list equals the third. A new order or a duplicate counts as a change,
    // which makes four reports out of six lists.
    for (const vpn_client_facade::Features& names :
         std::vector<vpn_client_facade::Features>{{"Ad-Block"},
                                                  {},
                                                  {"ad-block", "x", "anti-tracking"},
                                                  {"ad-block", "anti-tracking"},
                                                  {"anti-tracking", "ad-block"},
                                                  {"ad-block", "ad-block"}})
        Fire(&IFeaturesRequesterEvents::OnFeaturesReceived, names);
    Settle();
    EXPECT_THAT(servers->told,
                ElementsAre(IsEmpty(), ElementsAre(AntiBanner, AntiTracking),
                            ElementsAre(AntiTracking, AntiBanner), ElementsAre(AntiBanner, AntiBanner)));
    EXPECT_EQ(Get<IProtectionFeaturesProvider>()->GetFeatures(features), sOk);
    EXPECT_EQ(features, servers->told.back());
    // One request for each of the two GetFeatures() calls: a list that is already known is
    // refreshed, too.
    EXPECT_EQ(servers->requests, 2);
}

TEST_F(ProtectionFeaturesTest, RequestsFeaturesAgainWhenTheTunnelLacksOne) {
    for (const auto reason : {ConnectionStateReason::NetworkError, ConnectionStateReason::FeatureNotFound}) {
        // Checked before each event, so the second pass proves that a network error caused no
        // request.
        EXPECT_EQ(servers->requests, 0);
        Fire(&IVpnConnectionEvents::OnConnectionStateChanged, ConnectionState::Connecting,
             ConnectionInfo{.stateReason = reason});
    }
    EXPECT_EQ(servers->requests, 1);
}

}  // namespace
}  // namespace bl::vpn
