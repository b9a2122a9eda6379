/*
 * Gives logic tests a running framework with a task manager, a message dispatcher and the
 * scheduler. A listening handler counts the schedule messages, and Settle uses this count to see
 * whether another round of tasks and schedules is needed. The framework has to exist before
 * Connect, which builds the dispatcher from it. A restart repeats both steps with a new framework.
 */
#include "testing/schedule_test.h"

#include "bl/core/message_dispatcher.h"

namespace product_platform {
extern const LogicRegistryRecord kScheduler;
}

namespace vesp {

using product_platform::MessageDispatcher;

ScheduleTest::ScheduleTest() {
    StartFramework();
    Connect();
    Register(product_platform::kScheduler);
}

ScheduleTest::~ScheduleTest() {
    Disconnect();
}

void ScheduleTest::StartFramework() {
    framework.emplace(host::OstrelOptions{.locator = locator.get(), .store = u"C:\\Storages\\profiles.dat"});
    framework->AddServices(*locator);
    taskManager = &framework->taskManager();
    ost::SetRoot(&framework->root());
    std::ignore = framework->root().RegisterClass(
        {ost::kReceiverClass,
         &ost::CreateImplementation<ost::ReceiverObject, ost::kReceiverClass.interfaceId>});
    std::ignore = taskManager->Initialize(0);  // starts the task manager without a product
    framework->AwaitDue();
}

void ScheduleTest::Connect() {
    context->dispatcher = std::make_shared<MessageDispatcher>(framework->root(), *taskManager);
    counting_ = context->dispatcher->RegisterHandler(
        MessageDispatcher::Mode::Listening, MessageDispatcher::Target::Object, ost::MessageClass::Schedules,
        [this](const ost::Message&) {
            ++fired_;
            return ost::sOk;
        });
}

void ScheduleTest::Disconnect() {
    Settle();
    // This copy keeps the dispatcher alive until the end of the function, even if Stop() makes the
    // context drop its own.
    const auto dispatcher = context->dispatcher;
    dispatcher->Stop();
    counting_.reset();
    Stop();
    ost::SetRoot(nullptr);
}

// The old framework lives until StartFramework replaces it, so it is still there while Disconnect
// stops everything.
void ScheduleTest::Restart() {
    Disconnect();
    StartFramework();
    LogicTest::Restart();
    Connect();
}

void ScheduleTest::Settle() {
    // Without the handler nothing is counted, as after Disconnect, so only the base class settles.
    if (!counting_) return LogicTest::Settle();
    // Enable schedules only now, when the test has registered the logics that receive them.
    std::ignore = Get<product_platform::IScheduler>();
    framework->EnableSchedules(!stopping);
    // A task may set a schedule that is due, and the schedule may push a task.
    for (int before = -1; before != fired_;) {
        // Ends after a round in which no schedule fired. If the count goes from 3 to 4, one more
        // round runs, and it ends the loop if the count is still 4.
        before = fired_;
        LogicTest::Settle();
        framework->AwaitDue();
    }
}

std::optional<std::chrono::seconds> ScheduleTest::DueIn(std::uint32_t id) {
    ost::ScheduleSettings settings;
    if (tuva::Failed(Get<product_platform::IScheduler>()->Get(id, &settings))) return std::nullopt;
    return std::chrono::seconds(ost::SecondsBetween(ost::LocalNow(), settings.nextRunTime));
}

}  // namespace vesp
