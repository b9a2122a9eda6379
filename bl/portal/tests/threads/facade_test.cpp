#include "bl/portal/facade.h"

#include <thread>

#include "bl/notifications/balloons.h"
#include "bl/portal/messages.h"
#include "bl/portal/xmpp.h"
#include "portal_fixture.h"
#include "tuva/host/portal_performers.h"
#include "tuva/text.h"

namespace bl::portal {

extern const LogicRegistryRecord kTolkFacade;

namespace {

using namespace tolk;
using enum ConnectionStatus;

// Everything around the facade except the portal's client. Records the facade's calls.
struct Others final : tuva::Implements<IDeanonymizationPerformerFactory, IAnonymousIdPerformerFactory,
                                       IDeanonymizationPerformer, IOperationController, IXmppClient,
                                       IMyNorvaneAgreementUnacceptor, IBalloonQueue, ITolkFacadeEvents,
                                       IDeanonymizationResultCallback, IAnonymousIdDeanonymizationCallback> {
    result_t CreatePerformer(ITolkClient* client, std::string_view token,
                             InterfacePtr<IDeanonymizationPerformer>& performer) override {
        std::ignore = Note("with " + std::string(token));
        return CreatePerformer(client, performer);
    }
    result_t CreatePerformer(ITolkClient*, InterfacePtr<IDeanonymizationPerformer>& performer) override {
        return performer = InterfacePtr<IDeanonymizationPerformer>(this), creation;
    }
    result_t Start(std::string_view id, IDeanonymizationPerformerCallback*,
                   InterfacePtr<IOperationController>& controller) override {
        controller = Succeeded(start) ? InterfacePtr<IOperationController>(this) : nullptr;
        std::ignore = Note("perform " + std::string(id));
        if (whileStarting) whileStarting();
        return start;
    }
    bool IsRunning() override { return true; }
    result_t Wait(std::uint32_t) override { return tuva::eOperationTimeout; }
    result_t Cancel() override { return Note("cancel"); }

    result_t RegisterMessageHandler(tuva::SerId type, IXmppMessageHandler* given) override {
        EXPECT_EQ(type, tuva::SerId{0xE7151D9F});
        return handler = InterfacePtr(given), tuva::sOk;
    }
    result_t UnregisterMessageHandler(tuva::SerId) override { return handler.reset(), tuva::sOk; }
    result_t UnregisterMessageHandler(IXmppMessageHandler*) override { return tuva::eUnexpected; }

    result_t SkipNextReset() override { return Note("skip"); }
    result_t CancelSkipNextReset() override { return Note("unskip"); }
    result_t SuppressResets() override { return tuva::eUnexpected; }
    result_t ResumeResets() override { return tuva::eUnexpected; }

    result_t Push(std::uint32_t, const tuva::any_struct_t&, std::uint32_t, const ToastInfo&) override {
        return tuva::eUnexpected;
    }
    result_t PushBalloon(const Balloon& balloon, IObject*) override { return Note(balloon.toast.tag); }
    result_t RemoveByToastTag(std::string_view) override { return tuva::eUnexpected; }

    result_t OnOperationStarted() override { return Note("started"); }
    result_t OnOperationFinished(result_t result) override { return Note("finished " + Hex(result)); }
    result_t OnFailed(result_t result) override { return Note("failed " + Hex(result)); }
    result_t OnSucceeded(std::u16string_view owner) override { return Note(tuva::text::Utf16ToUtf8(owner)); }
    result_t OnSucceeded() override { return Note("succeeded"); }

    static std::string Hex(result_t result) {
        return std::string(tuva::ToString(Code(result), {.base = 16}));
    }
    result_t Note(std::string_view event) {
        std::scoped_lock lock(mutex);
        notes.append(notes.empty() ? "" : ", ").append(event);
        return tuva::sOk;
    }

    std::mutex mutex;
    std::string notes;
    std::function<void()> whileStarting;
    result_t creation = tuva::sOk, start = tuva::sOk;
    InterfacePtr<IXmppMessageHandler> handler;
};

struct FacadeTest : PortalTest {
    FacadeTest() {
        PutOthers<IDeanonymizationPerformerFactory, IAnonymousIdPerformerFactory, IXmppClient,
                  IMyNorvaneAgreementUnacceptor, IBalloonQueue>();
        PutEvents<ITolkConnectionErrorEvent>();
        PutEvents<ITolkOwnerIdChangedEvent>();
        Register(kTolkFacade);
        tuva::Check(Get<ITolkFacadeEventsSubscription>()->Subscribe(others.get()));

        client->status = Connected;
        const auto notes = [this](const char* call) {
            return InvokeWithoutArgs([this, call] { return std::ignore = others->Note(call), callResult; });
        };
        const std::u16string_view noLogin;
        EXPECT_CALL(*client, GetUserId)
            .WillRepeatedly(DoAll(SetArgReferee<0>("me"), ReturnPointee(&readResult)));
        EXPECT_CALL(*client, GetAnonymousState).WillRepeatedly([this](AnonymousState& now) {
            return now = anonymousState, readResult;
        });
        EXPECT_CALL(*client, RefreshAccountInfo).WillRepeatedly(notes("refresh"));
        EXPECT_CALL(*client, Unregister).WillRepeatedly(notes("unregister"));
        EXPECT_CALL(*client, CancelRegistration).WillRepeatedly(notes("give up"));
        EXPECT_CALL(*client, RegisterByToken(noLogin, "t0ken")).WillRepeatedly(notes("by token"));
        EXPECT_CALL(*client, RegisterByOneTimePassword(noLogin, "user", "s3cret"))
            .WillRepeatedly(notes("by password"));
    }
    ~FacadeTest() override {
        EXPECT_THAT(Traces(), Not(AnyOf(HasSubstr("t0ken"), HasSubstr("s3cret"))));
        Stop();
    }
    template <class... I>
    void PutOthers() {
        (Put<I>(others), ...);
    }

