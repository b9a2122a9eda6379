#include "balloons_fixture.h"
#include "bl/core/lifecycle.h"
#include "bl/notifications/notification_settings.h"

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kUserActivityBalloons;

namespace balloon_tests {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct BalloonQueueTest : BalloonsFixture {
    struct Subscriber final : tuva::Implements<IBalloonPoppedEvent, IBalloonMergeEvent> {
        result_t OnBalloonPopped(const Balloon& balloon, tuva::IObject* owner) override {
            return popped.emplace_back(balloon.target, owner), tuva::sOk;
        }
        bool Merge(Balloon& first, std::uint32_t count, const Balloon& second) override {
            if (first.toast.tag != "News" || second.toast.tag != "News") return false;
            first.notificationId = 1000 + count;
            return true;
        }
        std::vector<std::pair<UiSessionId, tuva::IObject*>> popped;
    };

    const tuva::InterfacePtr<Subscriber> subscriber = tuva::Make<Subscriber>();
};

TEST_F(BalloonQueueTest, RoutesBalloonsByTargetAndConnectedClients) {
    enum : std::uint32_t { kForFirst = 1, kForEveryone, kForAnyOne };
    const struct {
        std::vector<UiSessionId> connected;  // when the balloons are pushed; the others connect later
        Ids second, first;                   // in the order in which they fetch
    } cases[] = {
        {{}, {kForEveryone, kForAnyOne}, {}},
        {{kFirst}, {kForAnyOne}, {kForFirst, kForEveryone}},
        {{kFirst, kSecond}, {kForEveryone, kForAnyOne}, {kForFirst, kForEveryone}},
    };
    for (const auto& [connected, second, first] : cases) {
        for (const UiSessionId ui : connected) Connect(ui);
        Push(kForAnyOne, kAnyOne);
        Push(kForFirst, kFirst);
        Push(kForEveryone, kEveryone);
        Announced();
        for (const UiSessionId ui : {kSecond, kFirst}) Connect(ui);
        EXPECT_EQ(Announced(), 2);
        EXPECT_EQ(Shown(kSecond), second);
        EXPECT_EQ(Shown(kFirst), first);
        for (const UiSessionId ui : {kSecond, kFirst}) Disconnect(ui);
    }
}

TEST_F(BalloonQueueTest, ReturnsBalloonsWithTheirOwnersToConnectedClients) {
    screens->connected.push_back({.guiId = kFirst});  // the queue isn't notified
    Subscribe<IBalloonPoppedEvent>(subscriber.get());
    const auto ui = tuva::Get<IBalloonUiQueue>(*locator);
    tuva::InterfacePtr<IBalloonQueue> queue;
    ASSERT_EQ(ui->QueryInterface(IBalloonQueue::kIid, queue.PutVoid()), tuva::sOk);
    EXPECT_EQ(queue->Push(7, tuva::any_struct_t(Text{"hello"}), 1, {"Same"}), tuva::sOk);
    Push(8, kAnyOne, {"Same"}, static_cast<tuva::ITimer*>(timer.get()));
    EXPECT_EQ(Announced(), 1);

    std::uint32_t count = 0;
    Balloon balloon;
    tuva::InterfacePtr<tuva::IObject> owner;
    for (const UiSessionId unknown : {kSecond, kAnyOne, kEveryone}) {
        EXPECT_EQ(ui->Pop({unknown}, balloon, owner), tuva::eNotFound);
        EXPECT_EQ(ui->GetCount(unknown, count), tuva::eNotFound);
    }
    EXPECT_EQ(ui->GetCount(kFirst, count), tuva::sOk);
    EXPECT_EQ(count, 2);
    ASSERT_EQ(ui->Pop({kFirst}, balloon, owner), tuva::sOk);
    EXPECT_EQ(tuva::Cast<Text>(balloon.params).text, "hello");
    EXPECT_EQ(balloon.displayType, 1);
    ASSERT_EQ(ui->Pop({kFirst}, balloon, owner), tuva::sOk);
    EXPECT_EQ(owner.get(), static_cast<tuva::ITimer*>(timer.get()));
    EXPECT_THAT(subscriber->popped,
                ElementsAre(testing::Pair(kFirst, nullptr), testing::Pair(kFirst, owner.get())));
}

TEST_F(BalloonQueueTest, KeepsBalloonsPushedBeforeTheConnectEvent) {
    Connect(kFirst);
    screens->connected.push_back({.guiId = kSecond});
    Push(1, kSecond);
    Push(2, kEveryone);
    Settle();
    Fire(&IUiSessionEvents::OnUiConnected, UiSessionInfo{.guiId = kSecond});
    EXPECT_EQ(Shown(kSecond), (Ids{1, 2}));
}

TEST_F(BalloonQueueTest, HoldsCommonBalloonsUntilASessionIsActive) {
    machine.accounts().SetConnected(1, false);
    Connect(kFirst);
    Push(1, kAnyOne);
    Push(2, kFirst);
    EXPECT_EQ(Shown(), Ids{2});
    Announced();
    machine.accounts().SetConnected(1, true);
    Fire(&tuva::ISessionChangeEvent::OnSessionChange, tuva::kSessionRemoteConnect, 1);
    EXPECT_EQ(Announced(), 1);
    EXPECT_EQ(Shown(), Ids{1});
}

TEST_F(BalloonQueueTest, DropsOnlyBalloonsThatTheUserSwitchedOff) {
    choices->inTray = {{1, true}, {2, false}};
    Connect(kFirst);
    for (const std::uint32_t id : {1, 2, 3}) Push(id);
    EXPECT_EQ(Shown(), (Ids{1, 3}));
}

TEST_F(BalloonQueueTest, MergesNeighborsOrDropsTheOldestWhenFull) {
    Subscribe<IBalloonMergeEvent>(subscriber.get());
    Connect(kFirst);
    for (std::uint32_t id = 1; id <= 102; ++id) Push(id, kFirst, {id == 3 || id == 4 ? "News" : ""});
    const Ids shown = Shown();
    ASSERT_EQ(shown.size(), 100);
    EXPECT_THAT(std::span(shown).first(3), ElementsAre(2, 1101, 5));
    EXPECT_THAT(Traces(), HasSubstr("Balloon merged on overflow"));
}

TEST_F(BalloonQueueTest, ReleasesTheOwnerWhenItsBalloonEnds) {
    const std::pair<const char*, std::function<void()>> ends[] = {
        {"pop", [&] { EXPECT_EQ(Shown(), Ids{1}); }},
        {"revocation", [&] { EXPECT_EQ(Get<IBalloonQueue>()->RemoveByToastTag("Tag"), tuva::sOk); }},
        {"expiry",
         [&] {
             Advance(1001ms);
             EXPECT_EQ(Shown(), Ids{});
         }},
        {"disconnect", [&] { Disconnect(kFirst); }},
        {"stop", [&] { Fire(&IGoingToStopEvent::OnGoingToStop); }},
    };
    for (const auto& [name, end] : ends) {
        std::atomic<int> released = 0;
        Connect(kFirst);
        Push(1, kEveryone, {"Tag", 1000}, tuva::Make<Owner>(released).get());
        Settle();
        EXPECT_EQ(released, 0) << name;
        end();
        Settle();
        EXPECT_EQ(released, 1) << name;
    }
    EXPECT_EQ(Get<IBalloonQueue>()->Push(1, {}, 0, {}), tuva::eNotReady);
}

struct UserActivityBalloonsTest : BalloonsFixture {
    UserActivityBalloonsTest() { Register(kUserActivityBalloons); }

