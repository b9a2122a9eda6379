/*
 * Follows questions from a caller to a fake user interface and the answers back. A test asks
 * through the sink or directly through the resolver; a connected Ui keeps the question with its
 * callback until the test answers it, and the result lands in Caller. Connecting, disconnecting,
 * session switches, user activity and the product's stop decide where a question is shown, or
 * whether it is shown at all. Delivery is asynchronous, so the fixture's helpers settle before a
 * test looks at the lists.
 */
#include <condition_variable>
#include <deque>
#include <future>

#include "bl/core/lifecycle.h"
#include "bl/notifications/questions.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/notifications/ui_sessions.h"
#include "testing/logic_test.h"
#include "tuva/host/sessions.h"
#include "winapi/machine/accounts.h"

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kBusyUserNotifications, kModernAlertsSink,
    kUiServiceLocatorRegistry, kUserActivities;

namespace {

using namespace product_platform;
using testing::ElementsAre;
using testing::IsEmpty;
using tuva::any_struct_t;
using tuva::InterfacePtr;
using tuva::result_t;

// The first number is the session. Session 1 is at the screen when a test starts and session 2
// isn't, so kSecond is the inactive one until a test switches.
constexpr UiSessionId kFirst = MakeUiSessionId(1, 100), kSecond = MakeUiSessionId(2, 200);

struct RebootQuestion {
    std::uint32_t value = 0;
    tuva::string8_t answer;
    TUVA_RECORD(RebootQuestion, 0x2E922611, value, answer)
};
// Differs from RebootQuestion in its record id, which makes it an answer of the wrong type.
struct OtherRecord {
    std::uint32_t value = 0;
    TUVA_RECORD(OtherRecord, 0x105F1AC0, value)
};

// A user interface whose user answers one question after another.
class Ui final : public tuva::Implements<tuva::IServiceLocator, IActionRequestResolver> {
public:
    result_t GetInterface(tuva::InterfaceId iid, std::uint32_t, void** out) override {
        // After its death the interface fails each lookup, as a crashed process would, and not
        // just the request that killed it.
        return dead_ ? tuva::eUnexpected : QueryInterface(iid, out);
    }
    result_t PushRequest(UiSessionId, bool, std::uint32_t, const ActionRequest& request,
                         IActionRequestCallback* callback, InterfacePtr<IActionRequest>& handle) override {
        // Set anew by each request and before the lock is taken; it is atomic because GetInterface
        // may read it on another thread.
        dead_ = diesWhenAsked;
        if (dead_) return tuva::eUnexpected;
        // A refusal returns before the question is listed, so nothing is shown and the callback
        // isn't called from here.
        if (refusal != tuva::sOk) return refusal;
        const std::scoped_lock lock(mutex_);
        shown_.push_back({request.key.queueName, InterfacePtr(callback)});
        handle = tuva::Make<Handle>(*this, callback);
        changed_.notify_all();
        return tuva::sOk;
    }

    std::vector<std::u16string> Shown() {
        const std::scoped_lock lock(mutex_);
        std::vector<std::u16string> queues;
        for (const Question& question : shown_) queues.emplace_back(question.queue);
        return queues;
    }
    // Waits without a timeout, so call it only when a question is certain to arrive; otherwise the
    // test hangs.
    void AwaitQuestion() {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return !shown_.empty(); });
    }
    // Answers the question that has been shown longest. It is taken off the list and the lock is
    // released before the callback runs, because the callback can lead to the next PushRequest or
    // a Revoke on this same Ui, and both lock the mutex again.
    void Answer(result_t result, const any_struct_t& answer = {}) {
        AwaitQuestion();
        std::unique_lock lock(mutex_);
        const Question question = shown_.front();
        shown_.erase(shown_.begin());
        lock.unlock();
        EXPECT_EQ(question.callback->OnRequestCompleted(result, answer), tuva::sOk);
    }

    result_t refusal = tuva::sOk;
    bool diesWhenAsked = false;
    std::function<void()> whileTakingDown;

