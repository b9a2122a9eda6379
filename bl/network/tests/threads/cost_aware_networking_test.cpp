/*
 * Drives the cost-aware networking logic on a simulated machine and checks which calls it makes to
 * its neighbours. One fake object plays those neighbours and writes a short word for the calls of
 * interest into a locked list. The fixture's helpers change one input, wait for the network cost
 * thread to become idle and then take the list, so an expectation covers just the calls made since
 * the list was last taken. Cost, limit and the user's answer carry over between steps, so the
 * order of statements within a test matters.
 */
#include "bl/network/cost_aware_networking.h"

#include "bl/core/lifecycle.h"
#include "bl/core/message_dispatcher.h"
#include "bl/network/cost_aware_events.h"
#include "bl/updater/update_controller.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/request.h"
#include "testing/schedule_test.h"
#include "tuva/host/bases_info.h"
#include "tuva/host/os_support.h"
#include "winapi/machine/network.h"
#include "winapi/machine/system.h"

namespace bl::network {

extern const product_platform::LogicRegistryRecord kCostAwareNetworking;

namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using tuva::result_t;
using winapi::NetworkCostType;
using Texts = std::vector<std::string>;

struct Neighbours final
    : tuva::Implements<IResourceSavingTaskManager, IUpdateController, ICostAwareNetworkingEvent,
                       tuva::IAVBasesInfoProvider2, tuva::IMeteredConnectionsSupport> {
    result_t RegisterTask(std::string_view, std::uint32_t) override { return tuva::eUnexpected; }
    result_t EnableMode(std::string_view mode) override {
        // A foreign mode is recorded as an empty string instead of being dropped, so it still
        // breaks an exact comparison of the list.
        return Note(mode == "CostAwareNetworking" ? "on" : "");
    }
    result_t DisableMode(std::string_view mode) override {
        return Note(mode == "CostAwareNetworking" ? "off" : "");
    }
    result_t SetModeRules(std::string_view, const tuva::vector_t<TaskRule>&, result_t reason) override {
        // Handing the reason back makes it visible to a test whose caller passes this result on.
        return reason;
    }
    result_t GetSuppressingModes(std::uint32_t selectors, std::string_view, std::string_view,
                                 std::map<tuva::string8_t, result_t>& modes) override {
        // The refusal is in the map and not in the result: when the selectors share no bit with
        // refused, the call succeeds and leaves modes as it was.
        if (selectors & refused) modes["Other"] = tuva::eProhibited;
        return tuva::sOk;
    }

    // The one-argument overload below fails without leaving an entry, so "update" also proves
    // which overload was called.
    result_t StartUpdater(updater_io_mode, std::uint32_t, bool) override { return Note("update"); }
    result_t StartUpdater(updater_io_mode) override { return tuva::eUnexpected; }
    result_t StopUpdater() override { return tuva::eUnexpected; }

    result_t OnPaidStatusChanged(PaidStatus status) override {
        // Any status other than Paid is recorded as "free", PaidStatus::Unknown included.
        return Note(status == PaidStatus::Paid ? "paid" : "free");
    }
    result_t GetBasesInfo(tuva::BasesInfo& info) override {
        // Without a date the call fails, but info.date is still overwritten with a default
        // DateTime.
        info.date = basesDate.value_or(tuva::DateTime());
        return basesDate ? tuva::sOk : tuva::eUnexpected;
    }

    result_t Note(std::string what) {
        // Entries come from whichever thread makes the call, while the test empties the list from
        // its own.
        const std::scoped_lock lock(mutex);
        told.push_back(std::move(what));
        return tuva::sOk;
    }
    std::mutex mutex;
    Texts told;
    // Empty makes GetBasesInfo fail, as if the date could not be read.
    std::optional<tuva::DateTime> basesDate;
    std::uint32_t refused = kRefuseScheduledStart;
};

struct CostAwareNetworkingTest : vesp::ScheduleTest {
    // Support for metered connections is left out here, so that StartUp can run the logic with or
    // without it.
    CostAwareNetworkingTest() {
        Put<IResourceSavingTaskManager>(neighbours);
        Put<IUpdateController>(neighbours);
        Put<tuva::IAVBasesInfoProvider2>(neighbours);
        Register(kCostAwareNetworking);
    }

