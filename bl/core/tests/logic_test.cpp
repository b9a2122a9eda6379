#include "bl/core/logic.h"

#include "testing/logic_test.h"
#include "tuva/system_services.h"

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
        std::ignore = Subscribe<tuva::ISystemPowerEvents>();
    }

    int Count() override { return count_; }
    result_t OnRing(int times) override {
        TUVA_TRACE(tracer(), 700) << Get<IGreeting>().Greet();
        count_ += times;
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

TEST_F(LogicTest, ADeclaredLogicIsCreatedWiredAndReleased) {
    static constexpr LogicRecord kCounter = LogicRecord::Of<Counter>();
    Put<IGreeting>(tuva::Make<Greeting>());
    Register(kCounter);
    const auto sink = tuva::Make<DoneSink>();
    Subscribe<IDoneEvent>(sink.get());

    EXPECT_EQ(container().CountLogics(), 0);
    Fire(&IRingEvent::OnRing, 2);  // creates it
    Settle();
    Fire(&IRingEvent::OnRing, 3);
    Settle();
    EXPECT_EQ(Get<ICounter>()->Count(), 5);
    EXPECT_EQ(sink->counts, (std::vector<int>{2, 5}));
    EXPECT_NE(Traces().find("bl\t[Counter]\thello\n"), std::string::npos);

    Fire(&tuva::ISystemPowerEvents::OnSystemSuspending);
    EXPECT_EQ(Get<ICounter>()->Count(), 0);

    container().StartShutdown(true);
    EXPECT_NE(Traces().find("~LogicBaseImpl, ref 0"), std::string::npos);
    EXPECT_THROW(Get<ICounter>(), ProductStopping);
}

}  // namespace
}  // namespace product_platform
