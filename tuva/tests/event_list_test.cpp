/*
 * Tests which sinks an EventList calls when they are added, removed or throw during an event, and
 * how long it keeps them alive. The readers record the numbers they hear and then run an action,
 * through which a test changes the list in the middle of a call. The last test reaches the same
 * behaviour through EventSource and its subscription interface.
 */
#include "tuva/event_list.h"

#include <gmock/gmock.h>

namespace tuva {
namespace {

using ::testing::ElementsAre;

struct INewsEvents : IObject {
    virtual result_t OnNews(int number) = 0;
    virtual bool MayPublish() = 0;
};
using INewsSubscription = ISubscription<INewsEvents, InterfaceId{0x1002}>;

class Reader final : public Implements<INewsEvents> {
public:
    result_t OnNews(int number) override {
        heard.push_back(number);
        if (action) action();
        return sOk;
    }
    // Setting an action turns the answer from yes to no.
    bool MayPublish() override { return !action; }

    std::vector<int> heard;
    std::function<void()> action;
};

class EventListTest : public ::testing::Test {
protected:
    EventListTest() {
        // The order matters: tests let the action of first affect the call that second is still
        // due to get.
        for (const auto& reader : {first, second}) EXPECT_EQ(list.Subscribe(reader.get()), sOk);
    }

    EventList<INewsEvents> list;
    const InterfacePtr<Reader> first = Make<Reader>(), second = Make<Reader>(), third = Make<Reader>();
};

TEST_F(EventListTest, CallsTheSinksThatWereSubscribedWhenTheEventBegan) {
    first->action = [&] {
        first->action = nullptr;
        EXPECT_EQ(list.Unsubscribe(first.get()), sOk);
        EXPECT_EQ(list.Unsubscribe(second.get()), sOk);
        EXPECT_EQ(list.Subscribe(third.get()), sOk);
    };
    // Event 1 keeps to the sinks it began with: second hears it although already unsubscribed, and
    // third hears nothing before event 2.
    list.Fire(&INewsEvents::OnNews, 1);
    list.Fire(&INewsEvents::OnNews, 2);
    EXPECT_THAT(first->heard, ElementsAre(1));
    EXPECT_THAT(second->heard, ElementsAre(1));
    EXPECT_THAT(third->heard, ElementsAre(2));
    EXPECT_EQ(list.Unsubscribe(first.get()), eNotFound);
    EXPECT_EQ(list.Unsubscribe(nullptr), eInvalidArgument);
}

TEST_F(EventListTest, ReleasesRemovedSinksWithoutCallingThem) {
    first->action = [&] {
        // Unlike Unsubscribe, Remove also cancels the call that second would still get in this
        // event.
        EXPECT_EQ(list.Remove(second.get()), sOk);
        // The two references are the fixture's and this new one, so the list has already dropped
        // its own.
        EXPECT_EQ(second->AddRef(), 2u);
        second->Release();
        // sFalse tells that the sink is removed while a call to it is still running, here the very
        // call that asks.
        EXPECT_EQ(list.Remove(first.get()), sFalse);
        EXPECT_EQ(list.RemoveAndWait(first.get()), sFalse) << "it would wait for itself";
    };
    list.Fire(&INewsEvents::OnNews, 1);
    list.Fire(&INewsEvents::OnNews, 2);
    EXPECT_THAT(first->heard, ElementsAre(1));
    EXPECT_THAT(second->heard, ElementsAre());
    EXPECT_EQ(list.RemoveAndWait(first.get()), eNotFound);
}

TEST_F(EventListTest, KeepsARemovedSinkUntilItsLastCallReturns) {
    auto last = Make<Reader>();
    // The action holds a copy of this pointer and dies with its reader, so the use count shows
    // when the reader is destroyed.
    const auto gone = std::make_shared<int>();
    bool inner = false;
    last->action = [&, gone] {
        if (!std::exchange(inner, true)) {
            // The nested event enters this action again, takes the other path and gives up the
            // test's reference. The list must then keep the reader, or the outer call would go on
            // in a destroyed action.
            list.Fire(&INewsEvents::OnNews, 2);
            EXPECT_EQ(gone.use_count(), 2) << "the outer call still runs";
            return;
        }
        EXPECT_EQ(list.Remove(last.get()), sFalse);
        last.reset();
    };
    EXPECT_EQ(list.Subscribe(last.get()), sOk);
    list.Fire(&INewsEvents::OnNews, 1);
    EXPECT_EQ(gone.use_count(), 1);
    EXPECT_THAT(first->heard, ElementsAre(1, 2));
}

TEST_F(EventListTest, CallsTheOtherSinksWhenOneThrows) {
    first->action = [] { throw std::runtime_error("reader"); };
    // The exception must not leave Fire, or second would miss the event.
    list.Fire(&INewsEvents::OnNews, 1);
    EXPECT_THAT(second->heard, ElementsAre(1));
}

TEST_F(EventListTest, CallsSinksUntilAnAnswerDecides) {
    const auto isNo = std::logical_not<bool>();
    // Without actions both readers answer true, so isNo accepts neither answer and there is no
    // result.
    EXPECT_EQ(list.FirstAnswer(isNo, &INewsEvents::MayPublish), std::nullopt);
    first->action = [] {};
    EXPECT_EQ(list.FirstAnswer(isNo, &INewsEvents::MayPublish), false);

    const auto failed = [](result_t result) { return Failed(result); };
    EXPECT_EQ(list.FirstAnswer(failed, &INewsEvents::OnNews, 1), std::nullopt);
    first->action = [] { throw 5; };
    // The exception counts as the answer eUnexpected. That decides the matter, so second never
    // hears 2.
    EXPECT_EQ(list.FirstAnswer(failed, &INewsEvents::OnNews, 2), eUnexpected);
    EXPECT_THAT(second->heard, ElementsAre(1));
}

TEST(EventSourceTest, FiresEventsToSubscribersOnly) {
    class News final : public Implements<EventSource<INewsSubscription>> {
    public:
        void Publish(int number) { Fire(&INewsEvents::OnNews, number); }
    };
    const auto news = Make<News>();
    const auto subscription = news.As<INewsSubscription>();
    const auto reader = Make<Reader>();
    EXPECT_EQ(subscription->Subscribe(reader.get()), sOk);
    news->Publish(7);
    EXPECT_EQ(subscription->Unsubscribe(reader.get()), sOk);
    news->Publish(8);
    EXPECT_THAT(reader->heard, ElementsAre(7));
}

}  // namespace
}  // namespace tuva