    // These return the calls that `neighbours` received.
    Texts Told() {
        // A change of cost is handled on the network cost thread. Taking the list before that
        // thread is idle could miss calls and leave them to disturb the next expectation. The
        // deadline runs in real time, not on the machine's clock.
        EXPECT_TRUE(machine.clock().AwaitIdle(kNetworkCostThread, std::chrono::steady_clock::now() + 30s));
        Settle();
        const std::scoped_lock lock(neighbours->mutex);
        return std::exchange(neighbours->told, {});
    }
    Texts StartUp(bool withSupport = true) {
        if (withSupport) Put<tuva::IMeteredConnectionsSupport>(neighbours);
        Subscribe<ICostAwareNetworkingEvent>(neighbours.get());
        Fire(&IStartupDelayedEvent::OnStartupDelayed);
        return Told();
    }
    Texts SetCost(NetworkCostType type) {
        // The connection is roaming whatever its type. Unrestricted still yields "free", so
        // roaming alone does not make a connection paid.
        machine.network().SetCost({.type = type, .roaming = true});
        return Told();
    }
    Texts SetLimit(bool limit) {
        ost::cBLSettings settings;
        settings.limitTrafficOnMeteredConnections = limit;
        // The first settings are defaults and not those of the previous call.
        Fire(&IProductSettingsChangedEvent::OnProductSettingsChanged, ost::cBLSettings(), settings);
        return Told();
    }
    Texts Refuse(std::string_view taskType = "updater") {
        Fire(&ITaskSuppressedEvent::OnTaskSuppressed, taskType);
        return Told();
    }

