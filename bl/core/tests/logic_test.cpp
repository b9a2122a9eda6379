/*
 * Checks the life of a logic from its declaration to its destruction: creation by an event or a
 * request, lookups, subscriptions, background tasks and shutdown. Counter and Harbour are created
 * by the container, while Open is created straight from its record, so that the test decides when
 * it is released. Events go in through Fire, and results are read back through the logic, a sink
 * or the recorded traces. Settle has to come before a check that depends on a pushed task.
 */
#include "bl/core/logic.h"

#include <future>

#include "bl/core/lifecycle.h"
#include "testing/logic_test.h"
#include "tuva/host/environment.h"
#include "tuva/host/power.h"

namespace product_platform {
namespace {

using tuva::ClassId;
using tuva::InterfaceId;
using tuva::result_t;

struct ICounter : tuva::IObject {
    static constexpr InterfaceId kIid{0x1001};
    virtual int Count() = 0;
};
struct IGreeting : tuva::IObject {
    static constexpr InterfaceId kIid{0x1002};
    virtual std::string Greet() = 0;
};
struct IRingEvent : tuva::IObject {
    static constexpr InterfaceId kIid{0x2001};
    virtual result_t OnRing(int times) = 0;
};
struct IDoneEvent : tuva::IObject {
    static constexpr InterfaceId kIid{0x2002};
    virtual result_t OnDone(int count) = 0;
};

class Counter final
    : public Logic<Counter, Requires<IGreeting>, Uses<tuva::IEnvironment>, Serves<ICounter>,
                   CreatedBy<IRingEvent>, Listens<tuva::ISystemPowerEvents>, Fires<IDoneEvent>> {
public:
    static constexpr ClassId kClassId{0xC0DE0001};
    static constexpr char kName[] = "Counter";

    explicit Counter(Context context) : Logic(std::move(context)) {
        // Needs the source of the power events, which the fixture puts in place before a Counter
        // is made.
        std::ignore = Subscribe<tuva::ISystemPowerEvents>();
    }

    int Count() override { return count_; }
    result_t OnRing(int times) override {
        TUVA_TRACE(tracer(), 700) << Get<IGreeting>().Greet();
        count_ += times;
        // Reads count_ when the task runs, not when it is pushed. Rings of 2 and 3 are reported as
        // 2 and 5 because the test settles between them; otherwise both tasks could report 5.
        PushTask([this] { Fire(&IDoneEvent::OnDone, count_); });
        return tuva::sOk;
    }
    result_t OnSystemSuspending() override { return count_ = 0, tuva::sOk; }
    result_t OnSystemWakedUp() override { return tuva::sOk; }
    result_t OnSystemShutdown() override { return tuva::sOk; }

private:
    std::atomic<int> count_ = 0;
};

struct Greeting final : tuva::Implements<IGreeting> {
    std::string Greet() override { return "hello"; }
};
struct DoneSink final : tuva::Implements<IDoneEvent> {
    result_t OnDone(int count) override { return counts.push_back(count), tuva::sOk; }
    std::vector<int> counts;
};

struct LogicTest : vesp::LogicTest {
    LogicTest() { PutEvents<tuva::ISystemPowerEvents>(); }
};

TEST_F(LogicTest, CreatesWiresAndReleasesADeclaredLogic) {
    static constexpr LogicRegistryRecord kCounter = LogicRegistryRecord::Of<Counter>();
    Put<IGreeting>(tuva::Make<Greeting>());
    Register(kCounter);
    const auto sink = tuva::Make<DoneSink>();
    Subscribe<IDoneEvent>(sink.get());

    EXPECT_EQ(container().CountLogics(), 0);
    Fire(&IRingEvent::OnRing, 2);  // creates the logic
    Settle();
    Fire(&IRingEvent::OnRing, 3);
    Settle();
    EXPECT_EQ(Get<ICounter>()->Count(), 5);
    EXPECT_EQ(sink->counts, (std::vector<int>{2, 5}));
    EXPECT_NE(Traces().find("bl\t[Counter]\thello\n"), std::string::npos);

    // No Settle is needed here: the handler has run by the time Fire returns.
    Fire(&tuva::ISystemPowerEvents::OnSystemSuspending);
    EXPECT_EQ(Get<ICounter>()->Count(), 0);

    container().StartShutdown(true);
    EXPECT_NE(Traces().find("~LogicBaseImpl, ref 0"), std::string::npos);
    EXPECT_THROW(Get<ICounter>(), ProductStopping);
}

struct ITideEvent : tuva::IObject {
    static constexpr InterfaceId kIid{0x2003}, kSubscriptionIid{0x2004};
    virtual result_t OnTide(int height) = 0;
};

// Makes no Subscribe call of its own: naming the events under Follows makes the subscriptions a
// part of creation, which fails if one of the sources is missing.
class Harbour final : public Logic<Harbour, Serves<ICounter>, Follows<tuva::ISystemPowerEvents, ITideEvent>> {
public:
    static constexpr ClassId kClassId{0xC0DE0003};
    static constexpr char kName[] = "Harbour";
    using Logic::Logic;

