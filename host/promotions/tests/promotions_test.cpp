/*
 * Drives the product by console commands and a movable clock, and checks promotions, the survey,
 * balloons, reported facts, and the stored uninstallation packets. Most checks compare printed
 * text; the packets are read from the product's storage and decoded. The steps of a test build on
 * each other, since clock moves add up and stored state survives Restart.
 */
#include "bl/core/persistent_param.h"
#include "bl/portal/messages.h"
#include "bl/vpn_features/product_facts.h"
#include "bl/vpn_features/product_info_provider.h"
#include "bl/vpn_features/settings_access.h"
#include "bl/vpn_features/smart_protection.h"
#include "host/portal/portal_transport.h"
#include "host/process/installation.h"
#include "host/reputation/zeph_client.h"
#include "testing/loopback_server.h"
#include "testing/product/product_test.h"
#include "testing/uninstall_packet_reader.h"
#include "tuva/text.h"
#include "winapi/machine/registry.h"

namespace host {
namespace {

using bl::statistics::UninstallEvent;
using testing::AllOf;
using testing::ElementsAre;
using testing::Not;
using tuva::sOk;

struct PromotionsTest : ProductTest {
    tuva::string8_t Packet(std::string_view name) {
        const auto storage = Get<product_platform::IBlPersistentStorage>();
        return product_platform::PersistentParam<tuva::string8_t>(*storage, {"", name}).Get();
    }
    std::vector<tuva::string8_t> Packets() {
        // The order is success, cancel, failure. PreparesUninstallationReports relies on it when
        // it compares outcomes and takes `packets[0]` as the success packet.
        return {Packet("SuccessUninstallStat"), Packet("CancelUninstallStat"), Packet("FailUninstallStat")};
    }
    UninstallEvent Event(std::string_view packet) {
        return vesp::UninstallPacketReader(*host().locator, packet).Event();
    }
};

TEST_F(PromotionsTest, ShowsPromotionsAMonthAfterInstallation) {
    Start();
    // Day 29 is still silent. Two more days make 31, past the month, and the first promotion
    // appears.
    EXPECT_EQ(Run("clock +29d"), "");
    EXPECT_THAT(Run("clock +2d"), HasSubstr("Question: IpProtection: "));
    Run("answer");
    Restart();
    // Now 29 + 2 + 16 = 47 days have passed. The second promotion comes only after the first was
    // answered, and across a restart.
    EXPECT_THAT(Run("clock +16d"), HasSubstr("Question: OtherDevicesInstallation: "));
}

TEST_F(PromotionsTest, ShowsTheSurveyAfterFiveConnectionsUntilItIsCompleted) {
    vesp::LoopbackServer server("https://ipm.norvane.example");
    // The text "Happy?" is what the notification has to repeat, which shows that the survey comes
    // from this content.
    server.On("/index.json", {.body = R"({"items":[{"id":"00112233-4455-6677-8899-AABBCCDDEEFF","content":
        {"type":2521109998,"value":{"messageBoxSettings":{"type":638662465,"value":{"text":"Happy?"}}}}}]})"});
    Start();
    Run("content 0x964515EE update");
    // Collects only what "disconnect" prints, so the survey has to show up there and not during
    // "connect".
    const auto connectFiveTimes = [&] {
        std::string said;
        for (int i = 0; i < 5; ++i) {
            RunLong("connect");
            said += Run("disconnect");
        }
        return said;
    };
    const auto kAsks = HasSubstr("Notification SurveyMessageBox (Happy?) opens.\n");
    // The content is loaded, but no survey has popped up yet, so there is nothing to answer.
    EXPECT_EQ(Run("survey done"), "survey: no survey is open\n");
    EXPECT_THAT(connectFiveTimes(), kAsks);
    EXPECT_EQ(Run("survey decline"), "");
    // Declining only postpones: five more connections at once bring nothing, but after four days
    // the survey returns. Once it is completed, it stays away even 121 days later.
    EXPECT_THAT(connectFiveTimes(), Not(kAsks));
    Run("clock +4d");
    EXPECT_THAT(connectFiveTimes(), kAsks);
    EXPECT_EQ(Run("survey done"), "");
    Run("clock +121d");
    EXPECT_THAT(connectFiveTimes(), Not(kAsks));
}

TEST_F(PromotionsTest, ShowsABalloonForANewDevice) {
    Start();
    Run("portal login ann open-sesame");
    const tuva::any_struct_t message(bl::portal::NewDeviceMessage{.deviceId = 77});
    // Hands the message to the transport directly, as if the portal had sent it. The ID 77 has to
    // reappear in the balloon's text.
    host().Get<PortalTransport>().Receive("1", "bot@portal.norvane.example", message);
    EXPECT_EQ(Settle(), "Balloon 0x400df (device 77 joined your account) pops up.\n");
}

