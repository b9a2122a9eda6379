/*
 * Checks who hears about an exit of the product, in which order, and when an exit is refused. One
 * Witness plays both the service host and an exit subscriber, and it shares its list of steps with
 * the fixture's message handler, so a single list shows the order across all three. The service is
 * stopped from another thread, so the steps may be read only after Settle, as the Exit helper
 * does.
 */
#include "bl/notifications/task_saving.h"
#include "ostrel/message.h"
#include "testing/logic_test.h"
#include "tuva/host/service_control.h"

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kExitControl;

namespace {

using namespace product_platform;
using testing::ElementsAre;
using testing::IsEmpty;
using tuva::result_t;

struct Witness final : tuva::Implements<tuva::IServiceControl, IExitSink> {
    result_t SetAutoStartMode(bool) override { return tuva::eNotImplemented; }
    result_t GetRunMode(std::uint32_t&) override { return tuva::eNotImplemented; }
    result_t ReportStopPending() override { return tuva::eNotImplemented; }
    result_t StopService() override {
        // `caller` is the thread that created the witness, which is the test's own. The stop has
        // to arrive on a different one.
        EXPECT_NE(std::this_thread::get_id(), caller);
        return steps.push_back("stop"), stopped;
    }
    result_t OnExit() override { return steps.push_back("exit"), tuva::sOk; }

    const std::thread::id caller = std::this_thread::get_id();
    result_t stopped = tuva::sOk;
    std::vector<std::string> steps;
};

struct ExitControlTest : vesp::LogicTest {
    ExitControlTest() {
        Put<tuva::IServiceControl>(witness);
        Register(kExitControl);
        control = tuva::Get<IExit>(*locator);
        EXPECT_EQ(control->Subscribe(witness.get()), tuva::sOk);
        onMessage = [this](ost::MessageClass messageClass, ost::MessageId id) {
            EXPECT_EQ(messageClass, ost::MessageClass{0x2937151D});
            EXPECT_EQ(id, ost::MessageId{0xCDE441E7});
            return witness->steps.push_back("message"), tuva::sOk;
        };
    }
    std::vector<std::string> Exit(ExitReason reason, result_t expected = tuva::sOk) {
        const ExitRequest request{reason};
        EXPECT_EQ(control->Exit(&request), expected);
        Settle();
        // Taking the steps out leaves an empty list, so each call returns only what its own
        // request caused.
        return std::exchange(witness->steps, {});
    }

    const tuva::InterfacePtr<Witness> witness = tuva::Make<Witness>();
    tuva::InterfacePtr<IExit> control;
};

TEST_F(ExitControlTest, NotifiesSubscribersAndStopsTheServiceOnce) {
    EXPECT_THAT(Exit(ExitReason::TellUiFirst), ElementsAre("message", "exit", "stop"));
    // The second request succeeds but has no effect, since the first stop was accepted.
    EXPECT_THAT(Exit(ExitReason::AskedByUi), IsEmpty());
}

TEST_F(ExitControlTest, RefusesToExitForUnknownReasonsOrWhileLocked) {
    // Calls the control directly, because the helper can't pass a null request.
    EXPECT_EQ(control->Exit(nullptr), tuva::eInvalidArgument);
    EXPECT_THAT(Exit(ExitReason{3}, tuva::eInvalidArgument), IsEmpty());

    // Locks are counted, and an Unlock without a Lock doesn't push the count below zero: it goes
    // 0, 1, 2, 1, so the exit stays locked. If the first Unlock counted as -1, the sequence would
    // end at 0 and the next exit would go through.
    for (const auto step : {&IExit::Unlock, &IExit::Lock, &IExit::Lock, &IExit::Unlock})
        EXPECT_EQ((control.get()->*step)(), tuva::sOk);
    EXPECT_THAT(Exit(ExitReason::AskedByUi, tuva::eLocked), IsEmpty());
    EXPECT_EQ(control->Unlock(), tuva::sOk);
    EXPECT_THAT(Exit(ExitReason::AskedByUi), ElementsAre("exit", "stop"));
}

TEST_F(ExitControlTest, AllowsAnotherExitAfterTheHostRefused) {
    witness->stopped = tuva::eAccessDenied;
    // This still returns sOk, because the host's refusal only comes later, on the other thread.
    // The refusal makes the control ready for a new attempt, which runs through all steps again.
    Exit(ExitReason::AskedByUi);
    EXPECT_THAT(Exit(ExitReason::AskedByUi), ElementsAre("exit", "stop"));
}

}  // namespace
}  // namespace bl::notifications
