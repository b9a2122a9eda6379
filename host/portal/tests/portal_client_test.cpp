/*
 * Exercises PortalClient against the PortalServer in the same host and compares the callbacks it
 * raises as one string. The fixture subscribes a Heard object to five event interfaces, and Heard
 * appends one word for each callback. EventsAfter checks the result of a call, lets the host
 * settle, then returns and empties the record, so a test sees just the events since its previous
 * check, in their order. The last test needs no client and drives PortalOperation directly.
 */
#include "host/portal/portal_client.h"

#include "host/portal/portal_operation.h"
#include "testing/product/product_test.h"
#include "tuva/text.h"

namespace host {
namespace {

using namespace testing;
using tuva::result_t;

// Also records in which statuses the login can be read.
struct Heard final
    : tuva::Implements<ITolkConnectionStatusEvent, ITolkRegistrationEvents, ITolkOwnerIdChangedEvent,
                       ITolkConnectionErrorEvent, ITolkInfrastructureUnavailableEvent> {
    explicit Heard(PortalClient& client) : client(client) {}

    result_t OnConnectionStatusChanged(tolk::ConnectionStatus status) override {
        tuva::string16_t login;
        // Asking from inside the callback shows that the login is in place by the time the status
        // is reported. The tests expect "+login" at status 4 and at no other.
        const bool readable = client.GetAccountLogin(login) == tuva::sOk;
        return Note(std::to_string(static_cast<int>(status)) + (readable ? "+login" : ""));
    }
    result_t OnRegistered(bool) override { return Note("registered"); }
    result_t OnRegistrationError(result_t) override { return Note("error"); }
    result_t OnOwnerIdChanged(std::u16string_view id) override { return Note(tuva::text::Utf16ToUtf8(id)); }
    result_t OnConnectionError(result_t) override { return Note("lost"); }
    result_t OnTolkInfrastructureUnavailable() override { return Note("unavailable"); }

    result_t Note(std::string_view event) {
        // SetUp creates this object on the test's thread, so a client that called its subscribers
        // directly from within a call such as RegisterByToken would fail here.
        EXPECT_NE(std::this_thread::get_id(), caller);
        events.append(events.empty() ? "" : " ").append(event);
        return tuva::sOk;
    }

    PortalClient& client;
    const std::thread::id caller = std::this_thread::get_id();
    std::string events;
};

struct PortalClientTest : ProductTest {
    void SetUp() override {
        Start();
        heard = tuva::Make<Heard>(client());
        Listen<ITolkConnectionStatusEvent, ITolkRegistrationEvents, ITolkOwnerIdChangedEvent,
               ITolkConnectionErrorEvent, ITolkInfrastructureUnavailableEvent>();
    }
    // The fold makes one Subscribe call for each listed interface. One left out here would be
    // implemented by Heard but never called.
    template <class... E>
    void Listen() {
        (tuva::Check(Get<tuva::ISubscriptionTo<E>>()->Subscribe(heard.get())), ...);
    }

    PortalClient& client() { return host().Get<PortalClient>(); }
    PortalServer& server() { return host().Get<PortalServer>(); }
    std::string NewToken() { return std::string(server().IssueToken(u"ann")->text.view()); }
    // The call has already returned when this body runs, but its events may still be on their way,
    // hence Settle before the record is taken.
    std::string EventsAfter(result_t call = tuva::sOk) {
        EXPECT_EQ(call, tuva::sOk);
        Settle();
        return std::exchange(heard->events, {});
    }

