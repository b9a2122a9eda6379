/*
 * Checks how long logics live, and what can reach them while the container stops or a constructor
 * runs. Each part requires the part kNext, so tests build chains and cycles with Add and set the
 * behavior of a part through its static script. Unless a test changes it, a part notes its number
 * when it is destroyed, so the list shows the order of destruction. StopInOrder creates the
 * registered parts, starts the shutdown and releases them, but held pointers and running handlers
 * may keep some alive longer.
 */
#include <future>
#include <latch>
#include <thread>

#include "bl/core/message_dispatcher.h"
#include "host/ostrel/ostrel.h"
#include "testing/logic_test.h"

namespace product_platform {
namespace {

using testing::ElementsAre;
using tuva::ClassId;
using tuva::InterfaceId;
using tuva::result_t;

template <int N>
struct IPart : tuva::IObject {
    static constexpr InterfaceId kIid{0x8000 + N};
    virtual int Number() = 0;
    virtual int Next() = 0;  // returns the number of the required part
};
struct IKnockEvent : tuva::IObject {
    static constexpr InterfaceId kIid{0x8F00};
    virtual result_t OnKnock() = 0;
};

// Requires part kNext. Tests define what its constructor, OnKnock, and destructor do.
template <int N, int kNext>
class Part final : public Logic<Part<N, kNext>, Serves<IPart<N>>, Requires<IPart<kNext>>, MayUse<IPart<9>>,
                                Listens<IKnockEvent>, WithPipeline> {
public:
    static constexpr ClassId kClassId{0xF000 + N};
    static constexpr char kName[] = "Part";
    struct Script {
        std::function<void(Part&)> onBegin, onKnock, onEnd;
    };
    // Static because the container constructs the part, so a test has no way to pass the script
    // in. It outlives the test, so the fixture has to clear it.
    static inline Script script;
    using Part::Logic::AddConnection, Part::Logic::Find, Part::Logic::GetWeakSelf,
        Part::Logic::PushSequentialTask, Part::Logic::PushTask;

    explicit Part(LogicBase::Context context) : Part::Logic(std::move(context)) {
        // Comes before onBegin, so events can already be aimed at a part whose constructor is
        // still running.
        tuva::Check(this->template Subscribe<IKnockEvent>());
        if (script.onBegin) script.onBegin(*this);
    }
    ~Part() override {
        if (script.onEnd) script.onEnd(*this);
    }

    int Number() override { return *number_; }
    int Next() override { return this->template Get<IPart<kNext>>().Number(); }
    result_t OnKnock() override {
        if (script.onKnock) script.onKnock(*this);
        return tuva::sOk;
    }

private:
    // Lies on the heap so that a call on a destroyed part touches released memory, which an
    // address sanitizer can report, and does not quietly return N.
    const std::unique_ptr<int> number_ = std::make_unique<int>(N);
};

struct LogicLifeTest : vesp::LogicTest {
    ~LogicLifeTest() override {
        // Must come first: parts that are still alive run onEnd, which needs the script, the mutex
        // and the list. The scripts can be cleared only after that.
        Stop();
        for (const auto& forget : forgetters) forget();
    }
    template <int N, int kNext>
    auto& Add() {
        static constexpr LogicRegistryRecord record = LogicRegistryRecord::Of<Part<N, kNext>>();
        Register(record);
        forgetters.push_back([] { Part<N, kNext>::script = {}; });
        auto& script = Part<N, kNext>::script;
        // A test can replace this through the returned reference. With nullptr the part leaves no
        // note.
        script.onEnd = [this](auto&) { Note(N); };
        return script;
    }
    void Note(int number) {
        std::scoped_lock lock(mutex);
        noted.push_back(number);
    }
    void StopInOrder() {
        container().CreateAllRegistered();
        container().StartShutdown(true);
        container().ReleaseAllLogics();
    }

