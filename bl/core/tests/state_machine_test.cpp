#include "bl/core/state_machine.h"

#include <gmock/gmock.h>

#include "tuva/testing.h"

namespace product_platform {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

enum class Lamp : std::uint32_t { Off, On, Broken };
constexpr StateSet<Lamp> kLamps{Lamp::Off, Lamp::On, Lamp::Broken};

struct Press {
    int finger = 0;
};
struct Knock {};

struct StateMachineTest : testing::Test {
    auto Note(std::string what) {
        return [this, what] { log.push_back(what); };
    }
    auto NoteMove(std::string what) {
        return [this, what](Lamp from, Lamp to) {
            log.push_back(what + std::to_string(static_cast<int>(from)) +
                          std::to_string(static_cast<int>(to)));
        };
    }

    std::vector<std::string> log;
    const tuva::InterfacePtr<tuva::testing::RecordingTracer> tracer =
        tuva::Make<tuva::testing::RecordingTracer>();
    StateMachine<Lamp> lamp{Lamp::Off, kLamps, tracer};
};

TEST_F(StateMachineTest, AppliesTheFirstMatchingRule) {
    lamp.On<Press>(Lamp::On, Lamp::Off, kAlways, Note("off"));
    lamp.On<Press>(Lamp::Off, Lamp::On, [](const Press& press) { return press.finger == 1; }, Note("on"));
    lamp.On<Press>(
        Lamp::Off, Lamp::Broken, [](const Press& press) { return press.finger == 1; }, Note("never"));
    lamp.On<Press>(kAnyState, kSameState, kAlways,
                   [this](const Press& press) { log.push_back("finger " + std::to_string(press.finger)); });

    for (const int finger : {2, 1, 3, 4}) lamp.Post(Press{finger});
    lamp.Post(Knock());

    EXPECT_THAT(log, ElementsAre("finger 2", "on", "off", "finger 4"));
    EXPECT_THAT(tracer->lines(),
                Contains(HasSubstr("End process event: product_platform::(anonymous namespace)::Knock, "
                                   "rule not found")));
}

TEST_F(StateMachineTest, CallsTransitionFunctionsWhenTheStateChanges) {
    lamp.On<Press>(kAnyState, Lamp::On, kAlways, Note("action"));
    lamp.beforeTransition = NoteMove("before");
    lamp.afterTransition = NoteMove("after");
    lamp.onExit[Lamp::Off] = Note("exit");
    lamp.onEnter[Lamp::On] = Note("enter");
    lamp.onEntered[Lamp::On] = Note("entered");

    lamp.Post(Press());
    EXPECT_THAT(log, ElementsAre("before01", "exit", "enter", "action", "entered", "after01"));
    log.clear();
    lamp.Post(Press());  // already on
    EXPECT_THAT(log, ElementsAre("action"));
}

TEST_F(StateMachineTest, CompletesAnEventBeforeTheNextOne) {
    bool burnt = false;
    lamp.On<Press>(Lamp::Off, kSameState, kAlways, [&] {
        log.push_back("press");
        lamp.Post(Knock());  // processed later
        burnt = true;
    });
    lamp.Then(Lamp::On, Lamp::Broken, kAlways, Note("breaks"));
    lamp.Then(Lamp::Off, Lamp::On, [&] { return burnt; }, Note("flashes"));
    lamp.On<Knock>(Lamp::Broken, Lamp::Broken, kAlways, Note("knock"));

    lamp.Post(Press());
    EXPECT_THAT(log, ElementsAre("press", "flashes", "breaks", "knock"));
}

TEST_F(StateMachineTest, ContinuesWithTheNextEventAfterAnException) {
    lamp.On<Press>(Lamp::Off, Lamp::On, kAlways,
                   [](const Press&) { throw tuva::RuntimeError(u"Short circuit"); });
    lamp.On<Knock>(Lamp::Off, kSameState, kAlways, Note("still off"));
    lamp.Then(kAnyState, Lamp::Broken, [&] { return log.empty(); }, Note("completed"));

    lamp.Enqueue(Press());
    lamp.Enqueue(Knock());
    EXPECT_THAT(log, ElementsAre());
    lamp.ProcessQueue();
    EXPECT_THAT(log, ElementsAre("still off"));
    EXPECT_THAT(tracer->lines(), Contains(HasSubstr("Short circuit")));
}

TEST_F(StateMachineTest, StartsInTheFirstStateIfTheStoredOneIsInvalid) {
    for (const std::uint32_t stored : {3u, 32u, 0xFFFFFFFFu}) {
        StateMachine<Lamp> resumed(Lamp{stored}, kLamps, tracer);
        resumed.On<Press>(Lamp::Off, Lamp::On, kAlways, Note("on"));
        resumed.Post(Press());
    }
    EXPECT_THAT(log, ElementsAre("on", "on", "on"));
    EXPECT_THAT(tracer->lines(), Contains(HasSubstr("Unknown state: 32")));
}

}  // namespace
}  // namespace product_platform
