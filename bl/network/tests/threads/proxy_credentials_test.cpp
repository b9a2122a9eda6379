/*
 * Plays both ends of a request for proxy credentials and checks what callers receive, what the
 * user is asked and what is saved. A request reaches the fake user as a prompt, and the fake keeps
 * the callback that came with it. Complete answers through that callback, the fake checker gives
 * its verdict, and the result goes to the caller's log. Prompts and answers pile up in their logs
 * until a test takes them, so forgotten entries show up in a later expectation.
 */
#include <future>

#include "bl/notifications/questions.h"
#include "proxy_fixture.h"
#include "winapi/time.h"

namespace bl::network {
namespace {

using tuva::eOperationCancelled;
using Verdict = CredentialsVerdict;

// Simulates the user's answers and the check of credentials.
struct FakeUser final : tuva::Implements<IActionRequestResolver, IProxyCredentialsChecker> {
    // Shares its flag with the fake, so a test can still see whether a prompt was closed after the
    // handle itself is gone.
    struct Handle final : tuva::Implements<IActionRequest> {
        explicit Handle(std::shared_ptr<std::atomic<bool>> open) : open(std::move(open)) {}
        result_t Revoke() override { return *open = false, sOk; }
        const std::shared_ptr<std::atomic<bool>> open;
    };

    result_t PushRequest(UiSessionId selector, bool wait, std::uint32_t kind, const ActionRequest& request,
                         IActionRequestCallback* asker, InterfacePtr<IActionRequest>& handle) override {
        EXPECT_EQ(kind, 0x1E937D66);
        // A prompt that may wait is tied to no session, while an immediate one is offered to any
        // session.
        EXPECT_EQ(selector, wait ? UiSessionId::Invalid : UiSessionId::Any);
        // With nobody present, the immediate attempt fails and a second one that waits is
        // accepted.
        if (absent && !wait) return tuva::eNotFound;
        if (Failed(pushResult)) return pushResult;
        const auto& question = tuva::Cast<ProxyCredentialsPromptRequest>(request.payload);
        std::scoped_lock lock(mutex);
        // A newer prompt replaces the callback and the flag, so Complete and the checks of open
        // refer to the latest prompt.
        callback = InterfacePtr(asker);
        handle = tuva::Make<Handle>(open = std::make_shared<std::atomic<bool>>(true));
        // An entry is the hint's number followed by the user and host, such as "0 old@gate".
        return prompts.Add(std::to_string(static_cast<int>(question.hint)) + " " +
                           std::string(tuva::text::Utf16ToUtf8(question.userName + u'@' + question.host)));
    }
    result_t CheckCredentials(const ProxyTarget&, const ProxyCredentials&, Verdict& answer) override {
        // Runs before the verdict is returned, so a test can cancel or add requests in the middle
        // of a check.
        if (whileChecking) whileChecking();
        return answer = verdict, sOk;
    }
    InterfacePtr<IActionRequestCallback> Asker() {
        std::scoped_lock lock(mutex);
        return callback;
    }

    std::mutex mutex;
    InterfacePtr<IActionRequestCallback> callback;
    std::shared_ptr<std::atomic<bool>> open;
    Log prompts;
    bool absent = false;
    result_t pushResult = sOk;
    Verdict verdict = Verdict::Valid;
    std::function<void()> whileChecking;
};

struct Caller final : tuva::Implements<IProxyCredentialsCallback> {
    result_t OnCredentials(const ProxyServer& server) override {
        return log.Add(ProxyFixture::Describe(server));
    }
    result_t OnError(result_t error) override {
        // Errors are logged as hexadecimal text; tuva::eAccessDenied, for example, becomes
        // "80000045".
        return log.Add(std::string(tuva::ToString(Code(error), {.base = 16})));
    }
    Log log;
};

// The logged form of eOperationCancelled.
constexpr char kCancelled[] = "80000051";

struct ProxyCredentialsTest : ProxyFixture {
    ProxyCredentialsTest() {
        locator->Add(InterfacePtr<IActionRequestResolver>(user), IActionRequestResolver::kServiceKey);
        Put<IProxyCredentialsChecker>(user);
    }
    result_t Request(const ProxyServer& server) {
        // The handle of the previous request is overwritten, so a test that needs it later has to
        // copy it first.
        return Get<IProxyCredentialsAsyncRequester>()->RequestCredentialsAsync(0, server, caller.get(),
                                                                               &request);
    }
    result_t Request() { return Request(Server(u"gate")); }
    // The default answer is empty, which together with sOk is an error of its own.
    void Complete(result_t result, const tuva::any_struct_t& answer = {}) {
        EXPECT_EQ(user->Asker()->OnRequestCompleted(result, answer), sOk);
        Settle();
    }
    static tuva::any_struct_t Typed(std::string_view block, bool save = false) {
        // The block is the password as FakePasswordCrypt encrypts it, so it needs a leading "#"
        // unless it is empty.
        return tuva::any_struct_t(ProxyCredentialsPromptAnswer{u"ann", {block.begin(), block.end()}, save});
    }
    std::vector<std::string> Answers() { return Settle(), caller->log.Take(); }

