// Tests messages, single sign-on, the device, and moves from an anonymous registration to an account.
#include "bl/portal/facade.h"
#include "bl/portal/messages.h"
#include "bl/portal/xmpp.h"
#include "bl/statistics/additional_info.h"
#include "host/portal/portal_transport.h"
#include "host/process/installation.h"
#include "testing/product/product_test.h"
#include "tuva/host/device_identity.h"
#include "tuva/host/portal_performers.h"
#include "tuva/text.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/disks.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using namespace bl::portal;
using namespace product_platform;
using namespace testing;
using tuva::any_struct_t;
using tuva::InterfacePtr;
using tuva::result_t;

constexpr char kBot[] = "bot@portal.norvane.example";

struct Notes {
    result_t Add(std::string_view note) {
        return text.append(text.empty() ? "" : ", ").append(note), tuva::sOk;
    }
    result_t Add(result_t result) { return Add(tuva::ToString(Code(result), {.base = 16})); }
    std::string text;
};

struct Mover final : tuva::Implements<IDeanonymizationResultCallback, IAnonymousIdDeanonymizationCallback,
                                      ITolkFacadeEvents> {
    explicit Mover(Notes& notes) : notes(notes) {}
    result_t OnFailed(result_t result) override { return notes.Add(result); }
    result_t OnSucceeded(std::u16string_view owner) override {
        return notes.Add(tuva::text::Utf16ToUtf8(owner));
    }
    result_t OnSucceeded() override { return notes.Add("moved"); }
    result_t OnOperationStarted() override { return notes.Add("started"); }
    result_t OnOperationFinished(result_t) override { return notes.Add("finished"); }
    Notes& notes;
};

struct Sender final : tuva::Implements<IXmppAckHandler, IXmppReplyHandler> {
    explicit Sender(Notes& notes) : notes(notes) {}
    result_t OnResult(result_t result) override { return notes.Add(result); }
    result_t OnAck() override { return notes.Add("ack"); }
    result_t OnReply(const any_struct_t&) override { return notes.Add("reply"); }
    Notes& notes;
};

struct PortalMovesTest : ProductTest {
    void WriteSetup(std::string_view json) {
        machine.files().MakeFolder(kDataFolder);
        machine.files().Write(PathIn(kDataFolder, u"portal.json"), json);
    }
    void StartAnonymous() {
        Start();
        ASSERT_EQ(Run("portal anonymous"), "The product is registered without an account.\n");
    }
    PortalServer& server() { return host().Get<PortalServer>(); }
    PortalClient& client() { return host().Get<PortalClient>(); }
    std::string Line(const std::string& label) {
        const std::string shown = Run("portal");
        const std::size_t begin = shown.find(label) + 9;
        return shown.substr(begin, shown.find_first_of(" \n", begin) - begin);
    }
    std::string Heard(result_t call = tuva::sOk) {
        EXPECT_EQ(call, tuva::sOk);
        Settle();
        return std::exchange(notes.text, "");
    }

    InterfacePtr<Mover> Listen() {
        const auto mover = tuva::Make<Mover>(notes);
        tuva::Check(Get<ITolkFacadeEventsSubscription>()->Subscribe(mover.get()));
        return mover;
    }
    void Plan(tuva::vector_t<PortalMoveResult> results) {
        server().Change([&](PortalSetup& setup) { setup.nextMoves = results; });
    }
    result_t ByToken(Mover& mover) {
        return Get<ITolkFacade>()->ProcessDeanonymization(server().IssueToken(u"ann")->text.view(), &mover);
    }

    Notes notes;
};