    tuva::InterfacePtr<Heard> heard;
};

TEST_F(PortalClientTest, TakesItsSettingsFromTheModule) {
    const auto parameters = client().parameters();
    ASSERT_TRUE(parameters);
    EXPECT_EQ(parameters->applicationId, 28);
    EXPECT_NE(parameters->appInfo.applicationId, 0);
    EXPECT_EQ(parameters->portalUrl, u"");

    host().environment->Set(u"TolkSsoPassiveUrl", u"https://own.example");
    product_platform::TolkSettings settings;
    EXPECT_EQ(Get<product_platform::ITolkSettings>()->GetSettings(settings), tuva::sOk);
    EXPECT_EQ(settings.facade.uisUrl, u"https://uis.norvane.example");
    EXPECT_EQ(settings.ssoUrl, u"https://own.example");
}

TEST_F(PortalClientTest, AcceptsEachTokenOnlyOnce) {
    const std::string token = NewToken();
    EXPECT_EQ(client().Unregister(), tuva::eInvalidState);
    EXPECT_EQ(EventsAfter(client().CancelRegistration()), "");
    EXPECT_EQ(EventsAfter(client().RegisterByToken(u"ann", "guessed")), "1 error 0");
    EXPECT_EQ(EventsAfter(client().RegisterByToken(u"", token)), "1 3 4+login registered ann");
    // The refusal shows in the return value alone. Any event from it would turn up in the next
    // check, which expects just "5 0".
    EXPECT_EQ(client().RegisterByToken(u"", NewToken()), tuva::eInvalidState);
    EXPECT_EQ(EventsAfter(client().Unregister()), "5 0");

    EXPECT_EQ(EventsAfter(client().RegisterByToken(u"", token)), "1 error 0");
    // No "ann" at the end this time: the owner is the same as before the sign-out, so there is no
    // change to report.
    EXPECT_EQ(EventsAfter(client().RegisterByToken(u"", NewToken())), "1 3 4+login registered");
}

TEST_F(PortalClientTest, NeverCompletesACanceledRegistration) {
    server().Change([](PortalSetup& setup) { setup.registerMs = 60'000; });
    EXPECT_EQ(EventsAfter(client().RegisterByToken(u"", NewToken())), "1");
    EXPECT_EQ(EventsAfter(client().CancelRegistration()), "0");
    // The answer to the canceled registration would be due now. If it had any effect, its events
    // would come before the "1" in the next check, because nothing empties the record in between.
    Run("clock +1m");
    EXPECT_EQ(EventsAfter(client().RegisterByToken(u"", NewToken())), "1");
    Run("clock +1m");
    EXPECT_EQ(EventsAfter(), "3 4+login registered ann");
}

TEST_F(PortalClientTest, DelaysEventsWhilePaused) {
    EventsAfter(client().RegisterByToken(u"", NewToken()));
    EXPECT_EQ(client().Pause(), tuva::sOk);
    client().RaiseConnectionError(tuva::eNetworkError);
    // SetConnected succeeds during the pause and just its event waits. Resume then delivers all
    // three events in the order they were raised.
    EXPECT_TRUE(client().SetConnected(false));
    client().RaiseInfrastructureUnavailable();
    EXPECT_EQ(EventsAfter(), "");
    EXPECT_EQ(EventsAfter(client().Resume()), "lost 2 unavailable");
    EXPECT_TRUE(client().SetConnected(true));
    EXPECT_EQ(EventsAfter(), "4+login");
}

TEST_F(PortalClientTest, NeverCallsBackAfterAnOperationIsCanceled) {
    tuva::InterfacePtr<PortalOperation> answered;
    // The callback captures the variable by reference, so it must be declared before the operation
    // is made. An operation still counts as running while its callback runs.
    answered = tuva::Make<PortalOperation>([&] { EXPECT_TRUE(answered->IsRunning()); });
    const auto cancelled = tuva::Make<PortalOperation>([] { FAIL(); });
    EXPECT_EQ(answered->Wait(0), tuva::eOperationTimeout);
    answered->Finish();
    EXPECT_EQ(answered->Wait(1000), tuva::sOk);

    EXPECT_EQ(cancelled->Cancel(), tuva::sOk);
    cancelled->Finish();
    EXPECT_FALSE(cancelled->IsRunning());
}

}  // namespace
}  // namespace host
