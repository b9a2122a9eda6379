// Tests side-by-side mode, the offer of the password manager, and flushing the registry.
#include "bl/features/feature_flags.h"
#include "product_update_fixture.h"
#include "tuva/host/product_setup.h"
#include "tuva/host/ui_statistics.h"
#include "win32_specific.h"
#include "winapi/machine/accounts.h"

namespace bl::product_update {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct Flags final : tuva::Implements<IFeatureFlags> {
    result_t IsFeatureEnabled(std::string_view) override { return sOk; }
    result_t GetFeatureValue(std::string_view, tuva::string8_t&) override { return tuva::eNotFound; }
};

struct Protection final : tuva::Implements<tuva::ISideBySideProtectionSwitch> {
    result_t StartSwitch(tuva::SideBySide to, tuva::ISideBySideSwitchCallback* callback,
                         std::uint32_t& cookie) override {
        switches.push_back(to);
        waiting = tuva::InterfacePtr(callback);
        return cookie = switches.size(), starts;
    }
    result_t CancelSwitch(std::uint32_t cookie) override {
        cancelled.push_back(cookie);
        return End(tuva::eOperationCancelled);
    }
    result_t End(result_t result, bool hasIgnoredErrors = false) {
        return std::exchange(waiting, nullptr)->OnSwitched(result, hasIgnoredErrors);
    }

    result_t starts = sOk;
    std::vector<tuva::SideBySide> switches;
    std::vector<std::uint32_t> cancelled;
    tuva::InterfacePtr<tuva::ISideBySideSwitchCallback> waiting;
};

struct SideBySideTest : ProductUpdateTest {
    SideBySideTest() {
        Put<IFeatureFlags>(tuva::Make<Flags>());
        Put<tuva::ISideBySideProtectionSwitch>(protection);
        Start();
        Announce("A");
        Advance(winapi::Ticks100ns(24h));
    }
    ProductUpdateState After(result_t result, bool hasIgnoredErrors = false) {
        EXPECT_EQ(protection->End(result, hasIgnoredErrors), sOk);
        Settle();
        return State();
    }
    const tuva::InterfacePtr<Protection> protection = tuva::Make<Protection>();
};

TEST_F(SideBySideTest, UsesSideBySideModeOnlyDuringTheInstallation) {
    using enum tuva::SideBySide;
    EXPECT_EQ(State(), WaitSbsEnabled);
    EXPECT_EQ(setup->installations, 0);
    setup->category = 3;
    EXPECT_EQ(After(tuva::eUnspecifiedError, true), Stage1FailedWaitSbs);
    EXPECT_EQ(setup->installations, 1);
    EXPECT_EQ(After(sOk), WaitStartInstall);
    EXPECT_THAT(protection->switches, ElementsAre(On, Off));
    EXPECT_THAT(protection->cancelled, IsEmpty());
}

TEST_F(SideBySideTest, InstallsWithARebootWhenTheSwitchTimesOut) {
    EXPECT_EQ(After(tuva::eOperationTimeout), WaitStartInstall);
    EXPECT_EQ(Stored<bool>("ProductUpdate", "IsTfuWithoutReboot"), false);
    Advance(winapi::Ticks100ns(30min));
    EXPECT_EQ(State(), Stage1Finished);
    EXPECT_EQ(protection->switches.size(), 1);
}

TEST_F(SideBySideTest, CancelsTheSwitchForANewerVersionOrAStop) {
    Announce("B", u"21.28", 5);  // first notification in two days
    EXPECT_EQ(State(), WaitFirstNtfSchedule);
    EXPECT_THAT(protection->cancelled, ElementsAre(1));

    protection->starts = tuva::eAccessDenied;
    setup->version = u"21.28";
    Advance(winapi::Ticks100ns(48h));
    EXPECT_EQ(State(), WaitSbsEnabled);
    protection->starts = sOk;
    RestartProduct();
    EXPECT_EQ(protection->switches.back(), tuva::SideBySide::OnWithoutReboot);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Restart();
    EXPECT_THAT(protection->cancelled, ElementsAre(1, 3));
    EXPECT_EQ(State(), WaitSbsEnabled);
}

struct Promotion final : tuva::Implements<tuva::ITarqPromoTrigger, IUiStatisticsSender> {
    result_t IsPromoAllowed() override { return allowed; }
    result_t Notify(std::uint32_t reason) override { return notified.push_back(reason), sOk; }
    result_t SendEvent(std::string_view) override { return tuva::eNotImplemented; }
    result_t SendEvent(std::string_view name, std::uint8_t first, std::uint8_t second) override {
        EXPECT_EQ(name, "ProductUpdateUIStat:TarqCoInstall");
        return events.emplace_back(first, second), sOk;
    }
    result_t allowed = sOk;
    std::vector<std::uint32_t> notified;
    std::vector<std::pair<int, int>> events;
};

TEST_F(ProductUpdateTest, OffersThePasswordManagerToAdministrators) {
    const auto promotion = tuva::Make<Promotion>();
    Put<IFeatureFlags>(tuva::Make<Flags>());
    Put<tuva::ITarqPromoTrigger>(promotion);
    Put<IUiStatisticsSender>(promotion);
    machine.accounts().AddUser(u"Child");
    Start();
    const auto update = Get<IProductUpdate>();
    const auto isOffered = [&](const char16_t* user) {
        std::uint32_t flags = 7;
        machine.accounts().RunAs(user, [&] { EXPECT_EQ(update->GetPromoFlags(flags), sOk); });
        return flags;
    };
    EXPECT_EQ(isOffered(u"Administrator"), 1);
    EXPECT_EQ(isOffered(u"Child"), 0);
    promotion->allowed = tuva::sFalse;
    EXPECT_EQ(isOffered(u"Administrator"), 0);

    EXPECT_EQ(update->SetTarqCoInstall(0), sOk);
    EXPECT_EQ(update->SetTarqCoInstall(1), sOk);
    EXPECT_THAT(promotion->notified, ElementsAre(7));
    EXPECT_THAT(promotion->events, IsEmpty());
    Advance(winapi::Ticks100ns(60s));
    EXPECT_THAT(promotion->events, ElementsAre(std::pair(1, 0), std::pair(1, 1)));
}

TEST_F(ProductUpdateTest, TriesEveryFlushStepWhenOthersFail) {
    for (const char* const step : {"AdjustTokenPrivileges", "RegFlushKey", "SetSystemFileCacheSize"})
        machine.Fail(step, {.error = 5});
    detail::FlushRegistry(tracer.get());
    EXPECT_THAT(Traces(),
                AllOf(HasSubstr("Enable privilege failed, err: 0x8"), HasSubstr("FlushRegKey failed, err: 5"),
                      HasSubstr("Flush system file cache failed, err: 5")));
}

}  // namespace
}  // namespace bl::product_update