private:
    struct Question {
        tuva::string16_t queue;
        InterfacePtr<IActionRequestCallback> callback;
    };
    class Handle final : public tuva::Implements<IActionRequest> {
    public:
        Handle(Ui& ui, IActionRequestCallback* callback) : ui_(&ui), callback_(callback) {}
        result_t Revoke() override {
            // The hook runs before the lock is taken, so it may call back into the Ui. It
            // simulates something happening in the middle of the removal.
            if (ui_->whileTakingDown) ui_->whileTakingDown();
            const std::scoped_lock lock(ui_->mutex_);
            // Questions are matched by their callback pointer. If the question was answered
            // already, nothing matches and the call still succeeds. The callback isn't told about
            // the removal.
            std::erase_if(ui_->shown_,
                          [&](const Question& each) { return each.callback.get() == callback_; });
            return tuva::sOk;
        }

    private:
        const InterfacePtr<Ui> ui_;
        // Used only for comparison and never called through; the reference that keeps the callback
        // alive is in `shown_`.
        IActionRequestCallback* const callback_;
    };

    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<Question> shown_;
    std::atomic<bool> dead_ = false;
};

struct Caller final : tuva::Implements<IActionRequestCallback> {
    result_t OnRequestCompleted(result_t result, const any_struct_t& answer) override {
        results.push_back(result);
        last = answer;
        return tuva::sOk;
    }
    std::vector<result_t> Results() { return std::exchange(results, {}); }
    std::vector<result_t> results;
    any_struct_t last;
    // The sink writes an answer into the payload it was given, possibly long after Ask returned. A
    // deque keeps references to its elements valid when more are appended at the end; a vector
    // would move them.
    std::deque<any_struct_t> payloads;
};

struct ModernAlertsSinkTest : vesp::LogicTest {
    ModernAlertsSinkTest() {
        PutEvents<IUiSessionEvents>();
        PutEvents<tuva::ISessionChangeEvent>();
        for (const auto* record :
             {&kBusyUserNotifications, &kModernAlertsSink, &kUiServiceLocatorRegistry, &kUserActivities})
            Register(*record);
        machine.accounts().AddUser(u"Other");
        machine.accounts().LogOn(u"Other", 2);
        // The other user stays logged on but away from the screen, so a user interface in session
        // 2 can connect without being given the sink's questions.
        machine.accounts().SetConnected(2, false);
        sink = Get<IModernAlertsSink>();
    }

    InterfacePtr<Ui> Connect(UiSessionId id) {
        auto ui = tuva::Make<Ui>();
        // Registering comes before the event, so that a handler of OnUiConnected can already reach
        // the interface.
        EXPECT_EQ(Get<IUiServiceLocatorProvider>()->Register(id, ui.get()), tuva::sOk);
        Fire(&IUiSessionEvents::OnUiConnected, UiSessionInfo{.guiId = id});
        Settle();
        return ui;
    }
    void Disconnect(UiSessionId id) {
        // Only the event is fired. The Ui object lives on as long as the test holds it, which
        // allows an answer that comes too late.
        Fire(&IUiSessionEvents::OnUiDisconnected, UiSessionInfo{.guiId = id});
        Settle();
    }
    InterfacePtr<IActionRequest> Ask(const char16_t* queue, std::uint32_t value = 1) {
        InterfacePtr<IActionRequest> request;
        any_struct_t& payload = caller->payloads.emplace_back(RebootQuestion{value});
        // Asking succeeds and returns a handle even when no user interface is connected; the
        // question then waits.
        EXPECT_EQ(sink->ResolveAsync({queue, queue}, payload, caller.get(), request), tuva::sOk);
        EXPECT_NE(request, nullptr);
        Settle();
        return request;
    }
    void Answer(Ui& ui, result_t result, const any_struct_t& answer = {}) {
        ui.Answer(result, answer);
        Settle();
    }

    InterfacePtr<IModernAlertsSink> sink;
    const InterfacePtr<Caller> caller = tuva::Make<Caller>();
};