    const tuva::InterfacePtr<Neighbours> neighbours = tuva::Make<Neighbours>();
};

TEST_F(CostAwareNetworkingTest, SuppressesTasksWhileAPaidConnectionIsLimited) {
    // Start-up reports its first result even though nothing has to be switched off yet.
    EXPECT_THAT(StartUp(), ElementsAre("off", "free"));
    // The fake returns the reason it was given, so this checks the reason passed to SetModeRules.
    EXPECT_EQ(Get<ICostAwareNetworking>()->SetSuppressedTasks({}), tuva::Result(0xA1910009));
    EXPECT_THAT(SetCost(NetworkCostType::Unknown), ElementsAre());
    EXPECT_THAT(SetCost(NetworkCostType::Fixed), ElementsAre("on", "paid"));
    EXPECT_THAT(SetCost(NetworkCostType::Variable), ElementsAre());
    // The limit applies by default, as the "on" above shows, so setting it again changes nothing.
    EXPECT_THAT(SetLimit(true), ElementsAre());
    // Lifting the limit ends the mode but the connection stays paid. Subscribers hear "paid"
    // again, so this event does not imply that the status has changed.
    EXPECT_THAT(SetLimit(false), ElementsAre("off", "paid"));
    EXPECT_THAT(SetLimit(true), ElementsAre("on", "paid"));
    EXPECT_THAT(SetCost(NetworkCostType::Unrestricted), ElementsAre("off", "free"));

    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(machine.Calls("remove_NetworkStatusChanged"), 1);
    EXPECT_THAT(SetCost(NetworkCostType::Fixed), ElementsAre());
}

TEST_F(CostAwareNetworkingTest, KeepsTheStatusWhenReadingTheCostFails) {
    // The cost changes during the first reading.
    machine.Before("get_Roaming", [&] { machine.network().SetCost({.type = NetworkCostType::Fixed}); });
    // The first reading still ends as free. The change made during it is not lost, but leads to a
    // second reading that finds the paid connection.
    EXPECT_THAT(StartUp(), ElementsAre("off", "free", "on", "paid"));

    machine.network().SetReach(winapi::Network::Reach::Off);
    // With the network off the cost cannot be read, so the new limit has no visible effect until
    // the network returns below.
    EXPECT_THAT(SetLimit(false), ElementsAre());
    EXPECT_EQ(Get<ICostAwareNetworking>()->GetPaidStatus(), PaidStatus::Paid);
    machine.network().SetReach(winapi::Network::Reach::Internet);
    EXPECT_THAT(Told(), ElementsAre("off", "paid"));

    // Losing the cost type discards the reading and keeps the paid status, whereas losing the
    // roaming flag, as in the second case, still lets the type alone decide.
    machine.Fail("get_NetworkCostType", {.error = 5});
    EXPECT_THAT(SetCost(NetworkCostType::Unrestricted), ElementsAre());
    machine.Fail("get_Roaming", {.error = 5});
    EXPECT_THAT(SetCost(NetworkCostType::Unrestricted), ElementsAre("off", "free"));
}

TEST_F(CostAwareNetworkingTest, LeavesTheStatusUnknownWhenTheWatcherCannotStart) {
    for (const auto& [call, trace] : {std::pair{"LoadLibraryW", "(libraryLoaded)"},
                                      {"_beginthreadex", "m_updateNetworkStateThread.Create"},
                                      {"RoInitialize", "RoInitialize failed: "},
                                      {"RoGetActivationFactory", "cannot get activation factory"}}) {
        // Each case needs logic that has not started yet, because the failing call belongs to the
        // start of the watcher.
        Restart();
        machine.Fail(call, {.error = 5});
        EXPECT_THAT(StartUp(), ElementsAre());
        EXPECT_THAT(Traces(), HasSubstr(trace));
        // A watcher that cannot start must not pass for a free connection, so neither "off" nor
        // "free" is sent.
        EXPECT_EQ(Get<ICostAwareNetworking>()->GetPaidStatus(), PaidStatus::Unknown);
    }
}

TEST_F(CostAwareNetworkingTest, ReportsFreeConnectionsOnUnsupportedSystems) {
    machine.network().SetCost({.type = NetworkCostType::Fixed});
    // The cost is Fixed, yet the answer is "free". The absence of "off" shows that the mode is not
    // touched on an unsupported system.
    EXPECT_THAT(StartUp(/*withSupport=*/false), ElementsAre("free"));

    // A nonzero clean boot metric means that Windows runs in safe mode. Support is present this
    // time, so the metric alone explains the result.
    machine.facts()->metrics[winapi::SM_CLEANBOOT] = 1;
    Restart();
    EXPECT_THAT(StartUp(), ElementsAre("free"));

    // Clearing the metric leaves the version, 6.1, as the sole reason in the last case.
    machine.facts()->metrics.clear();
    machine.facts().SetVersion(6, 1, 7601);
    Restart();
    EXPECT_THAT(StartUp(), ElementsAre("free"));
}

TEST_F(CostAwareNetworkingTest, AsksWhetherToUpdateOldBasesUntilTheUserDeclines) {
    std::uint32_t answer = 1;
    const auto user = context->dispatcher->RegisterHandler(
        MessageDispatcher::Mode::Deciding, MessageDispatcher::Target::TaskManager,
        ost::MessageClass::Questions, [&](const ost::Message& message) {
            auto& question = *ost::Cast<ost::UserQuestion>(message.record());
            EXPECT_EQ(message.id, ost::MessageId{0x130314});
            EXPECT_TRUE(question.kind == 1 && question.taskType == u"updater" &&
                        question.senderName == u"Updater");
            // The lambda refers to the local variable, so later assignments to answer change the
            // user's reply without a new handler.
            question.answer = answer;
            std::ignore = neighbours->Note("ask");
            return ost::sDecided;
        });
    // Ticks are units of 100 ns. A negative duration gives a moment in the future.
    const auto ago = [](winapi::Ticks100ns time) {
        return tuva::DateTime(tuva::DateTime::Now().ticks() - time.count());
    };
    StartUp();
    neighbours->basesDate = ago(48h);
    EXPECT_THAT(Refuse(), ElementsAre()) << "the connection is free";
    SetCost(NetworkCostType::Fixed);
    EXPECT_THAT(Refuse("Updater"), ElementsAre());
    EXPECT_THAT(Refuse(), ElementsAre("ask", "update"));

    // No question follows for bases that are 47 hours old, dated three days ahead, or without a
    // readable date. The 48 hours above were enough.
    for (const std::optional<tuva::DateTime> date : {std::optional(ago(47h)), {ago(-72h)}, {}}) {
        neighbours->basesDate = date;
        EXPECT_THAT(Refuse(), ElementsAre());
    }
    // A date of zero ticks is far older than 48 hours, so age cannot be what prevents the question
    // here.
    neighbours->basesDate = tuva::DateTime(0);
    neighbours->refused = kRefuseDemandedStart;
    EXPECT_THAT(Refuse(), ElementsAre()) << "an update on demand would also be refused";
    neighbours->refused = kRefuseScheduledStart;

    // The old date from above still applies. Declining suppresses the update and also the next
    // question, until the limit is switched off and on again.
    answer = 0;
    EXPECT_THAT(Refuse(), ElementsAre("ask"));
    EXPECT_THAT(Refuse(), ElementsAre());
    // The results are dropped on purpose: both helpers empty the list, so "on" and "off" do not
    // reach the next expectation.
    SetLimit(false);
    SetLimit(true);
    EXPECT_THAT(Refuse(), ElementsAre("ask"));
}

}  // namespace
}  // namespace bl::network