TEST_F(PortalMovesTest, MovesAnAnonymousProductToAnAccountOnce) {
    Start();
    EXPECT_EQ(Run("portal push ann"), "portal: the product isn't connected to the portal\n");
    server().Change([](PortalSetup& setup) { setup.nextRegistration = tuva::eNotFound; });
    EXPECT_EQ(Run("portal anonymous"), "portal: Not found\n");
    Run("portal anonymous");
    EXPECT_THAT(Run("portal anonymous"), HasSubstr("already registered"));
    Restart();
    EXPECT_EQ(Line("Account"), "anonymous");
    for (const auto& [name, shown] : {std::pair<std::string, std::string>("eve", "eve"), {"\xFF", "?"}})
        EXPECT_EQ(Run("portal push " + name), "portal: the portal has no account " + shown + "\n");

    EXPECT_EQ(Run("portal push ann"),
              "The portal has sent the message.\n"
              "Balloon 0x40043 \"FacadeLogic.ConnectByXmpp\" (switched to the account ann) pops up.\n");
    EXPECT_EQ(Line("Account"), "ann");
    Listen();
    EXPECT_EQ(Run("portal push ann"), "The portal has sent the message.\n");
    EXPECT_EQ(Heard(), "");
    for (const auto& [user, password] : server().Read(&PortalSetup::oneTimePasswords))
        EXPECT_THAT(Traces(), Not(HasSubstr(std::string(password))));
}

TEST_F(PortalMovesTest, IgnoresMovesFromOtherSenders) {
    StartAnonymous();
    Restart();
    const auto ticket = server().IssueOneTimePassword(u"ann");
    const any_struct_t move(RegisterAccountMessage{{}, ticket->userId, ticket->secret.c_str()});
    PortalTransport& transport = host().Get<PortalTransport>();
    transport.Receive("1", "bot@portal.norvane.example.evil.example", move);
    transport.Receive("2", kBot, {});
    transport.Receive("3", kBot, any_struct_t(PortalMessage()));
    EXPECT_EQ(Settle(), "");
    EXPECT_THAT(Traces(), HasSubstr("evil.example is no address of the portal"));

    for (int twice = 0; twice < 2; ++twice) transport.Receive("4", kBot, move);
    EXPECT_THAT(Settle(), HasSubstr("switched to the account ann"));
}

TEST_F(PortalMovesTest, RetriesAMoveByToken) {
    StartAnonymous();
    Restart();
    const auto mover = Listen();
    EXPECT_EQ(Heard(Get<ITolkFacade>()->ProcessDeanonymization("guessed", mover.get())),
              "started, a2ce0003, finished");
    EXPECT_EQ(Line("Account"), "anonymous");
    Plan({{tuva::eNetworkError, true}});
    EXPECT_EQ(Heard(ByToken(*mover)), "started, started, ann, finished");
    EXPECT_EQ(Line("Account"), "ann");
    EXPECT_EQ(Heard(ByToken(*mover)), "started, a2ce0004, finished");

    Run("portal logout");
    Run("portal anonymous");
    Plan({{tolk::eMustUnregister}});
    EXPECT_EQ(Heard(ByToken(*mover)), "started, ann, finished");
}

TEST_F(PortalMovesTest, RetriesAMoveByAnonymousId) {
    WriteSetup(R"({"anonymousIds": [{"id": "a-1", "login": "ann"}],
                   "nextMoves": [{"result": -2147483549, "mayRetry": true}]})");
    StartAnonymous();
    const auto mover = Listen();
    EXPECT_EQ(Heard(Get<ITolkFacade>()->ProcessDeanonymizationByAnonymousId("a-2", mover.get())),
              "started, a2ce0004, finished");
    EXPECT_EQ(Heard(Get<ITolkFacade>()->ProcessDeanonymizationByAnonymousId("a-1", mover.get())),
              "started, started, moved, finished");
    Restart();
    EXPECT_EQ(Line("Account"), "ann");
}

TEST_F(PortalMovesTest, StopsWithoutWaitingForThePortal) {
    WriteSetup(R"({"answerMs": 60000})");
    StartAnonymous();
    EXPECT_EQ(Heard(ByToken(*Listen())), "started");
    EXPECT_EQ(Run("portal sso"), "");
    EXPECT_THAT(Restart(), Not(HasSubstr("sign-on")));
    Run("clock +2m");
    EXPECT_EQ(Heard(), "");
    EXPECT_EQ(Line("Account"), "anonymous");
}

