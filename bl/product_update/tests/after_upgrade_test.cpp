#include "after_upgrade.h"

#include "bl/core/init_mode.h"
#include "bl/portal/automatic_registration.h"
#include "bl/portal/identity.h"
#include "product_update_fixture.h"

namespace bl::product_update {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

struct Portal final : tuva::Implements<ITolkClientInfoProvider, ITolkPreinstalledCredentialsRegistration> {
    result_t GetConnectionStatus(tolk::ConnectionStatus& now) override { return now = status, sOk; }
    result_t GetUserId(tuva::string8_t&) override { return tuva::eNotImplemented; }
    result_t RegisterWithPreinstalledCredentials() override { return tuva::eNotImplemented; }
    result_t DiscardRegistration(bool) override { return tuva::eNotImplemented; }
    result_t IsRegistrationAvalible() override { return sOk; }
    result_t GetRegistrationLogin(string16_t&, bool&) override { return tuva::eNotImplemented; }
    tolk::ConnectionStatus status = tolk::ConnectionStatus::Unregistered;
};

struct AfterUpgradeTest : ProductUpdateTest {
    AfterUpgradeTest() {
        Put<ITolkClientInfoProvider>(portal);
        Put<ITolkPreinstalledCredentialsRegistration>(portal);
        environment->Set(u"Localization", u"de");
    }
    // Simulates the first start of the new version after a setup with this result.
    tuva::InterfacePtr<IProductUpdate> Upgrade(const char16_t* from, std::uint32_t category = 0) {
        environment->Set(u"UpgradedFromProductVersion", from);
        setup->Report(MakeSetupResultLocation(*locator), category, 0, true);
        Fire(&IPostInstallEvent::OnPostInstall, InstallReason::Upgrade);
        return Get<IProductUpdate>();
    }
    const tuva::InterfacePtr<Portal> portal = tuva::Make<Portal>();
};

TEST_F(AfterUpgradeTest, ParsesThePreviousProductAndVersion) {
    const struct {
        const char16_t* text;
        ProductId product;
        std::uint32_t major, minor;
    } cases[] = {
        {u"vesp;21.3.0.1;", ProductId::Vesp, 21, 3},         {u"x;y;vesp;21.13.2;", ProductId::Vesp, 21, 13},
        {u"VESP;21.3;", ProductId::Undefined, 21, 3},        {u"vesp;21;", ProductId::Undefined, 0, 0},
        {u"vesp;21.3", ProductId::Undefined, 0, 0},          {u";21.3;", ProductId::Undefined, 0, 0},
        {u"vesp;99999999999.3;", ProductId::Undefined, 0, 0}};
    for (const auto& [text, product, major, minor] : cases) {
        environment->Set(u"UpgradedFromProductVersion", text);
        const UpgradeOrigin origin = GetUpgradeOrigin(*locator, tracer.get());
        EXPECT_EQ(std::tuple(origin.product, origin.major, origin.minor), std::tuple(product, major, minor))
            << cases - &cases[0];
    }
}

TEST_F(AfterUpgradeTest, DetectsWhenGdprCompatibilityHasChanged) {
    environment->Set(u"LocsAreGDPRComplientSince2101", u"fr;;DE;en-us");
    environment->Set(u"LocsAreGDPRComplientSince2121", u"de;fr");
    const auto changed = [&](const char16_t* language, std::uint32_t major, std::uint32_t minor) {
        environment->Set(u"Localization", language);
        return IsGdprCompatibilityChanged(*locator, tracer.get(), {.major = major, .minor = minor});
    };
    EXPECT_TRUE(changed(u"de", 21, 15));
    EXPECT_FALSE(changed(u"de", 21, 21));
    EXPECT_TRUE(changed(u"fr", 20, 2));
    EXPECT_FALSE(changed(u"fr", 21, 5));
    EXPECT_TRUE(changed(u"en-US", 20, 2));
    EXPECT_FALSE(changed(u"en", 20, 2));
    EXPECT_FALSE(changed(u"", 20, 2));
}

TEST_F(AfterUpgradeTest, ShowsNewAgreementsAndKeepsAcceptedOnes) {
    environment->Set(u"ShouldShowNewAgreements", u"1");
    environment->Set(u"UseGDPR", u"1");
    portal->status = tolk::ConnectionStatus::Connected;
    for (const char* const id : {"Zeph", "Marketing", "RuvuVpnStatement", "MyNorvane"})
        agreements->Answer(id, false);
    agreements->Answer("MyNorvaneFeatures", true);
    const auto update = Upgrade(u"vesp;20.4;");

    bool show = false;
    EXPECT_EQ(update->ShouldShowUpgradeSuccess(show), sOk);
    EXPECT_TRUE(show);
    // The user had already agreed to these two in the old version.
    EXPECT_EQ(agreements->IsAgreementAccepted("MyNorvane"), sOk);
    EXPECT_EQ(agreements->IsAgreementAccepted("PangoVpnStatement"), sOk);
    IProductUpdate::Texts ids;
    EXPECT_EQ(update->GetAgreementIdsToShow(ids), sOk);
    EXPECT_THAT(ids, ElementsAre("Marketing", "Zeph"));
    EXPECT_EQ(update->GetAgreementIdsToRead(ids), sOk);
    EXPECT_THAT(ids, UnorderedElementsAre("Eula", "MyNorvane", "MyNorvaneFeatures", "PangoVpnStatement"));
    string16_t text;
    EXPECT_EQ(update->GetUpgradedFromVersionText(text), sOk);
    EXPECT_EQ(text, u"20.4");

    EXPECT_EQ(update->ResetUpgradeSuccess(), sOk);
    EXPECT_EQ(update->ShouldShowUpgradeSuccess(show), sOk);
    EXPECT_FALSE(show);
}

TEST_F(AfterUpgradeTest, AcceptsNoAgreementsWhenThePreviousVersionIsUnknown) {
    environment->Set(u"UseGDPR", u"1");
    environment->Set(u"LocsAreGDPRComplientSince2101", u"de");
    portal->status = tolk::ConnectionStatus::Connected;
    product->unified = true;
    const auto accepted = [&](const char16_t* from) {
        for (const char* const id : {"MyNorvane", "PangoVpnStatement"}) agreements->Answer(id, false);
        Upgrade(from);
        Start();
        return agreements->IsAgreementAccepted("MyNorvane") == sOk ||
               agreements->IsAgreementAccepted("PangoVpnStatement") == sOk;
    };
    EXPECT_FALSE(accepted(u"vesp;?;"));
    Restart();
    Store("ProductUpdate", "ShouldShowUpgradeSuccess", 0u);
    EXPECT_TRUE(accepted(u"vesp;20.4;"));
    agreements->Answer("MyNorvane", false);  // the next start keeps this answer
    Restart();
    Start();
    EXPECT_NE(agreements->IsAgreementAccepted("MyNorvane"), sOk);
}

TEST_F(AfterUpgradeTest, ShowsNothingAfterAFailedUpgrade) {
    const auto update = Upgrade(u"vesp;20.4;", 3);
    std::uint32_t kind = 7;
    EXPECT_EQ(update->GetUpgradeSuccessKind(kind), sOk);
    EXPECT_EQ(kind, 0);
    EXPECT_NE(agreements->IsAgreementAccepted("PangoVpnStatement"), sOk);
    IProductUpdate::Texts ids;
    EXPECT_EQ(update->GetAgreementIdsToShow(ids), sOk);
    EXPECT_THAT(ids, IsEmpty());
}

}  // namespace
}  // namespace bl::product_update