TEST_F(ModernAlertsSinkTest, ShowsTheQuestionsOfAQueueOneByOne) {
    Ask(u"Reboot", 1);
    Ask(u"Reboot", 2);
    Ask(u"Wifi", 3);
    EXPECT_THAT(caller->Results(), IsEmpty());

    // The inactive interface connects first, so being early doesn't win it the questions.
    const auto inactive = Connect(kSecond), ui = Connect(kFirst);
    EXPECT_THAT(inactive->Shown(), IsEmpty());
    // Question 2 is held back behind question 1 of the same queue, while Wifi is a queue of its
    // own.
    EXPECT_THAT(ui->Shown(), ElementsAre(u"Reboot", u"Wifi"));
    // Refers to the caller's own payload, to show that the answer is written there as well as
    // passed to the callback.
    const auto& record = tuva::Cast<RebootQuestion>(caller->payloads.front());
    Answer(*ui, tuva::sOk, any_struct_t(RebootQuestion{1, "yes"}));
    EXPECT_EQ(record.answer, "yes");
    EXPECT_EQ(tuva::Cast<RebootQuestion>(caller->last).answer, "yes");
    // Question 2 follows once question 1 is answered, and it lines up behind Wifi because the list
    // is in order of arrival.
    EXPECT_THAT(ui->Shown(), ElementsAre(u"Wifi", u"Reboot"));
    // The oldest question is now Wifi with value 3. A cancelled question comes back with its own
    // record, hence the 3 below.
    Answer(*ui, tuva::eOperationCancelled);
    EXPECT_EQ(tuva::Cast<RebootQuestion>(caller->last).value, 3);
    EXPECT_THAT(caller->Results(), ElementsAre(tuva::sOk, tuva::eOperationCancelled));
}