TEST_F(PortalMovesTest, KeepsMessagesUntilTheConnectionReturns) {
    WriteSetup(R"({"answerMs": 60000})");
    StartAnonymous();
    InterfacePtr<IXmppChannel> channel;
    tuva::Check(Get<IXmppChannelFactory>()->CreateChannel({.jid = kBot}, channel));
    const auto sender = tuva::Make<Sender>(notes);
    InterfacePtr<ICancelHandle> last;
    const auto sendThree = [&] {
        const any_struct_t message{PortalMessage()};
        tuva::Check(channel->Send(message, static_cast<IXmppAckHandler*>(sender.get())));
        tuva::Check(channel->SendAndWaitAck(message, sender.get(), nullptr));
        tuva::Check(channel->SendAndWaitReply(message, sender.get(), &last));
        Settle();
    };
    const auto inAMinute = [&] { return Run("clock +1m"), Heard(); };

    sendThree();
    EXPECT_EQ(Heard(last->Cancel()), "80000051");
    client().SetConnected(false);
    const std::string lost(tuva::ToString(Code(tuva::eNetworkError), {.base = 16}));
    EXPECT_EQ(inAMinute(), lost + ", " + lost);

    sendThree();
    EXPECT_EQ(inAMinute(), "");
    client().SetConnected(true);
    EXPECT_EQ(Heard(), "");
    EXPECT_EQ(inAMinute(), "0, ack, reply");

    const auto stamp = tuva::Cast<PortalMessage>(host().Get<PortalTransport>().sent().back().message);
    EXPECT_THAT(stamp.productVersion.c_str(), StartsWith("21.26"));
    EXPECT_EQ(std::tie(stamp.osCode, stamp.deviceType), std::tuple(1, 1));
}

TEST_F(PortalMovesTest, KeepsTheSignOnProvidersForOneDay) {
    WriteSetup(R"({"signOnResult": -2147483549})");
    Start();
    EXPECT_EQ(Run("portal sso"), "{Account_portal_option}\n");
    WriteSetup(R"({"signOnProviders": [{"id": "One"}, {"id": "Two", "isAvailable": false}]})");
    Restart();
    EXPECT_EQ(Run("portal sso"), "One\nTwo (not available)\n");

    WriteSetup(R"({"signOnProviders": [{"id": "Three"}, {"id": "Four", "isHidden": true}]})");
    Restart();
    EXPECT_EQ(Run("portal sso"), "One\nTwo (not available)\n");
    Run("clock +25h");
    EXPECT_EQ(Run("portal sso"), "Three\n");
}

TEST_F(PortalMovesTest, DerivesTheHardwareIdFromTheDisk) {
    // printf S-1-5-21-1-2-3WD-WX11A23456 | md5sum, but with FFFF as the first digits; the machine's board has
    // no usable serial number
    constexpr char kId[] = "{FFFFD7AA-ADBD-F958-EFC1-D8A68B5D9DBE}";
    machine.accounts().SetDomainSid("S-1-5-21-1-2-3");
    machine.disks().SetSerial(0, "WD-WX11A23456");
    StartAnonymous();
    EXPECT_EQ(Line("Device"), kId);
    EXPECT_EQ(client().device()->hardwareId, kId);
    EXPECT_EQ(Get<ITestModeSettings>()->AreTestValuesAllowed(), tuva::sFalse);
    tuva::vector_t<std::uint8_t> bytes;
    EXPECT_EQ(
        Get<IZephAdditionalInfoProvider>()->GetAdditionalInfo(bl::statistics::DwelHardwareId::kSerId, bytes),
        tuva::sOk);

    Run("reboot");
    Restart();
    EXPECT_EQ(Line("Device"), kId);
    Run("machine disk WD-WX11A99999");
    Restart();
    EXPECT_THAT(Line("Device"), AllOf(StartsWith("{FFFF"), Ne(kId)));
}

}  // namespace
}  // namespace host
