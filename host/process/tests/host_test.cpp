/*
 * Tests the host together with the loaded module, from the first start to the stop and across
 * restarts. Most tests act through console commands and compare the printed text, while others
 * reach into the host's locator, scheduler and power events. The message after "stop" serves as a
 * leak check: it tells whether objects of the module are still referenced.
 */
#include "bl/core/lifecycle.h"
#include "ostrel/records/schedule.h"
#include "testing/product/product_test.h"
#include "winapi/machine/clock.h"

namespace host {
namespace {

using testing::ContainsRegex;

using HostTest = ProductTest;

TEST_F(HostTest, StartsOnANewMachineAndLeavesNoObjects) {
    EXPECT_EQ(Start(), "");
    const std::string status = Run("status");
    EXPECT_THAT(status, HasSubstr("Norvane VPN 21.26.1.404"));
    // Two digits without a leading zero mean at least ten logics; a count of 9 would fail.
    EXPECT_THAT(status, ContainsRegex("Logics: +[1-9][0-9]"));
    EXPECT_THAT(Traces(), HasSubstr("] 21.26.1.404\n"));  // the module's own version
    EXPECT_EQ(Run("stop"), "The product has stopped and left nothing behind.\n");
    EXPECT_EQ(Run("status"), "status: the product has stopped\n");
}

TEST_F(HostTest, ReportsRemainingObjectsOfTheModule) {
    Start();
    // This reference lives until the end of the test, so the module still has an object when
    // "stop" looks for remaining ones.
    const auto held = Get<product_platform::IBlCoreService>();
    EXPECT_EQ(Run("stop"), "stop: the module left objects behind after the stop\n");
}

TEST_F(HostTest, ProvidesTheServicesForTheFirstStart) {
    // The product isn't started here, so the host has to offer these services beforehand. Only the
    // result counts, which is why a plain IObject pointer can receive every interface.
    for (const std::uint32_t iid :
         {0x9CCA5603u, 0x6EF3329Bu, 0xEF9425BBu, 0x6DD4BCBBu, 0xFE5341D4u, 0xCCD50778u,
          0x1DAA4E9Au, 0xD7AFC705u, 0x4E2020FDu, 0x039B13C3u, 0x3E301F74u, 0x9F0EFFD8u,
          0x0EECD30Au, 0x65507D11u, 0x7000CE82u, 0xB1FF4871u, 0x76737806u, 0xC4A51CDEu,
          0xFE7DA4E6u, 0xA53230CBu, 0x239FC1DBu, 0xED899BA4u, 0xFA2D0570u, 0xE2F30FB9u,
          0x36D8AA31u, 0x7869F3FDu, 0x2ED24D40u, 0xC32CAB85u, 0x5553FB2Bu, 0x465EBE3Fu,
          0x9E168F3Fu, 0x84B9F702u, 0x25AD8470u, 0x3A264104u, 0xC03C267Au, 0x495457A7u}) {
        tuva::InterfacePtr<tuva::IObject> service;
        EXPECT_EQ(host().locator->GetInterface(tuva::InterfaceId{iid}, 0, service.PutVoid()), tuva::sOk)
            << std::hex << iid;
    }
}

TEST_F(HostTest, KeepsSettingsAfterARestart) {
    Start();
    Run("locale de");
    Run("task Updater off");
    Restart();
    EXPECT_THAT(Run("locale"), HasSubstr("language is de"));
    EXPECT_THAT(Run("tasks"), ContainsRegex("Updater +turned off"));
}

// The last subscriber to be notified when Windows shuts down.
struct SlowComponent final : tuva::Implements<tuva::ISystemPowerEvents> {
    explicit SlowComponent(std::function<void()> work) : work(std::move(work)) {}
    tuva::result_t OnSystemSuspending() override { return tuva::sOk; }
    tuva::result_t OnSystemWakedUp() override { return tuva::sOk; }
    // The comma operator runs the work first and then returns success, so the shutdown
    // notification lasts as long as the work does.
    tuva::result_t OnSystemShutdown() override { return work(), tuva::sOk; }
    const std::function<void()> work;
};

TEST_F(HostTest, PostponesSchedulesThatBecomeDueDuringShutdown) {
    Start();
    ost::ITaskScheduler& schedules = *host().framework->taskManager().GetService("scheduler");
    ost::ScheduleSettings inAMinute;
    // The shift is in seconds. The schedule is due after one minute, and the work below moves the
    // clock by two, so it becomes due in the middle of the shutdown.
    inAMinute.firstRunTime = ost::Shift(ost::LocalNow(), 60);
    ASSERT_EQ(schedules.Set(ost::MessageClass::Schedules, 1, inAMinute, nullptr), ost::sOk);
    const auto slow = tuva::Make<SlowComponent>([&] {
        machine.clock().Advance(std::chrono::minutes(2));
        // Gives the framework the chance to handle what is due before the shutdown goes on; the
        // deadline uses the steady clock, not the machine's clock.
        EXPECT_TRUE(host().framework->AwaitDue(std::chrono::steady_clock::now() + std::chrono::minutes(1)));
    });
    // Subscribed after the start, so that the product's own subscribers have already handled the
    // shutdown when the clock jumps.
    ASSERT_EQ(host().power->Subscribe(slow.get()), tuva::sOk);
    std::ignore = host().serviceControl->RebootOs();
    console().Stop();
    // The schedule must still be there: had it been dropped during the shutdown, Get would fail.
    EXPECT_EQ(schedules.Get(ost::MessageClass::Schedules, 1, nullptr), ost::sOk);
}

TEST_F(HostTest, FindsRecordsOfTheHostAndTheModule) {
    const auto nameOf = [&](std::uint32_t id) {
        // Copies the name, so that the result doesn't refer to the descriptor after the lookup.
        return std::string(GetSerObjDescriptor(*host().locator, tuva::SerId{id}).name);
    };
    EXPECT_EQ(nameOf(0x3B664840), "VpnClientSettings");
    EXPECT_EQ(nameOf(0xE9EB476F), "InsecureWiFiDecision");
    EXPECT_ANY_THROW(nameOf(0xBAD1BAD1));
    Start();
    EXPECT_EQ(nameOf(0xB15ACD43), "AgreementFact");
    // Looking up a record of the module must not keep any of its objects alive.
    EXPECT_EQ(Run("stop"), "The product has stopped and left nothing behind.\n");
}

}  // namespace
}  // namespace host