    std::vector<std::function<void()>> forgetters;
    std::mutex mutex;
    std::vector<int> noted;
};

// --- Destruction

TEST_F(LogicLifeTest, KeepsOnlyAHeldLogicAndItsDependencies) {
    Add<1, 2>(), Add<2, 3>(), Add<3, 2>();
    Add<4, 5>(), Add<5, 4>();
    auto held = Get<IPart<1>>();
    StopInOrder();
    // Parts 4 and 5 hold only each other, so they go at once, while part 1 keeps 2, and 2 keeps 3.
    // The exchange empties the list for the next check.
    EXPECT_THAT(std::exchange(noted, {}), testing::UnorderedElementsAre(4, 5));
    EXPECT_EQ(held->Next(), 2);

    held.reset();
    EXPECT_THAT(noted, testing::UnorderedElementsAre(1, 2, 3));
    EXPECT_EQ(container().CountLogics(), 0);
}

TEST_F(LogicLifeTest, KeepsDependenciesUsableInDestructors) {
    // Puts both numbers into one: 31 means that part 3, while being destroyed, could still call
    // part 1.
    const auto useNext = [&](auto& part) { Note(10 * part.Number() + part.Next()); };
    auto& user = Add<1, 2>();
    user.onBegin = [](auto& part) { part.Next(); };
    user.onEnd = useNext;
    Add<2, 1>().onEnd = [&](auto& part) { Note(part.template Find<IPart<9>>()->Number()); };
    Add<9, 9>().onEnd = nullptr;
    Add<3, 1>().onEnd = useNext;
    StopInOrder();
    // Users go before the parts they use: 3, then 1, then 2, although 1 and 2 require each other.
    // The 9 comes from part 2, which looks up the optional part 9 in its destructor.
    EXPECT_THAT(noted, ElementsAre(31, 12, 9));
    EXPECT_EQ(container().CountLogics(), 0);
}

TEST_F(LogicLifeTest, KeepsACycleAliveUntilItsRunningEventEnds) {
    std::latch inside(1), stopped(1);
    Add<1, 2>().onKnock = [&](auto& part) {
        inside.count_down();
        stopped.wait();
        Note(10 + part.Next());
    };
    Add<2, 1>();
    // Creates part 1, whose constructor subscribes it. Without this no handler might run, and the
    // wait for inside would not end.
    Get<IPart<1>>();
    std::jthread knocking([&] { Fire(&IKnockEvent::OnKnock); });
    inside.wait();
    // Has to return while the handler is still blocked, since the latch opens only afterwards.
    StopInOrder();
    stopped.count_down();
    knocking.join();
    // The handler still reaches part 2 and notes 10 + 2 = 12. Only then are the two parts
    // destroyed.
    EXPECT_THAT(noted, ElementsAre(12, 2, 1));
}

TEST_F(LogicLifeTest, HandlesCallsWhileTheProductStops) {
    Add<1, 2>(), Add<2, 3>(), Add<3, 1>();
    std::vector<std::jthread> callers;
    const auto call = [&](auto part, int next) {
        EXPECT_EQ(part->Next(), next);
        callers.emplace_back([part, next] {
            // The cast copies the pointer in each round, so references are taken and dropped while
            // the container releases its own.
            for (int round = 0; round < 2000; ++round) ASSERT_EQ(decltype(part)(part)->Next(), next);
        });
    };
    call(Get<IPart<1>>(), 2), call(Get<IPart<2>>(), 3), call(Get<IPart<3>>(), 1);
    StopInOrder();
    // Joins the threads, whose pointers may be the last ones that keep the cycle alive.
    callers.clear();
    EXPECT_EQ(container().CountLogics(), 0);
}

TEST_F(LogicLifeTest, ResolvesDependenciesOfLogicsCreatedDuringTheStop) {
    Add<1, 2>(), Add<2, 3>(), Add<3, 3>();
    tuva::InterfacePtr<IPart<2>> late;
    Part<2, 3>::script.onBegin = [&](auto& part) { late = tuva::InterfacePtr<IPart<2>>(&part); };
    Get<IPart<1>>();
    container().StartShutdown(true);
    // Nothing here calls Next on part 1, so part 2 need not exist before the shutdown starts, but
    // it must have been constructed by now.
    ASSERT_TRUE(late);
    EXPECT_EQ(late->Next(), 3);
}

TEST_F(LogicLifeTest, RepeatsAnOptionalLookupAfterAFailure) {
    Add<1, 1>(), Add<2, 2>();
    Add<9, 9>().onBegin = [](auto&) { throw std::runtime_error("not now"); };
    const auto first = Get<IPart<1>>();
    const auto second = Get<IPart<2>>();
    const auto find = [](auto& part) { return part.template Find<IPart<9>>(); };
    EXPECT_EQ(find(static_cast<Part<1, 1>&>(*first)), nullptr);
    EXPECT_THAT(Traces(), testing::HasSubstr("not now"));
    Part<9, 9>::script.onBegin = nullptr;
    // The failure is not remembered: the same part looks again and now gets part 9.
    EXPECT_NE(find(static_cast<Part<1, 1>&>(*first)), nullptr);

    container().StartShutdown(false);
    // Part 2 has not looked before the stop, so it gets nothing, although part 1 has found part 9.
    EXPECT_EQ(find(static_cast<Part<2, 2>&>(*second)), nullptr);
}

// --- Construction

// Signals that an event or message is under way. The logic receives it next.
struct Herald final : tuva::Implements<IKnockEvent> {
    result_t OnKnock() override { return setOut.set_value(), tuva::sOk; }
    // A promise can be set only once, so each Herald can take a single signal.
    std::promise<void> setOut;
};

struct ConstructorTest : LogicLifeTest, testing::WithParamInterface<bool> {};

TEST_P(ConstructorTest, DeliversTasksAndEventsOnlyAfterItSucceeds) {
    const bool throws = GetParam();
    host::OstrelFramework framework{{.locator = locator.get()}};
    ost::Root& root = framework.root();
    std::ignore = root.RegisterClass(
        {ost::kReceiverClass,
         &ost::CreateImplementation<ost::ReceiverObject, ost::kReceiverClass.interfaceId>});
    MessageDispatcher dispatcher(root, framework.taskManager());
    const auto listen = [&](std::function<void()> handle, MessageDispatcher::Owner owner) {
        return dispatcher.RegisterHandler(
            MessageDispatcher::Mode::Listening, MessageDispatcher::Target::Object,
            ost::MessageClass::Schedules, [handle](const ost::Message&) { return handle(), ost::sOk; },
            owner);
    };

    auto& script = Add<1, 1>();
    const auto ofEvent = tuva::Make<Herald>(), ofMessage = tuva::Make<Herald>();
    // Subscribed before the part exists, so that it hears the event first.
    Subscribe<IKnockEvent>(ofEvent.get());
    const auto connection = listen([&] { std::ignore = ofMessage->OnKnock(); }, {});
    std::vector<std::jthread> threads;
    int constructed = 0;  // not atomic, so that the thread sanitizer reports early reads
    // Gives 7 * 1 = 7 once the constructor has finished, but 0 if something reaches the part too
    // early.
    const auto use = [&](auto& part) { Note(constructed * part.Number()); };
    script.onKnock = use;
    script.onBegin = [&](auto& part) {
        part.PushTask([&] { use(part); });
        std::ignore = part.PushSequentialTask([&] { use(part); });
        part.AddConnection(listen([&] { use(part); }, part.GetWeakSelf()));
        threads.emplace_back([&] { Fire(&IKnockEvent::OnKnock); });
        threads.emplace_back([&] { std::ignore = root.SendMessage(ost::MessageClass::Schedules, {}); });
        // Both signals must be under way before the constructor ends or throws, or the test would
        // not cover deliveries to an unfinished part.
        ofEvent->setOut.get_future().wait();
        ofMessage->setOut.get_future().wait();
        if (throws) throw std::runtime_error("no logic");
        constructed = 7;
    };
    EXPECT_EQ(Failed(tuva::Guarded(tracer.get(), [&] { Get<IPart<1>>(); })), throws);
    threads.clear();
    Settle();
    // One 7 each comes from the task, the sequential task, the message and the event. If the
    // constructor throws, none of them may arrive, and ~Part does not run, so onEnd adds nothing
    // either.
    EXPECT_EQ(noted, std::vector(throws ? 0 : 4, 7));
    EXPECT_EQ(container().CountLogics(), throws ? 0 : 1);
    // The script uses locals of this test, which are gone when the destructor of the fixture runs,
    // so the part has to be stopped here.
    Stop();
}

INSTANTIATE_TEST_SUITE_P(Throwing, ConstructorTest, testing::Bool());

TEST_F(LogicLifeTest, DeliversAnEventThatTheConstructorWaitsFor) {
    auto& script = Add<1, 1>();
    script.onKnock = [&](auto& part) { Note(part.Number()); };
    script.onBegin = [&](auto&) {
        Fire(&IKnockEvent::OnKnock);
        // The constructor joins this thread, so an event held back until the construction ends
        // would block both forever.
        std::thread([&] { Fire(&IKnockEvent::OnKnock); }).join();
    };
    Get<IPart<1>>();
    EXPECT_THAT(noted, ElementsAre(1, 1));
}

}  // namespace
}  // namespace product_platform