    const InterfacePtr<FakeUser> user = tuva::Make<FakeUser>();
    const InterfacePtr<Caller> caller = tuva::Make<Caller>();
    InterfacePtr<IProxyCredentialsRequest> request;
};

TEST_F(ProxyCredentialsTest, AnswersAllRequestsForAProxyWithOnePrompt) {
    user->absent = true;
    EXPECT_EQ(Request(Server(u"gate", u"old", u"refused")), sOk);
    // Hosts are compared without regard to case, so this request joins the open prompt. Its answer
    // keeps the spelling that its caller used.
    EXPECT_EQ(Request(Server(u"GATE")), sOk);
    Complete(sOk, Typed("#secret"));
    EXPECT_THAT(user->prompts.Take(), ElementsAre("0 old@gate"));
    EXPECT_THAT(Answers(), ElementsAre("ann:secret@gate:8080", "ann:secret@GATE:8080"));
    // Cancelling after the answer succeeds but does not call the caller a second time.
    EXPECT_EQ(request->Cancel(), sOk);
    EXPECT_THAT(Answers(), IsEmpty());
    EXPECT_EQ(Saved(), ProxySettings());
    EXPECT_THAT(Traces(), Not(HasSubstr("secret")));
}

TEST_F(ProxyCredentialsTest, PromptsForEachProxySeparately) {
    // One prompt is open at a time, so cafe has to wait until work is answered. The last name
    // equals the second except for case and shares its prompt.
    for (const auto* proxy : {u"work", u"cafe", u"hotel", u"Cafe"}) EXPECT_EQ(Request(Server(proxy)), sOk);
    EXPECT_THAT(user->prompts.Take(), ElementsAre("0 @work"));
    Complete(sOk, Typed("#secret"));
    EXPECT_THAT(Answers(), ElementsAre("ann:secret@work:8080"));
    EXPECT_THAT(user->prompts.Take(), ElementsAre("0 @cafe"));
    ProxyServer otherPort = Server(u"cafe");
    // Another port makes it another proxy, so the answer for cafe on port 8080 does not serve this
    // request.
    otherPort.port = 3128;
    EXPECT_EQ(Request(otherPort), sOk);
    Complete(sOk, Typed("#hot"));
    EXPECT_THAT(Answers(), ElementsAre("ann:hot@cafe:8080", "ann:hot@Cafe:8080"));
    // Cancels the request for port 3128, which is still queued. The open prompt belongs to hotel
    // and stays open until it fails.
    EXPECT_EQ(request->Cancel(), sOk);
    EXPECT_TRUE(*user->open);
    Complete(tuva::eAccessDenied);
    EXPECT_THAT(Answers(), ElementsAre(kCancelled, "80000045"));

    // Canceling a prompt also ends the requests for other proxies.
    for (const auto* proxy : {u"work", u"cafe"}) EXPECT_EQ(Request(Server(proxy)), sOk);
    Complete(eOperationCancelled);
    EXPECT_THAT(Answers(), ElementsAre(kCancelled, kCancelled));
}

TEST_F(ProxyCredentialsTest, SavesCredentialsOnlyForTheManualProxyIfOneIsSet) {
    const ProxySettings chosen{.useIEProxySettings = false, .host = u"other", .port = 8080};
    EXPECT_EQ(Request(), sOk);
    // A manual proxy is chosen while the prompt for gate is open. The caller still gets the
    // credentials, but saving them would attach them to the wrong proxy.
    Set(chosen);
    Complete(sOk, Typed("#secret", true));
    EXPECT_THAT(Answers(), ElementsAre("ann:secret@gate:8080"));
    EXPECT_EQ(Saved(), chosen);
    EXPECT_EQ(Request(Server(u"Other")), sOk);
    Complete(sOk, Typed("#secret", true));
    // The password is saved in its encrypted form.
    EXPECT_EQ(Saved().password, u"#secret");
}

TEST_F(ProxyCredentialsTest, UsesSavedCredentialsUnlessTheProxyRejectedThem) {
    EXPECT_EQ(Request(), sOk);
    Complete(sOk, Typed("#secret", true));
    EXPECT_EQ(
        Saved(),
        (ProxySettings{
            .host = u"gate", .port = 8080, .userName = u"ann", .password = u"#secret", .useAuth = true}));
    Answers(), user->prompts.Take();

    // The rejected password differs from the saved one, so the saved one is worth trying and no
    // prompt is needed.
    EXPECT_EQ(Request(Server(u"Gate", u"ann", u"older")), sOk);
    EXPECT_THAT(Answers(), ElementsAre("ann:secret@Gate:8080"));
    // The first request names exactly the saved credentials, which the proxy has therefore
    // rejected. The second is for a proxy without saved ones. Both have to prompt.
    for (const ProxyServer& server : {Server(u"gate", u"ann", u"secret"), Server(u"other")}) {
        EXPECT_EQ(Request(server), sOk);
        EXPECT_EQ(request->Cancel(), sOk);
    }
    EXPECT_THAT(user->prompts.Take(), ElementsAre("0 ann@gate", "0 @other"));
}

TEST_F(ProxyCredentialsTest, NeverPromptsInOtherProducts) {
    environment->Set(u"ProductType", u"vesp2");
    // Without saved credentials there is nothing to return, so the request fails at once. With
    // them, below, it is answered without a prompt.
    EXPECT_EQ(Request(), eOperationCancelled);
    Set({.userName = u"ann", .password = u"#secret", .useAuth = true});
    EXPECT_EQ(Request(), sOk);
    EXPECT_THAT(Answers(), ElementsAre("ann:secret@gate:8080"));
    EXPECT_THAT(user->prompts.Take(), IsEmpty());
}

TEST_F(ProxyCredentialsTest, StopsPromptingAfterThreeWrongAnswers) {
    EXPECT_EQ(Request(), sOk);
    // The hint of the next prompt reflects the last verdict: 1 after Incorrect and 2 after
    // AccountLocked. The third failure brings no prompt but a cancellation.
    for (const Verdict verdict : {Verdict::Incorrect, Verdict::AccountLocked, Verdict::Incorrect}) {
        user->verdict = verdict;
        Complete(sOk, Typed("#wrong", true));
    }
    EXPECT_THAT(user->prompts.Take(), ElementsAre("0 @gate", "1 ann@gate", "2 ann@gate"));
    EXPECT_THAT(Answers(), ElementsAre(kCancelled));
    EXPECT_EQ(Saved(), ProxySettings());
    EXPECT_EQ(Request(), eOperationCancelled);
    // Any later request is refused until the settings change, here by the port.
    Set({.port = 1});
    EXPECT_EQ(Request(), sOk);
}

TEST_F(ProxyCredentialsTest, ReturnsTheFifthAnswerEvenWhenItIsWrong) {
    user->verdict = Verdict::Incorrect;
    EXPECT_EQ(Request(), sOk);
    for (std::uint16_t round = 1; round <= 5; ++round) {
        // The port differs in each round, and this change of settings clears the count of wrong
        // answers. Otherwise the third one would end the request.
        Set({.port = round});
        Complete(sOk, Typed("#wrong"));
    }
    // The fifth answer goes to the caller without a sixth prompt.
    EXPECT_EQ(user->prompts.Take().size(), 5);
    EXPECT_THAT(Answers(), ElementsAre("ann:wrong@gate:8080"));
}

TEST_F(ProxyCredentialsTest, UsesAndSavesCredentialsThatCannotBeChecked) {
    user->verdict = Verdict::UnknownError;
    EXPECT_EQ(Request(), sOk);
    Complete(sOk, Typed("#maybe", true));
    EXPECT_EQ(Saved().password, u"#maybe");
    // Answers that cannot be checked are passed on but still count: after three of them the next
    // request is refused.
    for (int round = 0; round < 3; ++round) {
        EXPECT_EQ(Request(Server(u"other")), sOk);
        Complete(sOk, Typed(""));
    }
    EXPECT_THAT(Answers(),
                ElementsAre("ann:maybe@gate:8080", "ann:@other:8080", "ann:@other:8080", "ann:@other:8080"));
    EXPECT_EQ(Request(Server(u"other")), eOperationCancelled);
}

TEST_F(ProxyCredentialsTest, ExtendsTheQuietPeriodAfterEachCancellation) {
    // Puts the tick count 3000 ms before zero, so the first quiet period ends exactly at the wrap.
    // At 2999 ms the count is 0xFFFFFFFF and the request is still refused.
    Advance(std::chrono::milliseconds(0xFFFFFFFF - winapi::GetTickCount() - 2999));  // the ticks wrap to 0
    EXPECT_EQ(Request(), sOk);
    // The period triples from 3 to 9 and 27 seconds, and 81 is cut to 30.
    for (const auto quiet : {3s, 9s, 27s, 30s, 30s}) {
        Complete(eOperationCancelled);
        EXPECT_THAT(Answers(), ElementsAre(kCancelled));
        Advance(quiet - 1ms);
        EXPECT_EQ(Request(), eOperationCancelled);
        Advance(1ms);
        EXPECT_EQ(Request(), sOk);
    }
    Complete(eOperationCancelled);
    // Ends the quiet period at once and returns its length to the initial 3 seconds, as the next
    // cancellation shows.
    EXPECT_EQ(Get<IProxyPromptControl>()->ResetPromptTimeout(), sOk);
    EXPECT_EQ(Request(), sOk);
    Complete(eOperationCancelled);
    Advance(3s);
    EXPECT_EQ(Request(), sOk);
}

TEST_F(ProxyCredentialsTest, FailsAllWaitingRequestsWhenThePromptFails) {
    // In turn: a failed prompt, a success code other than sOk, no answer, an answer of the wrong
    // type, a password that cannot be decrypted, and a wrong password in init mode. The last case
    // must stay last, because it leaves the verdict and initMode changed.
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[&] { Complete(tuva::eAccessDenied); }, "80000045"},
        {[&] { Complete(tuva::sFalse); }, "80000040"},
        {[&] { Complete(sOk); }, "80000073"},
        {[&] { Complete(sOk, tuva::any_struct_t(ProxySettings())); }, "8000005d"},
        {[&] { Complete(sOk, Typed("damaged")); }, "8000005a"},
        {[&] { user->verdict = Verdict::Incorrect, bl->initMode = true, Complete(sOk, Typed("#a")); },
         "80000063"},
    };
    for (const auto& [goWrong, code] : cases) {
        // Both requests share a prompt and get the same error. The next round can ask at once, so
        // unlike a cancellation a failure starts no quiet period.
        EXPECT_EQ(Request(), sOk);
        EXPECT_EQ(Request(), sOk);
        EXPECT_EQ(user->prompts.Take().size(), 1) << code;
        goWrong();
        EXPECT_THAT(Answers(), ElementsAre(code, code));
    }
}