    int Count() override { return height_; }
    result_t OnTide(int height) override { return height_ = height, tuva::sOk; }
    result_t OnSystemSuspending() override { return tuva::sOk; }
    result_t OnSystemWakedUp() override { return tuva::sOk; }
    result_t OnSystemShutdown() override { return tuva::sOk; }

private:
    int height_ = 0;
};

TEST_F(LogicTest, FailsToCreateALogicThatCannotFollowItsEvents) {
    static constexpr LogicRegistryRecord kHarbour = LogicRegistryRecord::Of<Harbour>();
    Register(kHarbour);
    // The fixture provides the power events but not the tide events, so the first subscription has
    // to be undone when the second fails.
    EXPECT_THROW(Get<ICounter>(), tuva::CheckResultFailedException);
    EXPECT_EQ(container().CountLogics(), 0);  // the source of the first events has released it
    PutEvents<ITideEvent>();
    // The failure isn't remembered: with both sources present, the same request creates the logic.
    const auto harbour = Get<ICounter>();
    Fire(&ITideEvent::OnTide, 3);
    EXPECT_EQ(harbour->Count(), 3);
}

// Makes a logic's protected functions available to tests.
class Open final
    : public Logic<Open, MayUse<IGreeting>, Requires<ICounter>, Uses<ILongRunObserver>, Listens<IRingEvent>> {
public:
    static constexpr ClassId kClassId{0xC0DE0002};
    // The part before the tab becomes the first column of the traces: these lines start with xyz,
    // while those of Counter, whose name has no tab, start with bl.
    static constexpr char kName[] = "xyz\tOpen";
    using Logic::Find, Logic::Get, Logic::PushTask, Logic::SinkOf, Logic::Subscribe, Logic::Unsubscribe,
        Logic::UnsubscribeByCookie;
    using Logic::Logic;

    result_t OnRing(int) override { return ++rings, tuva::sOk; }
    void Close() override { TUVA_TRACE(tracer(), 700) << "closed"; }

    int rings = 0;
};

using testing::HasSubstr;
using testing::Not;

struct LogicBaseTest : vesp::LogicTest {
    LogicBaseTest() {
        static constexpr LogicRegistryRecord kOpen = LogicRegistryRecord::Of<Open>();
        Register(kOpen);  // for its events; only the test holds the logic
        // Leaves `owner` with the only reference. `logic` is a plain pointer to the same object
        // and is valid only while `owner`, a sink or a running task keeps it alive.
        owner = kOpen.create(context);
        logic = static_cast<Open*>(owner.get());
    }
    tuva::InterfacePtr<ILogic> owner;
    Open* logic;
};

TEST_F(LogicBaseTest, EndsSubscriptionsOneByOne) {
    LogicBase::Cookie cookie = 0;
    EXPECT_EQ(logic->Subscribe<IRingEvent>(&cookie), tuva::sOk);
    EXPECT_EQ(cookie, 1);
    for (int more = 0; more < 2; ++more) EXPECT_EQ(logic->Subscribe<IRingEvent>(), tuva::sOk);

    // Three subscriptions exist here. The cookie ends one and is overwritten, so using it again
    // finds nothing; Unsubscribe ends a second. One ring is therefore counted once, and the next
    // Unsubscribe takes the last.
    EXPECT_EQ(logic->UnsubscribeByCookie(cookie), tuva::sOk);
    EXPECT_EQ(cookie, 0xFFFFFFFF);
    EXPECT_EQ(logic->UnsubscribeByCookie(cookie), tuva::eNotFound);
    EXPECT_EQ(logic->Unsubscribe<IRingEvent>(), tuva::sOk);
    Fire(&IRingEvent::OnRing, 1);
    EXPECT_EQ(logic->rings, 1);
    EXPECT_EQ(logic->Unsubscribe<IRingEvent>(), tuva::sOk);
    EXPECT_EQ(logic->Unsubscribe<IRingEvent>(), tuva::eNotFound);
}

TEST_F(LogicBaseTest, StaysAliveButInactiveWhileOnlyASinkIsHeld) {
    std::ignore = logic->Subscribe<IRingEvent>();
    tuva::InterfacePtr<IRingEvent> sink(logic->SinkOf<IRingEvent>());
    tuva::InterfacePtr<tuva::IObject> found;
    // Logic and sink don't lead to each other: each refuses the other's interface, though with
    // different codes.
    EXPECT_EQ(sink->QueryInterface(ILogic::kIid, found.PutVoid()), tuva::eUnexpected);
    EXPECT_EQ(sink->QueryInterface(InterfaceId{0x3D9008F7}, found.PutVoid()), tuva::eNotSupported);
    EXPECT_EQ(owner->QueryInterface(IRingEvent::kIid, found.PutVoid()), tuva::eInterfaceNotSupported);

    // Detach gives up the pointer without releasing it, so the test can make the last release
    // itself and see the count reach 0. The sink still keeps the object in memory, which makes the
    // later uses of `logic` valid.
    EXPECT_EQ(owner.Detach()->Release(), 0);
    EXPECT_EQ(logic->Subscribe<IRingEvent>(), tuva::sFalse);
    EXPECT_EQ(logic->Unsubscribe<IRingEvent>(), tuva::sFalse);
    // Neither this task nor the ring after it reaches the inactive logic, so `rings` stays 0.
    logic->PushTask([&] { ++logic->rings; });
    Fire(&IRingEvent::OnRing, 1);
    Settle();
    EXPECT_EQ(logic->rings, 0);
    EXPECT_THAT(Traces(), Not(HasSubstr("closed")));
    // Close runs only when the last sink is gone, and before the destructor.
    sink.reset();
    EXPECT_THAT(Traces(), HasSubstr("xyz\t[Open]\tclosed\nxyz\t[Open]\t~LogicBaseImpl, ref 0\n"));
}

TEST_F(LogicBaseTest, StaysAliveWhileATaskRuns) {
    std::promise<void> begun, released;
    logic->PushTask([&] {
        begun.set_value();
        released.get_future().wait();
        // Throws an int, which a handler for std::exception doesn't match, to reach the trace for
        // unknown exceptions.
        throw ++logic->rings;
    });
    // The task must have begun before the owner goes, or it could be dropped as in the test above.
    // After the reset only the running task keeps the logic alive, and it still writes to `rings`.
    begun.get_future().wait();
    owner.reset();
    released.set_value();
    Settle();
    EXPECT_THAT(Traces(), HasSubstr("unknown exception"));
    EXPECT_EQ(container().CountLogics(), 0);
}

TEST_F(LogicBaseTest, ReturnsNullOrThrowsForMissingInterfaces) {
    EXPECT_EQ(logic->Find<IGreeting>(), nullptr);
    Put<IGreeting>(tuva::Make<Greeting>());
    EXPECT_EQ(logic->Find<IGreeting>(), nullptr);  // looked up only once
    // ICounter, listed under Requires, fails with eClassNotFound, while ILongRunObserver, listed
    // under Uses, fails with eInterfaceNotSupported. Guarded turns the exceptions into these
    // codes.
    EXPECT_EQ(tuva::Guarded(tracer.get(), [&] { logic->Get<ICounter>(); }), tuva::eClassNotFound);
    EXPECT_THAT(Traces(), HasSubstr("Unknown logic (iid=0x00001001, clsid=0x00000000)"));
    EXPECT_EQ(logic->Find<ILongRunObserver>(), nullptr);
    EXPECT_EQ(tuva::Guarded(tracer.get(), [&] { logic->Get<ILongRunObserver>(); }),
              tuva::eInterfaceNotSupported);
    EXPECT_THAT(Traces(), HasSubstr("Can't get interface. Properties:\ntuva.iid=0x1ab5768a"));
}

}  // namespace
}  // namespace product_platform
