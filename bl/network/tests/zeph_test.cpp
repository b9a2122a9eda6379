#include "bl/network/zeph.h"

#include "bl/agreements/acceptance_statistic.h"
#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/tm_events.h"
#include "bl/notifications/questions.h"
#include "bl/portal/identity.h"
#include "ostrel/records/request.h"
#include "testing/logic_test.h"
#include "tuva/host/reputation_network.h"
#include "winapi/machine/registry.h"

namespace bl::network {

extern const product_platform::LogicRegistryRecord kZephMonitorLogic;

namespace {

using namespace product_platform;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;
using tuva::ZephSegment;

// Records the monitor's actions: "+name" and "-" are events, "?" is a question, "x" a revoked one.
struct Neighbours final : tuva::Implements<tuva::IZephSegmentQuery, IModernAlertsSink, IActionRequest,
                                           ISwitchedZephSegmentEvents> {
    result_t GetSegment(ZephSegment& now) override { return now = segment, sOk; }
    result_t Resolve(const RequestQueueKey&, tuva::any_struct_t&) override { return tuva::eNotImplemented; }
    result_t ResolveAsync(const RequestQueueKey& key, tuva::any_struct_t& payload,
                          IActionRequestCallback* callback, InterfacePtr<IActionRequest>& request) override {
        EXPECT_TRUE(key.resolverName == u"AskSwitchedZEPHSegmentRequest" &&
                    key.queueName == key.resolverName);
        EXPECT_EQ(payload.GetSerId(), tuva::SerId{0xED691832});
        questions.emplace_back(callback);
        request = InterfacePtr<IActionRequest>(this);
        return log += "?", sOk;
    }
    result_t Revoke() override { return log += "x", sOk; }
    result_t OnSwitchedZephSegment(ZephSegmentKind kind, std::string_view name) override {
        return log.append(kind == ZephSegmentKind::National ? "+" : "-").append(name), sOk;
    }

    ZephSegment segment{"global"};
    std::vector<InterfacePtr<IActionRequestCallback>> questions;
    std::string log;
};

const ZephSegment kGlobal{"global"}, kNorth{"north", true}, kSouth{"south", true};

struct ZephMonitorTest : vesp::LogicTest {
    ZephMonitorTest() {
        Put<tuva::IZephSegmentQuery>(around);
        Put<IModernAlertsSink>(around);
        PutEvents<tuva::IZephSegmentEvents>();
        Register(kZephMonitorLogic);
    }

    std::string Log() { return std::exchange(around->log, {}); }
    std::string StartIn(const ZephSegment& segment) {
        Restart();
        around->segment = segment;
        Subscribe<ISwitchedZephSegmentEvents>(around.get());
        Fire(&IStartupDelayedEvent::OnStartupDelayed);
        return Log();
    }
    std::string Switch(std::optional<ZephSegment> before, std::optional<ZephSegment> now) {
        Fire(&tuva::IZephSegmentEvents::OnSegmentSwitched, before, now);
        return Log();
    }
    std::string Answer(std::size_t question, result_t result = sOk) {
        EXPECT_EQ(around->questions.at(question)->OnRequestCompleted(result, {}), sOk);
        return Log();
    }
    auto List() { return Stored<ZephNotificationDataList>("ZEPHMonitorLogic", "ZephNotificationDataList"); }

    const InterfacePtr<Neighbours> around = tuva::Make<Neighbours>();
};

TEST_F(ZephMonitorTest, AsksAboutNationalSegmentsEvery183Days) {
    EXPECT_EQ(StartIn(kNorth), "");
    EXPECT_TRUE(List().value_or(ZephNotificationDataList()).lst.empty());
    EXPECT_EQ(Switch({}, kNorth) + Switch(kNorth, {}) + Switch(kNorth, kNorth), "");
    EXPECT_EQ(Switch(kNorth, kSouth), "-+south?");
    EXPECT_EQ(Answer(0, tuva::eOperationCancelled), "");
    EXPECT_EQ(Switch(kSouth, kNorth), "-x+north?");
    EXPECT_EQ(Answer(1), "-");

    const ZephNotificationDataList list = List().value();
    ASSERT_EQ(list.lst.size(), 2u);
    EXPECT_EQ(list.currentSegmentName + list.lst[0].zephSegmentName, "northnorth");
    EXPECT_TRUE(list.lst[0].accepted && list.lst[0].lastSegmentAcceptedTime == tuva::DateTime::Now());
    EXPECT_FALSE(list.lst[1].accepted || list.lst[1].lastSegmentAcceptedTime.IsValid());

    Advance(std::chrono::days(183));
    EXPECT_EQ(StartIn(kNorth), "");
    Advance(winapi::Ticks100ns(1));
    EXPECT_EQ(StartIn(kNorth), "+north?");
    EXPECT_EQ(Switch(kNorth, kGlobal), "-x");
    EXPECT_EQ(StartIn(kSouth), "+south?");
    EXPECT_EQ(Get<IZEPHMonitor>()->AcceptSegment(ZephSegmentKind::National, "south"), sOk);
    EXPECT_EQ(Log() + StartIn(kSouth), "-x");
    machine.clock().SetTime(machine.clock().Now() - winapi::Ticks100ns(std::chrono::days(184)).count());
    EXPECT_EQ(StartIn(kSouth), "+south?");
}

TEST_F(ZephMonitorTest, KeepsTheNextQuestionWhenAnAnswerArrivesLate) {
    StartIn(kGlobal);
    Switch(kGlobal, kNorth), Switch(kNorth, kSouth);
    EXPECT_EQ(Answer(0), "");
    EXPECT_EQ(Switch(kSouth, kNorth), "-x");
    Stop();
    EXPECT_EQ(Answer(1), "");
}

TEST_F(ZephMonitorTest, NoticesSegmentSwitchesDuringTheStart) {
    struct Source final : tuva::Implements<tuva::ISubscriptionTo<tuva::IZephSegmentEvents>> {
        explicit Source(Neighbours& around) : around(around) {}
        // The client switches just before the subscription.
        result_t Subscribe(tuva::IZephSegmentEvents*) override { return around.segment = kNorth, sOk; }
        result_t Unsubscribe(tuva::IZephSegmentEvents*) override { return sOk; }
        Neighbours& around;
    };
    StartIn(kGlobal);
    Switch({}, kGlobal);
    Put<tuva::ISubscriptionTo<tuva::IZephSegmentEvents>>(tuva::Make<Source>(*around));
    EXPECT_EQ(StartIn(kGlobal), "+north?");
}

TEST_F(ZephMonitorTest, LetsOnlySegmentQuestionsWaitForTheUi) {
    const auto waits = [&](ost::Serializable&& alert) {
        bool wait = false;
        Fire(&IAlertAppearanceEvent::OnAdjustAppearance, alert, ost::ActionId{}, nullptr, wait);
        return wait;
    };
    EXPECT_TRUE(waits(ost::cZephSegmentQuestion()));
    EXPECT_FALSE(waits(ost::cAskAction()));
}

}  // namespace
}  // namespace bl::network
