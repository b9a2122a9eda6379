#include "bl/core/product_sync_data.h"

#include <thread>

#include "bl/core/logic.h"
#include "bl/notifications/product_states.h"
#include "ostrel/message.h"
#include "testing/logic_test.h"

namespace bl::product {

extern const product_platform::LogicRegistryRecord kProductSyncData;

namespace {

using namespace product_platform;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

std::string Joined(const tuva::vector_t<tuva::string8_t>& states) {
    std::string text;
    for (const auto& state : states) text += (text.empty() ? "" : ",") + std::string(state);
    return text;
}

// Records all notifications in order.
struct ProductSyncDataTest : vesp::LogicTest {
    class Listener final : public tuva::Implements<INotificationReporter, IProductStateChangedEvent> {
    public:
        explicit Listener(ProductSyncDataTest& test) : test_(test) {}
        void Report(std::string_view state) override { test_.Tell("report " + std::string(state)); }
        void ReportOld(std::string_view state) override { test_.Tell("old " + std::string(state)); }
        void ReportMissed(std::string_view) override {}
        tuva::result_t OnProductStateChanged(const ProductStateChange& change) override {
            test_.Tell(Joined(change.before) + " -> " + Joined(change.now));
            return tuva::sOk;
        }

    private:
        ProductSyncDataTest& test_;
    };

    ProductSyncDataTest() {
        const auto listener = tuva::Make<Listener>(*this);
        Put<INotificationReporter>(listener);
        Register(kProductSyncData);
        data = Get<IProductSyncData>();
        Subscribe<IProductStateChangedEvent>(listener.get());
        onMessage = [this](ost::MessageClass messageClass, ost::MessageId) {
            Tell(messageClass == ost::MessageClass::Settings ? "settings message" : "states message");
            return tuva::sOk;
        };
    }
    void Tell(std::string what) {
        told.push_back(std::move(what));
        if (onTold) std::exchange(onTold, nullptr)();
    }
    std::vector<std::string> Told() { return std::exchange(told, {}); }
    void Raise(const char* state, bool old = false) {
        const ProductStateWriteLock lock(*data);
        lock->states.push_back(state);
        lock->pendingNotifications[state] = old;
    }

    tuva::InterfacePtr<IProductSyncData> data;
    std::vector<std::string> told;
    std::function<void()> onTold;  // called only once
};

TEST_F(ProductSyncDataTest, AnnouncesChangesWhenTheOutermostLockIsReleased) {
    {
        const ProductStateLock reader(*data);
        const ProductStateWriteLock writer(*data);
        Raise("A");
        Raise("B", true);
        writer->SetSetting(&ost::cBLSettingsBase::InitMode, 5);
        EXPECT_THAT(told, IsEmpty());
    }
    EXPECT_THAT(Told(), ElementsAre("states message", " -> A,B", "settings message", "report A", "old B"));

    {
        const ProductStateLock reader(*data);
    }
    EXPECT_THAT(Told(), IsEmpty());
}

TEST_F(ProductSyncDataTest, AnnouncesOnlyActualChanges) {
    Raise("A");
    Raise("B");
    Told();
    {
        const ProductStateWriteLock lock(*data);
        lock->SetSetting(&ost::cBLSettingsBase::autoStart, 1);  // the current value
        lock->SetAccountLogin(u"");
        lock->states.push_back("C");
        lock->states.pop_back();
    }
    EXPECT_THAT(Told(), IsEmpty());
    {
        const ProductStateWriteLock lock(*data);
        std::swap(lock->states[0], lock->states[1]);
    }
    EXPECT_THAT(Told(), ElementsAre("states message", "A,B -> B,A"));
    {
        const ProductStateWriteLock lock(*data);
        data->NeedSendStateChanged();
    }
    EXPECT_THAT(Told(), ElementsAre("states message", "B,A -> B,A"));
    {
        ProductStateWriteLock(*data)->SetAccountLogin(u"somebody");
    }
    EXPECT_THAT(Told(), ElementsAre("states message", "B,A -> B,A"));
}

TEST_F(ProductSyncDataTest, QueuesChangesMadeBySubscribers) {
    onTold = [this] { Raise("B"); };
    Raise("A");
    EXPECT_THAT(Told(), ElementsAre("states message", " -> A", "report A",  //
                                    "states message", "A -> A,B", "report B"));
}

TEST_F(ProductSyncDataTest, ContinuesNotifyingAfterAFailure) {
    onTold = [] { throw std::runtime_error("a listener failed"); };
    onMessage = [](auto, auto) -> tuva::result_t { throw tuva::CheckFailedException(); };  // not started yet
    Raise("A");
    Raise("B");
    EXPECT_THAT(Told(), ElementsAre(" -> A", "report A", "A -> A,B", "report B"));
    EXPECT_THAT(Traces(), HasSubstr("Failed to send PRODUCT_STATE_CHANGED message "));
}

TEST_F(ProductSyncDataTest, NotifiesOtherSubscribersWhenOneThrows) {
    struct Failing final : tuva::Implements<IProductStateChangedEvent> {
        tuva::result_t OnProductStateChanged(const ProductStateChange&) override { throw 1; }
    };
    const auto subscription = Get<IProductSyncDataEventsSubscription>();
    ASSERT_EQ(subscription->Subscribe(tuva::Make<Failing>().get()), tuva::sOk);
    ASSERT_EQ(subscription->Subscribe(tuva::Make<Listener>(*this).get()), tuva::sOk);
    Raise("A");
    EXPECT_THAT(Told(), ElementsAre("states message", " -> A", " -> A", "report A"));
}

TEST_F(ProductSyncDataTest, AnnouncesConcurrentChangesOnTheNotifyingThread) {
    onTold = [this] {
        std::thread([this] { Raise("B"); }).join();
        EXPECT_THAT(told, ElementsAre("states message"));
    };
    Raise("A");
    EXPECT_EQ(Told().back(), "report B");
}

}  // namespace
}  // namespace bl::product
