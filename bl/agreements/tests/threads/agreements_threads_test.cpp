/*
 * Tests the agreements code when sinks call back into it, when several threads use it at once, and
 * when objects go away during a call. The dispatcher tests push facts straight into the event
 * queue, and the send task tests drive a delayed task with the fixture's clock. Where the timing
 * matters, a Gate holds one thread at a known point while the test acts on another. The
 * std::jthread objects join when they are destroyed, so their order of declaration and their
 * scopes are part of the tests.
 */
#include <future>
#include <thread>

#include "agreements_fixture.h"
#include "bl/agreements/agreements_service.h"
#include "bl/agreements/feature_permission.h"
#include "bl/agreements/statistic_send_task.h"
#include "tuva/host/statistics.h"

namespace licensing::agreements {
namespace {

using namespace std::chrono_literals;

// Holds a call on another thread until the test opens the gate.
struct Gate {
    void Pass() { entered.set_value(), opened.get_future().wait(); }
    void AwaitCaller() { entered.get_future().wait(); }
    void Open() { opened.set_value(); }
    // A promise can be set once and gives out its future once, so a gate serves a single call; a
    // second Pass() would throw.
    std::promise<void> entered, opened;
};

struct DispatcherTest : AgreementsFixture {
    DispatcherTest() { tuva::Check(subscription->Subscribe(changes.get())); }
    // Push() only queues the fact. Dispatch() may return before the fact is delivered if another
    // call is already delivering.
    void Tell(std::string_view id, std::string_view version = {}) {
        const Fact fact{tuva::string8_t(id), {}, true, tuva::string8_t(version)};
        EXPECT_EQ(queue->Push({&fact, 1}), sOk);
        EXPECT_EQ(queue->Dispatch(), sOk);
    }
    const tuva::InterfacePtr<IAgreementChangedEventsSubscription> subscription =
        Service<IAgreementChangedEventsSubscription>();
    const tuva::InterfacePtr<IAcceptanceFactEventQueue> queue = Service<IAcceptanceFactEventQueue>();
};

TEST_F(DispatcherTest, AllowsSinksToPushFactsUnsubscribeAndThrow) {
    const auto second = tuva::Make<ChangeSink>(), late = tuva::Make<ChangeSink>();
    tuva::Check(subscription->Subscribe(second.get()));
    // Runs while "A" is being delivered. "B" has to wait in the queue, or `second` would hear it
    // before "A". `late` joins in time for "B", and `changes` hears nothing after "A".
    changes->then = [&](const Fact&) {
        Tell("B");
        EXPECT_EQ(subscription->Subscribe(late.get()), sOk);
        EXPECT_EQ(subscription->Unsubscribe(changes.get()), sFalse);
        // Must neither keep "A" from `second` nor make Dispatch() fail, which Tell() checks.
        throw std::runtime_error("and fail");
    };
    Tell("A");
    Tell("C");
    EXPECT_THAT(Heard(), ElementsAre("+A()"));
    EXPECT_THAT(second->heard, ElementsAre("+A()", "+B()", "+C()"));
    EXPECT_THAT(late->heard, ElementsAre("+B()", "+C()"));
    EXPECT_EQ(subscription->Unsubscribe(changes.get()), tuva::eNotFound);
}

TEST_F(DispatcherTest, DeliversEachFactOnceAndInOrder) {
    constexpr int kThreads = 4, kEach = 200;
    std::map<tuva::string8_t, int> next;  // only one thread delivers at a time
    changes->then = [&](const Fact& fact) {
        // A new ID starts at 0, so the facts of each thread must arrive as 0, 1, 2 and so on up to
        // 199, however the threads interleave.
        EXPECT_EQ(std::stoi(fact.version.c_str()), next[fact.agreementId]++);
    };
    {
        // The block ends by joining the threads, so all 4 * 200 = 800 facts have been pushed and
        // dispatched before they are counted.
        std::vector<std::jthread> threads;
        for (int t = 0; t < kThreads; ++t)
            threads.emplace_back([&, t] {
                for (int i = 0; i < kEach; ++i) Tell(std::to_string(t), std::to_string(i));
            });
    }
    EXPECT_EQ(Heard().size(), kThreads * kEach);
}

TEST_F(DispatcherTest, WaitsForDeliveriesOnlyOnRequest) {
    Gate gate;
    bool returned = false;
    changes->then = [&](const Fact& fact) {
        // `returned` is set only after the gate opens, so it shows whether the delivery had ended
        // when UnsubscribeAndWait() came back. The ID is checked because the gate can't be passed
        // again for "B".
        if (fact.agreementId == "A") gate.Pass(), returned = true;
    };
    std::jthread delivery([&] { Tell("A"); });
    gate.AwaitCaller();
    // Would hang here if Dispatch() waited for the delivery that is held at the gate.
    Tell("B");
    // Needs its own thread, because this one is about to block in UnsubscribeAndWait().
    std::jthread opener([&] { gate.Open(); });
    EXPECT_TRUE(Succeeded(subscription->UnsubscribeAndWait(changes.get())));
    EXPECT_TRUE(returned);
}

struct Completion final : tuva::Implements<ITaskCompletion> {
    result_t OnCompleted(const TaskResult& outcome) override {
        results.push_back(outcome.result);
        // Comes after the result is stored, as the hook may release the task that is calling.
        if (then) then();
        return sOk;
    }
    std::vector<result_t> results;
    std::function<void()> then;
};

struct SlowTransport final : tuva::Implements<tuva::IZephSendChecker> {
    result_t GetSender(std::u16string_view, IZephAdditionalInfoProvider*,
                       tuva::InterfacePtr<tuva::IStatisticsStreamSender>&) override {
        // Once released, it reports sFalse and leaves the sender empty; the task then completes
        // with sOk.
        return gate.Pass(), sFalse;
    }
    Gate gate;
};

struct SendTaskTest : AgreementsFixture {
    SendTaskTest() {
        // Feature 1 depends on Eula alone, so accepting Eula below allows it.
        settings.featureRules = {{1, {{{"Eula"}}}}};
        Start();
        Answer("Eula", true);
        task = NewTask();
    }
    // Returns a task that the host doesn't keep alive.
    tuva::InterfacePtr<IStatisticSendTask> NewTask() {
        const auto& objects = bl::agreements::kPackage.objects;
        return std::ranges::find(objects, tuva::ClassId{0xD02D11A3}, &product_platform::ServiceObject::clsid)
            ->create(*locator)
            .As<IStatisticSendTask>();
    }
    tuva::InterfacePtr<IStatisticSendTask> task;
    const tuva::InterfacePtr<Completion> completion = tuva::Make<Completion>();
};

TEST_F(SendTaskTest, RunsOnceAfterStartUnlessItIsStopped) {
    EXPECT_EQ(task->Start(nullptr, completion.get()), sOk);
    // The task runs 100 ms after Start(): nothing after 50 ms, one result after 100 ms, and no
    // second one an hour later.
    Advance(50ms);
    EXPECT_THAT(completion->results, ElementsAre());
    Advance(50ms);
    Advance(1h);
    EXPECT_THAT(completion->results, ElementsAre(tuva::eInterfaceNotSupported));  // there is no transport

    // A task that has completed can be started again, but one that was stopped can't.
    EXPECT_EQ(task->Start(nullptr, completion.get()), sOk);
    EXPECT_EQ(task->Stop(), sOk);
    EXPECT_EQ(task->Start(nullptr, completion.get()), tuva::eInvalidState);
    EXPECT_EQ(NewTask()->Start(nullptr, completion.get()), sOk);  // destroyed immediately
    Advance(1h);
    EXPECT_EQ(completion->results.size(), 1);
}

TEST_F(SendTaskTest, AllowsTheCompletionToReleaseTheTask) {
    // Drops the test's reference during the callback. The task must outlive the call and must not
    // wait for its own send to end.
    completion->then = [&] { task.reset(); };
    EXPECT_EQ(task->Start(nullptr, completion.get()), sOk);
    Advance(100ms);
    EXPECT_EQ(task, nullptr);
}

TEST_F(SendTaskTest, WaitsForARunningSendWhenDestroyed) {
    const auto transport = tuva::Make<SlowTransport>();
    Put<tuva::IZephSendChecker>(transport);
    EXPECT_EQ(task->Start(nullptr, completion.get()), sOk);
    machine.clock().Advance(100ms);
    transport->gate.AwaitCaller();
    // The send is stuck in GetSender() now, and permission checks must not wait for it.
    EXPECT_EQ(Service<IFeatureAllowedChecker>()->IsFeatureAllowed(1), sOk);

    std::jthread opener([&] { transport->gate.Open(); });
    // Blocks until the send has ended, which is why the gate is opened on another thread. The
    // result can be read next without further waiting.
    task.reset();
    EXPECT_THAT(completion->results, ElementsAre(sOk));
}

using AgreementsThreadsTest = AgreementsFixture;

TEST_F(AgreementsThreadsTest, HandlesAnswersChecksAndNewSettingsInParallel) {
    settings.featureRules = {{1, {{{"Eula"}}}}, {2, {{{"Zeph"}}}}};
    Start();
    Answer("Eula", true);
    const auto service = Service<bl::agreements::IAgreementsService>();
    const auto checker = Service<IFeatureAllowedChecker>();
    const auto repeat = [](auto step) {
        // Copies `step`, because the parameter is gone when repeat() returns and the thread may
        // still be running.
        return std::jthread([step] {
            for (int i = 0; i < 10; ++i) EXPECT_EQ(step(i), sOk);
        });
    };
    // Declared last, so the threads are joined before the `service` and `checker` they refer to
    // are released. Eula and feature 1 must stay accepted throughout, whatever the answers for
    // Zeph and the resets do.
    const std::jthread threads[] = {
        repeat([&](int i) { return service->SetAgreementAccepted("Zeph", i % 2); }),
        repeat([&](int) { return service->IsAgreementAccepted("Eula"); }),
        repeat([&](int) { return checker->IsFeatureAllowed(1); }),
        repeat([&](int) { return Reset(); }),
    };
}

}  // namespace
}  // namespace licensing::agreements