TEST_F(ProxyCredentialsTest, DoesNotCallBackAfterAFailedRequest) {
    // An error returned by the request itself is the only report of it. The log taken at the end
    // would reveal a callback for any of these attempts.
    EXPECT_TRUE(Failed(Request(Server(u""))));
    bl->initMode = true;
    EXPECT_EQ(Request(), tuva::eNotReady);
    bl->initMode = false;
    user->pushResult = tuva::eOutOfMemory;
    EXPECT_EQ(Request(), tuva::eOutOfMemory);
    user->pushResult = sOk;
    Set({.useProxy = false});
    EXPECT_EQ(Request(), tuva::eInvalidState);

    Set({});
    EXPECT_EQ(Request(), sOk);
    Complete(sOk, Typed("#secret"));
    EXPECT_THAT(Answers(), ElementsAre("ann:secret@gate:8080"));
}

TEST_F(ProxyCredentialsTest, ClosesThePromptWhenTheLastRequestIsCanceled) {
    EXPECT_EQ(Request(), sOk);
    const auto first = request;
    EXPECT_EQ(Request(), sOk);
    EXPECT_EQ(first->Cancel(), sOk);
    // The second request still needs the prompt.
    EXPECT_TRUE(*user->open);
    EXPECT_EQ(request->Cancel(), sOk);
    EXPECT_FALSE(*user->open);
    EXPECT_THAT(Answers(), ElementsAre(kCancelled, kCancelled));

    // Keeps the callback of a closed prompt. Its late answers must not touch the request for the
    // other proxy, whose prompt is open by then.
    const auto late = user->Asker();
    EXPECT_EQ(Request(Server(u"other")), sOk);
    EXPECT_EQ(late->OnRequestCompleted(sOk, Typed("#secret")), sOk);
    EXPECT_EQ(late->OnRequestCompleted(eOperationCancelled, {}), sOk);
    EXPECT_THAT(Answers(), IsEmpty());

    // The request is cancelled while its credentials are being checked, so the valid verdict has
    // no one left to go to. The prompt for the third proxy must survive the end of that check.
    user->whileChecking = [&] {
        EXPECT_EQ(InterfacePtr(request)->Cancel(), sOk);
        EXPECT_EQ(Request(Server(u"third")), sOk);
    };
    Complete(sOk, Typed("#secret"));
    EXPECT_THAT(Answers(), ElementsAre(kCancelled));
    EXPECT_TRUE(*user->open);
}

