#include "bl/core/tm_events.h"
#include "bl/notifications/task_saving.h"
#include "bl/product/ui_load_control.h"
#include "testing/product/product_test.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/processes.h"

namespace host {
namespace {

using namespace product_platform;
using testing::ContainsRegex;
using tuva::InterfacePtr;
using tuva::result_t;

using UserInterfaceTest = ProductTest;

// Prints the events that it receives on the console.
struct Witness final : tuva::Implements<ITaskStartingEvent, ITaskStateChangedEvent,
                                        ITaskFinishedOrBasesUpdatedEvent, IGuiReadyEvent> {
    explicit Witness(Console& console) : console(console) {}
    template <class... Events>
    void Join() {
        (tuva::Check(tuva::Get<tuva::ISubscriptionTo<Events>>(*console.host.locator)->Subscribe(this)), ...);
    }
    result_t Say(std::string_view line) { return console.Say(line), tuva::sOk; }

    result_t OnTaskStarting(const ost::cProfileBase&, const ost::cTaskStartInfo*) override {
        return Say("may it?");
    }
    result_t OnTaskStateChanged(const ost::cProfileBase& task) override { return Say(Describe(task.state)); }
    result_t OnTaskFinishedOrBasesUpdated(const ost::cProfileBase&) override { return Say("over"); }
    result_t OnGuiReady(std::uint32_t) override { return Say("ready"); }

    Console& console;
};

TEST_F(UserInterfaceTest, ShowsASessionWhileTheUserInterfaceRuns) {
    Start();
    EXPECT_THAT(Run("status"), ContainsRegex("UI: +session 1, process [0-9]+, user S-1-5-21-[-0-9]+-1001\n"));
    Run("ui off");
    EXPECT_THAT(Run("status"), ContainsRegex("UI: +none\n"));
}

TEST_F(UserInterfaceTest, AllowsOneUserInterfacePerSession) {
    Start();
    tuva::Make<Witness>(console())->Join<IGuiReadyEvent>();
    machine.accounts().LogOn(u"Guest", 2);
    const auto connect = [&](InterfacePtr<ost::IOstrelTmFacade>& facade) {
        const auto process = machine.processes().Add({.path = u"C:\\qmxui.exe", .session = 2});
        const result_t result = Get<ost::IOstrelTmUiFacadeFactory>()->CreateTmFacade(process, facade);
        return Failed(result) ? result : facade->RegisterClient();
    };
    InterfacePtr<ost::IOstrelTmFacade> second, third;
    EXPECT_EQ(connect(second), tuva::sOk);
    EXPECT_EQ(connect(third), tuva::eAlreadyExists);
    EXPECT_THAT(Run("status"), ContainsRegex("UI: +session 1,[^\n]*\nUI: +session 2,"));
    EXPECT_EQ(Run("clock +89s"), "");
    EXPECT_THAT(Run("clock +1s"), HasSubstr("ready\n"));
    EXPECT_EQ(second->UnregisterClient(), tuva::sOk);
}

TEST_F(UserInterfaceTest, RejectsTheExitWhileItIsLocked) {
    Start();
    EXPECT_EQ(Get<IExit>()->Lock(), tuva::sOk);
    EXPECT_THAT(Run("exit"), testing::StartsWith("exit: "));
}

using TaskEventsTest = ProductTest;

TEST_F(TaskEventsTest, FiresTheEventsOfATaskInOrder) {
    struct Runner final : TaskRunner {
        ost::error_t Run(const ost::Serializable*, std::stop_token) override { return ost::sOk; }
    };
    ost::cProfileEx task;
    task.name = task.type = u"Check";
    task.cfg.enabled = 1;
    host().framework->AddProfile("Product", task);
    host().framework->AddRunner("Check", std::make_shared<Runner>());
    Start();
    tuva::Make<Witness>(console())
        ->Join<ITaskStartingEvent, ITaskStateChangedEvent, ITaskFinishedOrBasesUpdatedEvent>();
    console().Run("task Check start");
    EXPECT_EQ(Await("over"), "may it?\nstarting\nrunning\ncompleted\nover\n");
}

TEST_F(UserInterfaceTest, KeepsTheThemeAcrossRestarts) {
    Start();
    EXPECT_EQ(Run("theme"), "The user interface is light.\n");
    Run("theme dark");
    Restart();
    EXPECT_EQ(Run("theme"), "The user interface is dark.\n");
}

}  // namespace
}  // namespace host
