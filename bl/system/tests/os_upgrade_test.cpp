/*
 * Checks what the OS upgrade logic does when the product becomes ready: it finishes a silent
 * adaptation, stores whether the system is supported, and decides about a limited notification and
 * a balloon. One System object plays all four services, so a test sets its start kind and flags
 * and reads back its counters. Stored values must be written before StartAgain, which restarts the
 * logic and fires the ready event.
 */
#include "bl/system/os_upgrade.h"

#include "bl/core/reboot_manager.h"
#include "bl/notifications/balloons.h"
#include "testing/logic_test.h"
#include "tuva/host/os_support.h"

namespace bl::system {

extern const product_platform::LogicRegistryRecord kOsUpgrade, kRebootManager;

namespace {

using namespace product_platform;
using tuva::result_t;

struct System final
    : tuva::Implements<IBl, IBalloonQueue, tuva::IOsSupportService, tuva::IAdaptationObserver> {
    void GetStartKind(StartupType& kind) override { kind = start; }
    bool IsInitMode() override { return false; }
    bool IsStartAfterReboot() override { return start == StartupType::FirstStartAfterReboot; }
    bool IsStopping() override { return false; }

    result_t Push(std::uint32_t id, const tuva::any_struct_t& params, std::uint32_t,
                  const ToastInfo&) override {
        EXPECT_EQ(id, 0x4002E);
        EXPECT_EQ(params.descriptor()->id, tuva::SerId{0x01297CF5});
        return ++balloons, tuva::sOk;
    }
    result_t PushBalloon(const Balloon&, IObject*) override { return tuva::eUnexpected; }
    result_t RemoveByToastTag(std::string_view) override { return tuva::eUnexpected; }

    // Without flags the call fails but still writes 0, which separates a failed query from a real
    // 0.
    result_t GetFlags(std::uint32_t& out) override {
        out = flags.value_or(0);
        return flags ? tuva::sOk : tuva::eUnexpected;
    }
    result_t OnAdaptationFinished() override { return ++adaptations, tuva::sOk; }

    StartupType start = StartupType::NotFirstStartInSession;
    std::optional<std::uint32_t> flags = 1;
    int balloons = 0, adaptations = 0;
};

struct OsUpgradeTest : vesp::LogicTest {
    OsUpgradeTest() {
        Put<IBl>(system);
        Put<IBalloonQueue>(system);
        Put<tuva::IOsSupportService>(system);
        Put<tuva::IAdaptationObserver>(system);
        Register(kOsUpgrade);
        Register(kRebootManager);
    }
    // The report setting has to be in place before the ready event, because the balloon is decided
    // during that event.
    void StartAgain(bool report = true) {
        Restart();
        std::ignore = Get<IOsUpgradeSetup>(kOsUpgradeClass)->EnableSystemAuditReport(report);
        Fire(&IProductReadyEvent::OnProductReady);
    }

    const tuva::InterfacePtr<System> system = tuva::Make<System>();
};

TEST_F(OsUpgradeTest, NotifiesTheUserWhenTheSystemBecomesUnsupported) {
    constexpr auto kUnchanged = std::nullopt;
    // Flags 1 and 2 and a failed query count as supported here, 0 and 4 as unsupported. The fifth
    // row goes from supported to unsupported with flags 0, so the notification becomes required.
    const struct {
        bool adapted, firstStart, wasSupported;
        std::optional<std::uint32_t> flags;
        bool supported;
        std::optional<bool> limited;
    } cases[] = {
        {true, true, false, 0, false, true},   {true, false, true, 2, true, false},
        {false, false, false, 1, true, false}, {false, false, false, 4, false, kUnchanged},
        {false, false, true, 0, false, true},  {false, true, true, 0, false, kUnchanged},
        {false, true, false, {}, true, false},
    };
    for (const auto& c : cases) {
        // Both earlier values are tried, since with one alone a row that keeps the value could
        // look like a row that sets it.
        for (const bool before : {false, true}) {
            SCOPED_TRACE(&c - cases);
            Store("", "SilentAdaptationDone", c.adapted);
            Store("", "IsSystemSupported", c.wasSupported);
            Store("", "ShouldShowLimitedNotification", before);
            system->start =
                c.firstStart ? StartupType::FirstStartAfterInstall : StartupType::FirstStartAfterReboot;
            system->flags = c.flags;
            system->balloons = system->adaptations = 0;
            StartAgain();
            EXPECT_EQ(Get<IOsUpgrade>()->IsLimitedNotificationRequired() == tuva::sOk,
                      c.limited.value_or(before));
            EXPECT_EQ(Stored<bool>("", "IsSystemSupported"), c.supported);
            EXPECT_EQ(system->adaptations, c.adapted);
            // A balloon needs both conditions: the first row counts one adaptation and no balloon,
            // the second one of each.
            EXPECT_EQ(system->balloons, c.adapted && c.supported);
            EXPECT_EQ(Get<IOsUpgrade>()->ResetLimitedNotification(), tuva::sOk);
            EXPECT_EQ(Get<IOsUpgrade>()->IsLimitedNotificationRequired(), tuva::sFalse);
        }
    }
}

TEST_F(OsUpgradeTest, FinishesAnAdaptationOnceAndAwaitsItsReboot) {
    Store("", "SilentAdaptationDone", true);
    Store("", "SilentAdaptationNeedReboot", true);
    Store("", "RebootsSinceInstall", 7u);
    system->start = StartupType::FirstStartAfterReboot;
    // Finishing the adaptation takes the reboot counter from 7 to 0. With the report off there is
    // no balloon, although flags 1 count as supported.
    StartAgain(/*report=*/false);
    EXPECT_EQ(Get<IProductRunInfo>()->GetRebootsSinceInstall(), 0);
    EXPECT_EQ(system->balloons, 0);

    system->start = StartupType::NotFirstStartInSession;
    StartAgain();
    EXPECT_EQ(Get<IOsUpgrade>()->IsSilentAdaptationRebootNeeded(), tuva::sOk);
    // The first start also followed a reboot but kept the mark, because it finished the adaptation
    // itself. This later one clears it.
    system->start = StartupType::FirstStartAfterReboot;
    StartAgain();
    EXPECT_EQ(Get<IOsUpgrade>()->IsSilentAdaptationRebootNeeded(), tuva::sFalse);
    // Three starts give one call, as the first start uses up SilentAdaptationDone.
    EXPECT_EQ(system->adaptations, 1);
}

}  // namespace
}  // namespace bl::system
