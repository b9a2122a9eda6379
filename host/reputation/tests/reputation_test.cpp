/*
 * Checks the reputation client and the Wi-Fi reputation service from the product's side. The tests
 * start the product, drive it mostly with console commands through `Run`, and compare the printed
 * text or what the two services recorded. Where no command is used, they call the interfaces
 * directly or fire the events themselves. Network use depends on the agreement "Zeph", so tests
 * that need it begin with `StartAllowed` instead of `Start`.
 */
#include "bl/agreements/acceptance_statistic.h"
#include "bl/core/init_mode.h"
#include "bl/core/logic.h"
#include "bl/network/zeph.h"
#include "bl/updater/hotfix_events.h"
#include "host/reputation/wifi_reputation.h"
#include "host/reputation/zeph_client.h"
#include "testing/product/product_test.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"

namespace host {
namespace {

using namespace product_platform;
using testing::Not;
using tuva::sOk;

const auto kAsks = HasSubstr("Question: The reputation network has moved to a national segment");

struct ReputationTest : ProductTest {
    void StartAllowed() {
        Start();
        Run("agreements accept Zeph");
    }
    ZephClient& client() { return host().Get<ZephClient>(); }
    // Goes through global first because `SetSegment` ignores a segment that is already set: going
    // from north to north would notify nobody. The comma operator drops the first output and
    // returns only that of the switch to north.
    std::string Return() { return Run("zeph segment global"), Run("zeph segment north national"); }
};

TEST_F(ReputationTest, AsksTheUserToAcceptANationalSegment) {
    StartAllowed();
    EXPECT_EQ(Run("zeph"), "The reputation network is available, in the segment global.\n");
    EXPECT_THAT(Run("zeph segment north national"),
                AllOf(HasSubstr("in the national segment north.\n"), kAsks));
    Run("refuse");
    EXPECT_THAT(Restart(), Not(kAsks));  // no other segment is stored yet
    // A refusal isn't remembered as an answer: the next switch to north asks again, and so does a
    // restart.
    EXPECT_THAT(Return(), kAsks);
    EXPECT_THAT(Restart(), kAsks);
    // The question takes a bare `answer`. The extra word is turned down, so the question is still
    // open for the next command.
    EXPECT_THAT(Run("answer no"), HasSubstr("without more words"));
    Run("answer");
    EXPECT_THAT(Return(), Not(kAsks));
    EXPECT_THAT(Restart(), Not(kAsks));
    // The acceptance holds only for a time. After 184 days the same switch that was silent above
    // asks again, once the unrelated question that comes first is answered.
    EXPECT_THAT(Run("clock +184d"), HasSubstr("Question: IpProtection"));
    Run("answer");
    EXPECT_THAT(Return(), kAsks);
    // Accepts through the interface instead of the console, which must silence the question for
    // later switches as well.
    EXPECT_EQ(Get<IZEPHMonitor>()->AcceptSegment(ZephSegmentKind::National, "north"), sOk);
    Settle();
    EXPECT_THAT(Run("answer"), HasSubstr("answer: "));
    EXPECT_THAT(Return(), Not(kAsks));
}

TEST_F(ReputationTest, ReportsChangesOfItsAvailability) {
    // Adds one letter for each event, "a" for availability and "p" for a ping, in upper case when
    // the value is true. The string thus shows both the order and the values.
    struct Sink final : tuva::Implements<tuva::IZephAvailabilityEvents, tuva::IZephPingEvents> {
        tuva::result_t OnAvailableStateChanged(bool available) override {
            return heard += available ? "A" : "a", sOk;
        }
        tuva::result_t OnPingFinished(bool online) override { return heard += online ? "P" : "p", sOk; }
        std::string heard;
    };
    StartAllowed();
    const auto sink = tuva::Make<Sink>();
    // One pointer is enough for both kinds of events, since `Subscribe` asks the object for each
    // interface it knows.
    tuva::IZephPingEvents* const any = sink.get();
    ASSERT_EQ(Get<tuva::IZephStatusProvider>()->Subscribe(any), sOk);
    EXPECT_THAT(Run("zeph off"), HasSubstr("is not available"));
    // The repeated "off" changes nothing and is silent. The first "off" gives "ap" and the "on"
    // gives "AP"; the last "off" comes after `Unsubscribe`, so "apAP" remains.
    Run("zeph off"), Run("zeph on");
    ASSERT_EQ(Get<tuva::IZephStatusProvider>()->Unsubscribe(any), sOk);
    Run("zeph off");
    EXPECT_EQ(sink->heard, "apAP");
}

TEST_F(ReputationTest, ReceivesNoRequestsWithoutItsAgreement) {
    Start();
    // `lastRequest` is set only for requests that got past the availability check, so it tells a
    // sent request from a refused one.
    const auto sent = [&] { return host().Get<ZephWifiReputation>().lastRequest().has_value(); };
    const auto checked = [&] {
        tuva::CertificateReputation answer;
        return client().CheckById("a.example", "", 443, {}, answer);
    };
    EXPECT_EQ(Run("wifi join Home wpa2 Tr0ub4dor3"), "Home: Public, secure.\n");
    EXPECT_FALSE(sent());
    EXPECT_EQ(checked(), tuva::eNotReady);
    Run("agreements accept Zeph");
    EXPECT_TRUE(sent()) << "the missing verdict is asked for";
    EXPECT_EQ(checked(), sOk);

    Run("agreements revoke Zeph");
    // The network itself was never switched off here; the missing agreement alone makes it
    // unavailable.
    EXPECT_THAT(Run("zeph on"), HasSubstr("is not available without the agreement \"Zeph\", in the"));
    Restart();
    EXPECT_FALSE(sent());
    EXPECT_EQ(checked(), tuva::eNotReady);
}

TEST_F(ReputationTest, ReceivesProxyChangesAndWakeUps) {
    Start();
    // The start may already have counted changes, so only differences are compared.
    const int before = client().log().networkChanges;
    Run("proxy gate.example:8080");
    Run("locale de");
    host().power->Fire(&tuva::ISystemPowerEvents::OnSystemSuspending);
    EXPECT_EQ(client().log().networkChanges - before, 1);
    host().power->Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp);
    EXPECT_EQ(client().log().networkChanges - before, 3)
        << "one for the wake-up, and one for the end of standby";
}

TEST_F(ReputationTest, ReturnsTheCachedHardwareIdDuringAMigration) {
    struct Migration final : tuva::Implements<IInitMode> {
        bool IsInitMode() override { return true; }
        std::uint32_t GetInitMode() override { return BL_INITMODE_MIGRATION; }
        bool CheckInitModeOnStart() override { return false; }
    };
    Start();
    // Added after `Start`, so the start itself runs without the migration mode and only the query
    // below meets it.
    host().locator->AddAll(tuva::Make<Migration>());
    tuva::vector_t<std::uint8_t> id;
    EXPECT_EQ(
        Get<IZephAdditionalInfoProvider>()->GetAdditionalInfo(bl::statistics::DwelHardwareId::kSerId, id),
        sOk);
    EXPECT_FALSE(id.empty());
}

TEST_F(ReputationTest, ReceivesTheHotfixAndAdditionalData) {
    Start();
    using Event = IHotfixUpdateFinishedEvent;
    {
        tuva::InterfacePtr<tuva::ISubscriptionTo<Event>> hub;
        tuva::Check(host().locator->GetInterface(tuva::kFiringIid<Event>, 0, hub.PutVoid()));
        // The subscription interface is cast to the hub behind it to reach `Fire`. This relies on
        // the locator returning an `EventsHub<Event>` for this identifier.
        static_cast<EventsHub<Event>&>(*hub).Fire(&Event::OnHotfixUpdateFinished, u"a");
    }
    Run("reboot");
    Stop();
    machine.clock().Advance(std::chrono::minutes(1));
    machine.Reboot();
    machine.accounts().LogOn(u"User", 1);
    StartAllowed();
    // The client records its settings when it starts, so the name fired in the first run shows up
    // only after this second start.
    EXPECT_EQ(client().log().settings.productHotfix, u"a");

    tuva::CertificateReputation answer;
    ASSERT_EQ(client().CheckById("a.example", "", 443, {}, answer), sOk);
    // No reputation was set for this host, so the answer is the default one, with the code that
    // `CheckById` passes for unknown certificates: `kSendChain`, here 1.
    EXPECT_EQ(std::pair(answer.verdict, answer.code),
              std::pair(tuva::CertificateReputation::Verdict::Unknown, 1u));
    EXPECT_FALSE(
        client().log().additionalInfo[licensing::agreements::AgreementAcceptanceStatistic::kSerId].empty());
}

}  // namespace
}  // namespace host