TEST_F(ProxyCredentialsTest, BlocksTheCallerUntilTheAnswerOrTheStop) {
    ProxyInfo proxy{u"gate", 8080};
    const auto ask = [&] {
        // The call blocks until the answer, so it needs its own thread. That thread writes to
        // proxy, which the test may read only after the future is ready.
        auto result = std::async(std::launch::async, [&proxy, provider = Get<IProxyProvider>()] {
            return provider->RequestProxyCredentials(proxy);
        });
        while (user->prompts.Take().empty()) std::this_thread::yield();
        return result;
    };
    auto result = ask();
    Complete(sOk, Typed("#secret"));
    EXPECT_EQ(result.get(), sOk);
    EXPECT_EQ(proxy.password.view(), u"secret");

    result = ask();
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(result.get(), eOperationCancelled);
    // The cancelled call leaves the host in place.
    EXPECT_EQ(proxy.host, u"gate");
    EXPECT_FALSE(*user->open);
    EXPECT_EQ(Request(), eOperationCancelled);
}

TEST_F(ProxyCredentialsTest, CancelsRequestsAtShutdownWithoutAStopEvent) {
    EXPECT_EQ(Request(), sOk);
    // Ends the logic without a stop event beforehand. The waiting caller must still hear of it,
    // and a handle that outlives the logic must still accept Cancel.
    Stop();
    EXPECT_THAT(Answers(), ElementsAre(kCancelled));
    EXPECT_EQ(request->Cancel(), sOk);
}

TEST_F(ProxyCredentialsTest, AnswersOnceWhenCancelingAndAnsweringCoincide) {
    constexpr int kRounds = 100;
    for (int round = 0; round < kRounds; ++round) {
        ASSERT_EQ(Request(), sOk);
        // The handle is copied because the next round overwrites it. The thread is joined at the
        // end of the round, so rounds do not overlap.
        const std::jthread cancel([request = request] { std::ignore = request->Cancel(); });
        Complete(sOk, Typed("#secret"));
    }
    // Either side may win, but a request gets one callback, so 100 rounds give 100 entries.
    // Cancelling by the caller starts no quiet period, or the next request would fail.
    EXPECT_EQ(Answers().size(), kRounds);
}

}  // namespace
}  // namespace bl::network