TEST_F(PromotionsTest, SendsCurrentFactsToTheReputationNetwork) {
    Start();
    const std::string facts = Run("facts");
    // Counts lines, one for each fact, so a fact added to or removed from the product changes this
    // number. On a mismatch, the whole list is printed.
    EXPECT_EQ(std::ranges::count(facts, '\n'), 14) << facts;
    // The line breaks around a fact make the match cover its whole line, so a common fact can't be
    // confused with one prefixed by "User 1, ".
    EXPECT_THAT(
        facts, AllOf(HasSubstr("\nKill Switch: Disabled\n"), HasSubstr("User 1, AllowPromoMaterials: True\n"),
                     HasSubstr("User 1, Theme: DefaultLight\n")));
    Run("set killSwitchEnabled true");
    Run("news off");
    Run("wifi protect ask");
    // Each command above changes one of these facts: the kill switch, the Wi-Fi mode, and the
    // user's promotional materials.
    EXPECT_THAT(Run("facts"), AllOf(HasSubstr("\nKill Switch: Enabled\n"),
                                    HasSubstr("\nVudod Oreriruziz Mode: Propose enable VPN\n"),
                                    HasSubstr("\nUser 1, AllowPromoMaterials: False\n")));

    // Without this agreement, the client counts the network as unavailable.
    Run("agreements accept Zeph");
    ZephClient& client = host().Get<ZephClient>();
    tuva::CertificateReputation answer;
    ASSERT_EQ(client.CheckById("a.example", "", 443, {}, answer), sOk);
    // The log keeps the additional information of the last request, so the certificate check has
    // to come first.
    const auto sent = client.log().additionalInfo[ProductFacts::kSerId];
    EXPECT_THAT(std::string(sent.begin(), sent.end()), HasSubstr("Kill Switch"));

    // Without a user interface, no facts of a user are listed, only the common ones.
    Run("ui off");
    EXPECT_THAT(Run("facts"), Not(HasSubstr("User")));
}

TEST_F(PromotionsTest, DisablesWifiProtectionAtAnUpgradeUntilItsAgreementIsAccepted) {
    // Written before Start, so that the product already finds the value when it starts; the
    // package's own value is "0".
    machine.registry().SetText(PathIn(u"HKLM", kEnvironmentKey), u"UseGDPR", u"1");
    Start();
    Run("wifi protect ask");
    Run("upgrade");
    Restart();
    // Reads the settings anew at each call, so the second check sees the effect of the agreement.
    const auto isOn = [&] { return vesp::GetSettingsOrThrow(*host().locator).dozadIdorederiz.enabled; };
    EXPECT_FALSE(isOn());
    EXPECT_EQ(Run("agreements accept DozadIdorederiz"), "DozadIdorederiz is accepted.\n");
    EXPECT_TRUE(isOn());
}

TEST_F(PromotionsTest, PreparesUninstallationReports) {
    Start();
    Run("clock +10m");
    std::vector<tuva::string8_t> packets = Packets();
    std::vector<std::pair<std::uint32_t, std::uint32_t>> outcomes;
    // Each packet carries its own outcome in advance: a pair of category and code for success,
    // cancellation, and failure.
    for (const tuva::string8_t& packet : packets)
        outcomes.emplace_back(Event(packet).errorCategory, Event(packet).errorCode);
    EXPECT_THAT(outcomes, ElementsAre(std::pair(0, 0), std::pair(1, 1602), std::pair(9, 1603)));

    const UninstallEvent event = Event(packets[0]);
    tuva::string16_t installation;
    ASSERT_EQ(Get<vesp::IVespProductInfoProvider>()->GetInstallationId(installation), sOk);
    const tuva::Guid id = tuva::GuidFromString(tuva::text::Cast<tuva::string8_t>(installation));
    // The product returns the ID as text, while the packet holds bytes, so the text is parsed into
    // a Guid before comparing.
    EXPECT_EQ(event.installationId, tuva::vector_t<std::uint8_t>(id.begin(), id.end()));
    EXPECT_NE(event.webVisitorId, tuva::Guid());
    EXPECT_EQ(event.localization, "en-US");
    EXPECT_EQ(event.osMajorVer, 10);
    EXPECT_EQ(event.osBits, 64);

    // The changed variable is a probe: packets built anew would carry a different visitor. They
    // stay equal, so accepting "Zeph" here doesn't rebuild them.
    host().environment->Set(u"WebVisitorId", u"nobody");
    Run("agreements accept Zeph");
    EXPECT_EQ(Packets(), packets);

    host().environment->Set(u"UseGDPR", u"1");
    // This acceptance does rebuild the packets. With UseGDPR on, the installation and the visitor
    // are left out, but the machine ID stays.
    Run("agreements accept Dpdp");
    EXPECT_EQ(Event(Packet("FailUninstallStat")).installationId, tuva::vector_t<std::uint8_t>());
    EXPECT_EQ(Event(Packet("FailUninstallStat")).webVisitorId, tuva::Guid());
    EXPECT_EQ(Event(Packet("FailUninstallStat")).machineId, event.machineId);

    // Takes a new baseline, since the packets have just changed. Revoking "Eula" leaves them as
    // they are despite the new ZivaId; the 7 is present after "Eula" is accepted again and "Zeph"
    // revoked.
    packets = Packets();
    host().environment->Set(u"ZivaId", u"7");
    Run("agreements revoke Eula");
    EXPECT_EQ(Packets(), packets);
    Run("agreements accept Eula");
    Run("agreements revoke Zeph");
    EXPECT_EQ(Event(Packet("FailUninstallStat")).zivaId, 7);
}

}  // namespace
}  // namespace host
