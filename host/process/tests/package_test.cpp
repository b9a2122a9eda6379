/*
 * Tests how a package takes part in the life of the product, using a sample package with a
 * telephone. The "ring" command goes from the console to Phone, which fires an event that Ear
 * turns into console output. Line and Phone belong to the host and are made anew at a restart,
 * whereas the diary belongs to the world and records the order of events across it. Two further
 * tests cover circular creation and settling.
 */
#include "testing/product/product_test.h"
#include "tuva/windows/environment.h"

namespace host {
namespace {

struct Diary {
    std::vector<std::string> lines;
};

void Note(Host& host, const char* line) {
    // Kept in the world rather than in the host, so that destructors can still write to it while
    // the host's objects go.
    host.world.Get<Diary>().lines.emplace_back(line);
}

struct Line {
    explicit Line(Host& host) : host(host) { Note(host, "line made"); }
    ~Line() { Note(host, "line ended"); }
    Host& host;
};

struct IRingEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x12345678};
    virtual tuva::result_t OnRing() = 0;
};

struct Phone {
    // Getting the Line here completes it before the Phone, so it is destroyed later and ~Phone can
    // still use it.
    explicit Phone(Host& host) : line(host.Get<Line>()), bell(host.Serve<Events<IRingEvent>>()) {}
    ~Phone() {
        Ring();  // the console no longer exists
        Note(line.host, "phone ended");
    }
    void Ring() { bell.Fire(&IRingEvent::OnRing); }

    Line& line;
    Events<IRingEvent>& bell;
};

struct Ear final : Teller<IRingEvent> {
    using Teller::Teller;
    tuva::result_t OnRing() override { return Tell("It rings."); }
};

constexpr Variable kVariables[] = {{u"PhoneNumber", u"110"}};
constexpr Command kCommands[] = {
    {"ring", "", "", [](Console& console, Arguments) { console.host.Get<Phone>().Ring(); }},
};
// The serve hook makes Phone and Line before "before start" is noted. Counting logics shows the
// timing of the other hooks: none may exist before the start, some must after it. The exception in
// beforeStop must not prevent the stop.
constexpr Package kPhones{
    .variables = kVariables,
    .serve = [](Host& host) { host.Get<Phone>(); },
    .beforeStart = [](Host& host) { Note(host, host.CountLogics() ? "too late" : "before start"); },
    .afterStart = [](Host& host) { Note(host, host.CountLogics() ? "after start" : "too early"); },
    .beforeStop = [](Host&) { throw std::runtime_error("no reason not to stop"); },
    .commands = kCommands,
    .listen = [](Console& console) { console.Listen<Ear>(); },
};

using PackageTest = ProductTest;

TEST_F(PackageTest, DestroysObjectsWithTheServiceButKeepsTheWorld) {
    packages.push_back(&kPhones);
    Start();
    EXPECT_EQ(tuva::GetEnvironmentString(host().environment.get(), "PhoneNumber"), "110");
    Run("events");
    EXPECT_EQ(Run("ring"), "It rings.\n");
    EXPECT_EQ(Restart(), "");
    EXPECT_THAT(world.Get<Diary>().lines,
                testing::ElementsAre("line made", "before start", "after start", "phone ended", "line ended",
                                     "line made", "before start", "after start"));
}

TEST_F(PackageTest, RejectsAnObjectThatDependsOnItself) {
    struct Egg {
        // Asks for the Egg while it is still being made; this must throw instead of recursing
        // without end.
        explicit Egg(World& world) { world.Get<Egg>(); }
    };
    EXPECT_THROW(world.Get<Egg>(), std::logic_error);
}

TEST_F(PackageTest, WaitsForAFoldersOwnWorkWhenSettling) {
    // Static, because packages stores its address and the fixture outlives the test's body.
    static constexpr Package kBusy{.settle = [](Host&, Deadline) { return false; }};
    packages.push_back(&kBusy);
    EXPECT_FALSE(host().Settle(std::chrono::milliseconds(10)));
}

}  // namespace
}  // namespace host
