#include "bl/updater/legacy_events.h"
#include "host/framework/allocator.h"
#include "testing/logic_test.h"

namespace bl::updater {

using namespace product_platform;

extern const LogicRegistryRecord kLegacyEventSinkStub;

namespace {

using tuva::result_t;
using tuva::SerId;

struct Weather {
    std::uint32_t degrees = 0;
    TUVA_RECORD(Weather, 0x7E570001, degrees)
};
constexpr SerId kUnknown{0x7E570002};

struct LegacyEventsTest : vesp::LogicTest {
    struct MetaInfo final : tuva::Implements<tuva::IMetaInfoProvider> {
        result_t GetMetaInfo(SerId id, const tuva::SerObjDescriptor** descriptor) override {
            ++lookUps;
            if (id != Weather::kSerId) return tuva::eNotFound;
            return *descriptor = &tuva::DescriptorOf<Weather>(), tuva::sOk;
        }
        int lookUps = 0;
    };
    struct Subscriber final : tuva::Implements<ILegacyEventSinkStubEvents> {
        result_t OnEvent(const LegacyEvent& event, const LegacyEventData& data) override {
            return heard(event, data), tuva::sOk;
        }
        std::function<void(const LegacyEvent&, const LegacyEventData&)> heard;
    };
    struct Typed final : tuva::Implements<ILegacyTypedEventSink> {
        Typed(std::string& log, char name) : log(log), name(name) {}
        result_t OnEvent(const LegacyEvent&, const LegacyEventView& seen) override {
            log += name;
            view = seen;
            if (then) then();
            return tuva::eUnexpected;  // ignored
        }
        std::string& log;
        const char name;
        LegacyEventView view;
        std::function<void()> then;
    };

    LegacyEventsTest() {
        Put<tuva::IMetaInfoProvider>(metaInfo);
        Register(kLegacyEventSinkStub);
        all->heard = [this](const LegacyEvent& heard, const LegacyEventData&) {
            EXPECT_EQ(&heard, &event);
            log += '*';
        };
        Subscribe<ILegacyEventSinkStubEvents>(all.get());
    }

    auto Types() { return Get<ILegacyEventSinkStubTypedSubscription>(); }
    void Listen(SerId type, const tuva::InterfacePtr<Typed>& sink) {
        EXPECT_EQ(Types()->Subscribe(type, sink.get()), tuva::sOk);
    }
    std::string Send(const LegacyEventData& data) {
        log.clear();
        EXPECT_EQ(Get<ILegacyEventSinkStub>()->SendEvent(event, data), tuva::sOk);
        return log;
    }

    std::string log;
    const LegacyEvent event{u"Updater", u"Updater"};
    const Weather weather{21};
    const tuva::InterfacePtr<MetaInfo> metaInfo = tuva::Make<MetaInfo>();
    const tuva::InterfacePtr<Subscriber> all = tuva::Make<Subscriber>();
    const tuva::InterfacePtr<Typed> a = tuva::Make<Typed>(log, 'a'), b = tuva::Make<Typed>(log, 'b');
};

TEST_F(LegacyEventsTest, NotifiesSubscribersOfAllEventsBeforeTypedSubscribers) {
    const auto allocator = tuva::Make<host::Allocator>();
    EXPECT_EQ(Send(LegacyEventData::Of(weather)), "*");
    Listen(Weather::kSerId, b);
    Listen(kUnknown, a);
    Listen(Weather::kSerId, a);
    EXPECT_EQ(Send({&weather, Weather::kSerId, allocator.get()}), "*ba");
    EXPECT_EQ(metaInfo->lookUps, 1);
    EXPECT_EQ(a->view.structure.object, &weather);
    EXPECT_EQ(a->view.structure.descriptor, &tuva::DescriptorOf<Weather>());
    EXPECT_EQ(a->view.allocator.get(), allocator.get());

    EXPECT_EQ(Send({&weather, kUnknown, allocator.get()}), "*a");
    EXPECT_FALSE(a->view.structure.object || a->view.allocator);
    EXPECT_EQ(Send({nullptr, Weather::kSerId}), "*ba");
    EXPECT_EQ(b->view.structure.descriptor, nullptr);

    EXPECT_EQ(Types()->Unsubscribe(a.get()), tuva::sOk);
    EXPECT_EQ(Types()->Unsubscribe(a.get()), tuva::eNotFound);
    EXPECT_EQ(Get<ILegacyEventSinkStubEventsSubscription>()->Unsubscribe(all.get()), tuva::sOk);
    EXPECT_EQ(Send(LegacyEventData::Of(weather)), "b");
}

TEST_F(LegacyEventsTest, AppliesSubscriptionChangesToTheNextEvent) {
    Listen(Weather::kSerId, a);
    a->then = [&] {
        Listen(Weather::kSerId, b);
        EXPECT_EQ(Types()->Unsubscribe(a.get()), tuva::sOk);
    };
    EXPECT_EQ(Send(LegacyEventData::Of(weather)), "*a");
    EXPECT_EQ(Send(LegacyEventData::Of(weather)), "*b");
}

TEST_F(LegacyEventsTest, EndsTheDeliveryWhenASubscriberThrows) {
    Listen(Weather::kSerId, a);
    Listen(Weather::kSerId, b);
    a->then = [] { throw std::range_error("typed"); };
    EXPECT_THROW(Send(LegacyEventData::Of(weather)), std::range_error);
    EXPECT_EQ(log, "*a");

    all->heard = [](auto&, const LegacyEventData& data) { throw data.As<Weather>()->degrees; };
    EXPECT_THROW(Send(LegacyEventData::Of(weather)), std::uint32_t);
    EXPECT_EQ(log, "");
}

}  // namespace
}  // namespace bl::updater