TEST_F(ModernAlertsSinkTest, RejectsInvalidAnswers) {
    const auto ui = Connect(kFirst);
    // A record of another type, no record at all, and one of the right type with 100,000
    // characters of text. In each case the caller gets its own record back, with 7 and not the 5
    // of the answer. The interface itself is told sOk, as Ui::Answer expects.
    const any_struct_t answers[] = {any_struct_t(OtherRecord{}), any_struct_t(),
                                    any_struct_t(RebootQuestion{5, tuva::string8_t(100'000, 'x')})};
    for (const any_struct_t& answer : answers) {
        Ask(u"Reboot", 7);
        Answer(*ui, tuva::sOk, answer);
        EXPECT_THAT(caller->Results(), ElementsAre(tuva::eInvalidArgument));
        EXPECT_EQ(tuva::Cast<RebootQuestion>(caller->last).value, 7);
    }
    // A refusal by a living interface is final: the caller gets its result, and the question isn't
    // kept for another one.
    ui->refusal = tuva::eNotSupported;
    Ask(u"Reboot");
    EXPECT_THAT(caller->Results(), ElementsAre(tuva::eNotSupported));
}

TEST_F(ModernAlertsSinkTest, MovesAQuestionWhenItsUserInterfaceDisconnects) {
    auto ui = Connect(kFirst);
    Ask(u"Reboot");
    Disconnect(kFirst);
    // The fake still lists the question, so its callback can be called. The call succeeds but
    // reaches nobody, because the question is waiting for another interface by now.
    Answer(*ui, tuva::sOk, any_struct_t(RebootQuestion{}));  // too late
    EXPECT_THAT(caller->Results(), IsEmpty());

    const auto other = Connect(kSecond);
    EXPECT_THAT(other->Shown(), IsEmpty());
    // The session's state changes before the event, so a handler that looks it up finds the new
    // state.
    machine.accounts().SetConnected(2, true);
    Fire(&tuva::ISessionChangeEvent::OnSessionChange, std::uint8_t{1}, 2);
    Settle();
    EXPECT_THAT(other->Shown(), ElementsAre(u"Reboot"));
    Answer(*other, tuva::sOk, any_struct_t(RebootQuestion{}));
    EXPECT_THAT(caller->Results(), ElementsAre(tuva::sOk));
}

TEST_F(ModernAlertsSinkTest, MovesQuestionsToTheUserAtTheScreen) {
    const auto change = [&](std::uint32_t from, std::uint32_t to) {
        machine.accounts().SetConnected(from, false);
        machine.accounts().SetConnected(to, true);
        Fire(&tuva::ISessionChangeEvent::OnSessionChange, tuva::kSessionConsoleConnect, to);
        Settle();
    };
    const auto ui = Connect(kFirst);
    Ask(u"Wifi");
    InterfacePtr<IActionRequest> login;
    // This question bypasses the sink, to show that the resolver moves its own requests in the
    // same way.
    EXPECT_EQ(tuva::Get<IActionRequestResolver>(*locator, IActionRequestResolver::kServiceKey)
                  ->PushRequest(UiSessionId::Any, false, 1, {any_struct_t(RebootQuestion{}), {u"", u"Login"}},
                                caller.get(), login),
              tuva::sOk);
    Settle();
    change(1, 2);
    // Session 2 has the screen but no interface yet. The questions stay where they are rather than
    // vanish, and move only once the other user's interface connects.
    EXPECT_THAT(ui->Shown(), ElementsAre(u"Wifi", u"Login")) << "nobody else is there";
    const auto other = Connect(kSecond);
    EXPECT_THAT(ui->Shown(), IsEmpty());
    EXPECT_THAT(other->Shown(), ElementsAre(u"Wifi", u"Login"));
    change(2, 1);
    EXPECT_THAT(other->Shown(), IsEmpty());
    Answer(*ui, tuva::sOk, any_struct_t(RebootQuestion{}));
    EXPECT_THAT(caller->Results(), ElementsAre(tuva::sOk));
}

TEST_F(ModernAlertsSinkTest, AsksTheNextUserInterfaceWhenOneCrashes) {
    // The flag is set after connecting, so the interface dies when the question arrives. Unlike
    // after a refusal, the caller hears nothing and the question is kept. The next interface is in
    // the same session 1 but has another id.
    Connect(kFirst)->diesWhenAsked = true;
    Ask(u"Reboot");
    EXPECT_THAT(caller->Results(), IsEmpty());
    Disconnect(kFirst);
    EXPECT_THAT(Connect(MakeUiSessionId(1, 101))->Shown(), ElementsAre(u"Reboot"));
}

TEST_F(ModernAlertsSinkTest, RemovesRevokedQuestionsWithoutAnAnswer) {
    const auto waiting = Ask(u"Wifi");
    // Revoked before any interface was there, so it must not turn up when one connects.
    EXPECT_EQ(waiting->Revoke(), tuva::sOk);
    const auto ui = Connect(kFirst);
    EXPECT_THAT(ui->Shown(), IsEmpty());

    const auto shown = Ask(u"Reboot");
    const auto next = Ask(u"Reboot");
    // Revoking the visible question makes room for the second one of its queue, just as an answer
    // would.
    EXPECT_EQ(shown->Revoke(), tuva::sOk);
    Settle();
    EXPECT_THAT(ui->Shown(), ElementsAre(u"Reboot"));  // the second request
    EXPECT_THAT(caller->Results(), IsEmpty());
    Answer(*ui, tuva::sOk, any_struct_t(RebootQuestion{}));
    // Revoking after the answer succeeds without effect; the single sOk below shows that no second
    // result is sent.
    EXPECT_EQ(next->Revoke(), tuva::sOk);
    EXPECT_THAT(caller->Results(), ElementsAre(tuva::sOk));
}

TEST_F(ModernAlertsSinkTest, AllowsRevokingAQuestionDuringItsCancellation) {
    const auto ui = Connect(kFirst);
    const auto request = Ask(u"Reboot");
    // The stop takes the question down, and the caller revokes it from within that very call. This
    // would deadlock if a non-recursive lock were held around it. The revocation also wins: the
    // caller gets no eOperationCancelled, which it would get otherwise.
    ui->whileTakingDown = [&] { EXPECT_EQ(request->Revoke(), tuva::sOk); };
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Settle();
    EXPECT_THAT(ui->Shown(), IsEmpty());
    EXPECT_THAT(caller->Results(), IsEmpty());
}

TEST_F(ModernAlertsSinkTest, ReturnsTheAnswerToAWaitingCaller) {
    any_struct_t payload(RebootQuestion{9});
    // The blocking call doesn't wait for an interface to connect, whereas ResolveAsync does.
    EXPECT_EQ(sink->Resolve({u"Reboot", u"Reboot"}, payload), tuva::eNotFound);

    const auto ui = Connect(kFirst);
    // Resolve blocks until the answer comes, so it needs a thread of its own. The payload belongs
    // to that thread until get() returns.
    auto result = std::async([&] { return sink->Resolve({u"Reboot", u"Reboot"}, payload); });
    ui->Answer(tuva::sOk, any_struct_t(RebootQuestion{9, "no"}));
    EXPECT_EQ(result.get(), tuva::sOk);
    EXPECT_EQ(tuva::Cast<RebootQuestion>(payload).answer, "no");
}

TEST_F(ModernAlertsSinkTest, CancelsOpenQuestionsWhenTheProductStops) {
    const auto ui = Connect(kFirst);
    any_struct_t payload(RebootQuestion{});
    auto result = std::async([&] { return sink->Resolve({u"Reboot", u"Reboot"}, payload); });
    // Makes sure the blocking question is the visible one, so that the next falls in behind it.
    // The stop then has to cancel both a shown and a waiting question.
    ui->AwaitQuestion();
    Ask(u"Reboot");  // waits in the same queue
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Settle();
    EXPECT_EQ(result.get(), tuva::eOperationCancelled);
    EXPECT_THAT(caller->Results(), ElementsAre(tuva::eOperationCancelled));
    EXPECT_THAT(ui->Shown(), IsEmpty());
    // After the stop, new questions are turned away at once instead of being queued.
    EXPECT_EQ(sink->Resolve({u"Reboot", u"Reboot"}, payload), tuva::eNotReady);
}

TEST_F(ModernAlertsSinkTest, ChoosesTheUserInterfaceByTheSelector) {
    const auto resolver = tuva::Get<IActionRequestResolver>(*locator, IActionRequestResolver::kServiceKey);
    const auto push = [&](UiSessionId selector, bool wait) {
        InterfacePtr<IActionRequest> handle;
        const result_t result = resolver->PushRequest(
            selector, wait, 0x1E937D66, {any_struct_t(RebootQuestion{}), {}}, caller.get(), handle);
        Settle();
        return result;
    };
    EXPECT_EQ(push(UiSessionId::Any, false), tuva::eNotFound);
    const auto inactive = Connect(kSecond);
    // Invalid asks for an interface at the screen, and session 2 isn't there. Any accepts the
    // inactive one too, as the push after next shows, and a specific id needs exactly that
    // interface.
    EXPECT_EQ(push(UiSessionId::Invalid, false), tuva::eNotFound);
    EXPECT_EQ(push(kFirst, false), tuva::eNotFound);
    EXPECT_EQ(push(kSecond, false), tuva::sOk);
    EXPECT_EQ(push(UiSessionId::Any, false), tuva::sOk);
    EXPECT_EQ(inactive->Shown().size(), 2);
    Answer(*inactive, tuva::sOk, any_struct_t(OtherRecord{}));  // any type is accepted
    EXPECT_THAT(caller->Results(), ElementsAre(tuva::sOk));
    // One of the two questions is still open. Without `wait` it ends with eNotFound when its
    // interface goes, instead of moving on.
    Disconnect(kSecond);
    EXPECT_THAT(caller->Results(), ElementsAre(tuva::eNotFound));  // pushed without `wait`

    // With `wait` the same selector that failed above succeeds, and the question is kept until an
    // interface at the screen connects.
    EXPECT_EQ(push(UiSessionId::Invalid, true), tuva::sOk);
    EXPECT_EQ(Connect(kFirst)->Shown().size(), 1);
}

TEST_F(ModernAlertsSinkTest, HoldsQuestionsWhileTheUserIsBusy) {
    const auto ui = Connect(kFirst);
    const auto activities = Get<IUserActivities>();
    // Names the record types that are held back; the question is recognised by the id of its
    // payload type.
    std::ignore = Get<IBusyUserNotificationsControl>()->SetFirstList(
        {static_cast<std::uint32_t>(RebootQuestion::kSerId)});
    std::ignore = activities->UpdateImportantActivity(kFirst, ActivityKind::Game, true);
    Ask(u"Reboot");
    EXPECT_THAT(ui->Shown(), IsEmpty());
    // The end of the activity is enough to release the question; nobody asks again.
    std::ignore = activities->UpdateImportantActivity(kFirst, ActivityKind::Game, false);
    Settle();
    EXPECT_THAT(ui->Shown(), ElementsAre(u"Reboot"));
}

}  // namespace
}  // namespace bl::notifications