    result_t ByToken(const char* token = "t0ken") {
        return Get<ITolkFacade>()->ProcessDeanonymization(token, others.get());
    }
    result_t ById(const char* id = "id") {
        return Get<ITolkFacade>()->ProcessDeanonymizationByAnonymousId(id, others.get());
    }
    result_t Push() {
        return others->handler->OnXmppMessage(
            tuva::any_struct_t(RegisterAccountMessage{.userId = "user", .oneTimePassword = "s3cret"}),
            nullptr);
    }
    void Complete() { tuva::Check(Get<IDeanonymizationPerformerCallback>()->OnCompleted()); }
    void Fail(result_t result, std::optional<bool> mayRetry = {}) {
        tuva::Check(Get<IDeanonymizationPerformerCallback>()->OnFailed(result, mayRetry));
    }
    void NewOwner() { Fire(&ITolkOwnerIdChangedEvent::OnOwnerIdChanged, u"ann"); }
    void Arrive() { Settle(), Become(Unregistered), Become(Connected), NewOwner(); }
    void LoseConnection() { Fire(&ITolkConnectionErrorEvent::OnConnectionError, tuva::Result(0x8000000A)); }
    std::string Notes(result_t call = tuva::sOk) {
        EXPECT_EQ(call, tuva::sOk);
        Settle();
        return std::exchange(others->notes, "");
    }

