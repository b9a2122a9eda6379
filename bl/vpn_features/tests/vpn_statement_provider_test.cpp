#include "bl/agreements/acceptance_events.h"
#include "bl/vpn_features/vpn_statements.h"
#include "testing/fake_agreements.h"
#include "testing/logic_test.h"

namespace bl::vpn_features {

extern const product_platform::LogicRegistryRecord kVpnStatementProvider;

namespace {

using namespace vesp;
using licensing::agreements::IAcceptanceFactChangedEvent;
using testing::ElementsAre;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;
using vpn_client_facade::VpnProvider;
using enum VpnProvider;
using Statement = tuva::InterfacePtr<IVpnStatement>;

std::string Describe(IVpnStatement& statement) {
    VpnProvider provider{};
    agreements::AgreementInfo info;
    EXPECT_EQ(statement.GetProvider(provider), sOk);
    EXPECT_EQ(statement.GetAgreementInfo(info), sOk);
    return std::string(GetName(provider)) + " " + std::string(info.agreement.id) +
           (statement.IsAccepted() == sOk ? " accepted" : "");
}

struct VpnStatementProviderTest : LogicTest {
    VpnStatementProviderTest() {
        for (const char* id :
             {"PangoVpnStatement", "RuvuVpnStatement", "SdWanRuVpnStatement", "SdWanGlobalVpnStatement"})
            service->Answer(id, false);
        Put<agreements::IAgreementsService>(service);
        PutEvents<IAcceptanceFactChangedEvent>();
        Register(kVpnStatementProvider);
    }
    Statement Of(VpnProvider provider) {
        Statement statement;
        tuva::Check(Get<IVpnStatementProvider>()->GetStatement(provider, statement));
        return statement;
    }
    std::string Accepted() {
        Statement statement;
        const result_t result = Get<IVpnStatementProvider>()->GetAcceptedStatement(statement);
        return statement ? Describe(*statement) : result == sFalse ? "none" : "failure";
    }

    const tuva::InterfacePtr<FakeAgreements> service = tuva::Make<FakeAgreements>("Eula");
};

TEST_F(VpnStatementProviderTest, RevokesOtherStatementsWhenOneIsAccepted) {
    EXPECT_EQ(Accepted(), "none");
    service->Answer("PangoVpnStatement", true);
    service->Answer("SdWanRuVpnStatement", true);
    EXPECT_EQ(Accepted(), "SdWanRu SdWanRuVpnStatement accepted");
    EXPECT_EQ(Of(SdWanRu)->SetAccepted(false), sOk);
    EXPECT_EQ(Accepted(), "Pango PangoVpnStatement accepted");

    const Statement earlier = Of(RuvuVpn);
    EXPECT_EQ(earlier->SetAccepted(true), sOk);
    EXPECT_EQ(Accepted(), "RuvuVpn RuvuVpnStatement accepted");
    EXPECT_EQ(earlier->IsAccepted(), sFalse);
    EXPECT_EQ(service->IsAgreementAccepted("Eula"), sOk);
    EXPECT_EQ(Describe(*Of(VpnProvider{9})), "Unknown PangoVpnStatement");
}

TEST_F(VpnStatementProviderTest, ReturnsFailuresInsteadOfThrowing) {
    Statement statement = Of(Pango);
    EXPECT_EQ(Get<IVpnStatementProvider>()->GetStatement(RuvuVpn, statement), tuva::eInvalidArgument);
    EXPECT_EQ(Get<IVpnStatementProvider>()->GetAcceptedStatement(statement), tuva::eInvalidArgument);
    service->changeResult = tuva::eAccessDenied;
    EXPECT_EQ(statement->SetAccepted(true), tuva::eAccessDenied);

    service->changeResult = sOk;
    std::erase_if(service->agreements,
                  [](const auto& agreement) { return agreement.id == "SdWanRuVpnStatement"; });
    EXPECT_EQ(Accepted(), "failure");
    EXPECT_TRUE(Failed(statement->SetAccepted(true)));
    EXPECT_EQ(Of(Pango)->IsAccepted(), sFalse);
}

TEST_F(VpnStatementProviderTest, ReportsOnlyStatementChangesUntilTheProductStops) {
    struct Listener final : tuva::Implements<IVpnStatementProviderEvents> {
        result_t OnStatementChanged(IVpnStatement* statement) override {
            return heard.push_back(Describe(*statement)), sOk;
        }
        std::vector<std::string> heard;
    };
    const auto listener = tuva::Make<Listener>();
    Subscribe<IVpnStatementProviderEvents>(listener.get());
    const auto answer = [&](const char* id, bool accepted) {
        service->Answer(id, accepted);
        Fire(&IAcceptanceFactChangedEvent::OnAcceptanceFactChanged,
             FakeAgreements::Fact{.agreementId = id, .accepted = accepted});
    };
    answer("PangoVpnStatement", false);
    answer("Eula", true);
    answer("RuvuVpnStatement", true);
    stopping = true;
    answer("RuvuVpnStatement", false);
    Settle();
    EXPECT_THAT(listener->heard, ElementsAre("Pango PangoVpnStatement", "RuvuVpn RuvuVpnStatement accepted"));
}

}  // namespace
}  // namespace bl::vpn_features