    void Publish(std::uint32_t id, std::string_view tag = "Tag") {
        EXPECT_EQ(Get<IUserActivityBalloons>()->PublishBalloon(id, {}, tag, 1), tuva::sOk);
    }
    void Session(std::uint8_t code) {
        Get<IUserActivityBalloons>();
        Fire(&tuva::ISessionChangeEvent::OnSessionChange, code, 1);
    }
};

TEST_F(UserActivityBalloonsTest, HoldsBalloonsUntilAUserIsPresent) {
    Publish(1);
    EXPECT_EQ(Announced(), 0);
    Connect(kFirst);
    EXPECT_EQ(Shown(), Ids{1});

    for (const std::uint8_t back : {tuva::kSessionUnlock, tuva::kSessionLogon}) {
        Session(tuva::kSessionLock);
        Publish(2);
        Session(tuva::kSessionConsoleConnect);  // still locked
        EXPECT_EQ(Shown(), Ids{});
        Session(back);
        EXPECT_EQ(Shown(), Ids{2});
    }

    Announced();
    machine.accounts().SetConnected(1, false);
    Publish(3);
    EXPECT_EQ(Announced(), 0);
    machine.accounts().SetConnected(1, true);
    Session(tuva::kSessionConsoleConnect);
    EXPECT_EQ(Shown(), Ids{3});
}

TEST_F(UserActivityBalloonsTest, DropsBalloonsAWeekAfterTheirPublication) {
    Publish(1);
    Advance(2 * 24h);
    Publish(2);
    Advance(2 * 24h);
    Publish(3);
    Advance(4 * 24h);
    Connect(kFirst);  // the first has expired, and the second will expire in the queue
    Settle();
    Advance(2 * 24h);
    EXPECT_EQ(Shown(), Ids{3});
}

TEST_F(UserActivityBalloonsTest, RevokesHeldQueuedAndShownBalloons) {
    Connect(kFirst);
    Publish(1);
    EXPECT_EQ(Shown(), Ids{1});
    Publish(2);
    Publish(3, "Tag2");
    Session(tuva::kSessionLock);
    Publish(4);
    Publish(5, "");
    for (const char* tag : {"Tag", "", "Unknown"})
        EXPECT_EQ(Get<IUserActivityBalloons>()->RevokeByTag(tag), tuva::sOk);
    Session(tuva::kSessionUnlock);
    EXPECT_EQ(Shown(), (Ids{3, 5}));
    EXPECT_THAT(screens->removed, ElementsAre("Tag", "Unknown"));
}

}  // namespace
}  // namespace balloon_tests
}  // namespace bl::notifications