    static constexpr result_t kError = tuva::Result(0x8000000E);
    const InterfacePtr<Others> others = Make<Others>();
    AnonymousState anonymousState = AnonymousState::Anonymous;
    result_t readResult = tuva::sOk, callResult = tuva::sOk;
};

TEST_F(FacadeTest, CompletesAMoveByTokenWhenTheOwnerChanges) {
    EXPECT_EQ(Notes(ByToken()), "with t0ken, started, perform me");
    EXPECT_EQ(ByToken(), tuva::eNotReady);
    EXPECT_EQ(ById(), tuva::eNotReady);
    NewOwner();  // too early
    Complete();
    EXPECT_EQ(Notes(), "");
    Arrive();
    EXPECT_EQ(Notes(), "by token, refresh, ann, finished 0");

    Arrive(), LoseConnection(), Complete(), Fail(eMustUnregister);
    EXPECT_EQ(Notes(), "");
}

TEST_F(FacadeTest, RetriesAMoveByAnonymousId) {
    EXPECT_EQ(Notes(ById()), "started, perform id");
    EXPECT_EQ(Push(), tuva::eNotReady);
    Fail(kError, true);
    EXPECT_EQ(Notes(), "started, perform id");
    Complete();
    EXPECT_EQ(Notes(), "succeeded, finished 0");
}

TEST_F(FacadeTest, RegistersAgainOnlyWithATokenAfterUnregistering) {
    Notes(ByToken());
    Fail(eMustUnregister, true);
    Arrive();
    EXPECT_EQ(Notes(), "unregister, by token, refresh, ann, finished 0");

    Notes(ById());
    Fail(eMustUnregister);
    EXPECT_EQ(Notes(), "unregister, failed a2ce0074, finished a2ce0074");
}

TEST_F(FacadeTest, EndsTheMoveOnEveryFailure) {
    const std::string told = "failed 8000000e, finished 8000000e";
    const std::pair<std::function<void()>, std::string> kCases[] = {
        {[&] { Notes(ByToken()), Fail(kError); }, told},
        {[&] { Notes(ById()), Fail(kError, false); }, told},
        {[&] { Notes(ByToken("")), Fail(kError, true); }, told},
        {[&] { Notes(ById("")), Fail(kError, true); }, told},
        {[&] { Notes(ByToken()), Become(Unregistered), Fail(kError, true); }, "by token, " + told},
        {[&] { Notes(ById()), others->creation = kError, Fail(tuva::eNotReady, true); }, told},
        {[&] { others->start = kError, tuva::Check(ById()); }, "started, perform id, " + told},
        {[&] { readResult = kError, tuva::Check(ByToken() == kError); }, "with t0ken, failed 8000000e"},
        {[&] { Notes(ByToken()), callResult = kError, Become(Unregistered); }, "by token, cancel, " + told},
        {[&] { Notes(ByToken()), readResult = kError, std::ignore = Push(); }, "cancel, " + told},
        {[&] { callResult = kError, tuva::Check(Push() == kError); },
         "started, unregister, finished 8000000e"},
        {[&] {
             Notes(Push()), Become(Registering), Fire(&ITolkRegistrationEvents::OnRegistrationError, kError);
         },
         "give up, finished 8000000e"},
        {[&] { Notes(Push()), Become(Unregistered), Become(Unregistered); },
         "by password, finished 80000051"},
    };
    for (const auto& [fail, notes] : kCases) {
        fail();
        EXPECT_EQ(Notes(), notes) << "case " << &fail - &kCases[0].first;
        client->status = Connected;
        readResult = callResult = others->creation = others->start = tuva::sOk;
    }
}

TEST_F(FacadeTest, AcceptsThePortalsRequestWhileAnonymous) {
    anonymousState = AnonymousState::NamedAccount;
    EXPECT_EQ(Notes(Push()), "");
    anonymousState = AnonymousState::Anonymous;
    client->status = Registered;
    EXPECT_EQ(Push(), tuva::eNotReady);
    client->status = Connected;

    EXPECT_EQ(Notes(Push()), "started, unregister");
    EXPECT_EQ(Push(), tuva::eNotReady);
    Arrive();
    EXPECT_EQ(Notes(), "by password, refresh, FacadeLogic.ConnectByXmpp, finished 0");
}

TEST_F(FacadeTest, ContinuesAMoveByTokenWhenThePortalRequestsAMove) {
    Notes(ByToken());
    EXPECT_TRUE(Failed(others->handler->OnXmppMessage(tuva::any_struct_t(NewDeviceMessage()), nullptr)));
    EXPECT_EQ(Notes(Push()), "started, unregister");
    Complete();
    Arrive();
    EXPECT_EQ(Notes(), "by token, refresh, ann, finished 0");
}

TEST_F(FacadeTest, KeepsAgreementsDuringAMoveUnderGdpr) {
    environment->Set(u"UseGDPR", u"1");
    EXPECT_EQ(Notes(ById()), "started, skip, perform id");
    Complete();
    EXPECT_EQ(Notes(), "succeeded, finished 0, unskip");

    EXPECT_EQ(Notes(Push()), "started, skip, unregister");
    Arrive();
    EXPECT_THAT(Notes(), EndsWith("finished 0"));
}

TEST_F(FacadeTest, CancelsAMoveWithoutCallingBackWhenTheProductStops) {
    others->whileStarting = [&] {
        const std::jthread stop([&] { stopping = true, Fire(&IGoingToStopEvent::OnGoingToStop); });
    };
    EXPECT_EQ(ById(), tuva::sOk);
    Complete();
    EXPECT_EQ(ById(), tuva::eNotReady);
    EXPECT_EQ(Notes(), "started, perform id, cancel");
}

TEST_F(FacadeTest, EndsAMoveOnceWhenResultsCoincide) {
    for (int round = 0; round < 50; ++round) {
        std::atomic<bool> begun = false;
        std::jthread errors([&](std::stop_token stop) {
            while (!stop.stop_requested()) begun = true, LoseConnection();
        });
        while (!begun) std::this_thread::yield();
        ASSERT_EQ(ById(), tuva::sOk);
        Complete();
        errors = {};
        ASSERT_THAT(Notes(), MatchesRegex("failed 8000000a|started, (perform id, (cancel, )?)?"
                                          "(succeeded, finished 0|failed 8000000a, finished 8000000a)"));
    }
}

}  // namespace
}  // namespace bl::portal
