/*
 * Tests what the product reports about its own build: the application ID, the active hotfix, and
 * whether it still runs with binaries that an update has replaced. The tests fire the updater's
 * events themselves instead of running an update, then read the console's status or ask the
 * product's interfaces. Restarting the product and rebooting the machine are separate steps,
 * because they have different effects.
 */
#include "bl/core/custom_build_info.h"
#include "bl/core/logic.h"
#include "bl/core/product_hotfix.h"
#include "bl/updater/hotfix_events.h"
#include "bl/updater/updater_events.h"
#include "host/process/installation.h"
#include "testing/product/product_test.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using namespace product_platform;

struct BuildTest : ProductTest {
    // Only announces a finished hotfix update. The public interface offers just subscriptions, so
    // the cast to the hub is needed to fire the event.
    void InstallHotfix(std::u16string_view names) {
        using Event = IHotfixUpdateFinishedEvent;
        tuva::InterfacePtr<tuva::ISubscriptionTo<Event>> hub;
        tuva::Check(host().locator->GetInterface(tuva::kFiringIid<Event>, 0, hub.PutVoid()));
        static_cast<EventsHub<Event>&>(*hub).Fire(&Event::OnHotfixUpdateFinished, names);
    }
    // The product must be stopped before the machine reboots, and a user must be logged on before
    // it starts again.
    void Reboot() {
        Run("reboot");
        Stop();
        machine.clock().Advance(std::chrono::minutes(1));
        machine.Reboot();
        machine.accounts().LogOn(u"User", 1);
        Start();
    }
};

TEST_F(BuildTest, ActivatesAHotfixAfterTheReboot) {
    const auto kPlain = HasSubstr(" application ID 2126, no hotfix\n");
    Start();
    EXPECT_EQ(Get<ICustomBuildInfoProvider>()->CheckCustomBuildInfoVersion(), tuva::sOk);
    EXPECT_THAT(Run("status"), kPlain);
    InstallHotfix(u"a");
    EXPECT_THAT(Run("status"), kPlain);
    // A restart of the product alone must not activate the hotfix.
    Restart();
    EXPECT_THAT(Run("status"), kPlain);
    Reboot();
    EXPECT_THAT(Run("status"), HasSubstr(" application ID 2126, hotfix a\n"));
}

// An unreadable library costs only the application ID and the hotfix, not the start.
TEST_F(BuildTest, StartsWithADamagedBuildLibrary) {
    machine.files().Write(PathIn(kProductFolder, u"cbi.dll"), "rubbish");
    Start();
    EXPECT_THAT(Run("status"), AllOf(HasSubstr("started"), HasSubstr("no application ID, no hotfix")));
}

TEST_F(BuildTest, DetectsFailuresCausedByReplacedBinaries) {
    using ::updater::IUpdateEvents;
    Start();
    EXPECT_FALSE(Get<IProductHotfix>()->CheckFailedByNotUsingLatestBinaries());
    auto& updater = host().Get<Events<IUpdateEvents>>();
    updater.Fire(&IUpdateEvents::CheckingComponentUpdate,
                 ::updater::ComponentUpdate{{{.marker = 1, .binaryReplaced = true}}, u"DOV21NTR"});
    updater.Fire(&IUpdateEvents::ComponentInstalled, u"DOV21NTR");

    const int before = machine.Calls("RaiseException");
    // The count continues from `before`: mode 0 raises no exception, so the difference is 0, and
    // mode 1 raises one, so it is 1.
    for (const int mode : {0, 1}) {
        host().systemInfo->SetDiagnosticMode(mode);
        EXPECT_TRUE(Get<IProductHotfix>()->CheckFailedByNotUsingLatestBinaries());
        EXPECT_EQ(machine.Calls("RaiseException") - before, mode);
    }
    // The finding applies to the running process and must not outlive it.
    Restart();
    EXPECT_FALSE(Get<IProductHotfix>()->IsNotUsingLatestBinaries());
}

}  // namespace
}  // namespace host
