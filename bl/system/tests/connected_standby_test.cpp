#include "bl/system/connected_standby.h"

#include "testing/schedule_test.h"
#include "tuva/host/power.h"
#include "tuva/host/power_saving.h"
#include "tuva/host/reputation_network.h"

namespace bl::system {

extern const product_platform::LogicRegistryRecord kConnectedStandby;

namespace {

using namespace product_platform;
using testing::ElementsAre;
using testing::HasSubstr;
using tuva::result_t;

struct Savers final : tuva::Implements<IResourceSavingTaskManager, IZephExecutionMode, tuva::IPowerMode,
                                       tuva::IRemoteCallsState, tuva::IZephNetworkNotification> {
    result_t RegisterTask(std::string_view, std::uint32_t) override { return tuva::eUnexpected; }
    result_t EnableMode(std::string_view mode) override { return Note("+" + std::string(mode)); }
    result_t DisableMode(std::string_view mode) override { return Note("-" + std::string(mode)); }
    result_t SetModeRules(std::string_view, const tuva::vector_t<TaskRule>&, result_t reason) override {
        return reason;
    }
    result_t GetSuppressingModes(std::uint32_t, std::string_view, std::string_view,
                                 std::map<tuva::string8_t, result_t>&) override {
        return tuva::eUnexpected;
    }
    result_t Suspend() override { return Note("suspend"); }
    result_t Resume() override { return Note("resume"); }
    result_t Enter() override { return Note("enter"); }
    result_t Leave() override { return Note("leave"); }
    result_t EnableRemoteCalls(bool enable) override { return Note(enable ? "calls" : "no calls"); }
    result_t OnNetworkSettingsChanged() override { return Note("notify"); }

    result_t Note(std::string what) { return told.push_back(std::move(what)), tuva::sOk; }
    std::vector<std::string> told;
};

struct ConnectedStandbyTest : vesp::ScheduleTest {
    ConnectedStandbyTest() {
        Put<IResourceSavingTaskManager>(savers);
        Put<IZephExecutionMode>(savers);
        Put<tuva::IPowerMode>(savers);
        PutEvents<tuva::ISystemPowerEvents>();
        Register(kConnectedStandby);
        Create(kConnectedStandby);
    }

    std::vector<std::string> Suspend() {
        Fire(&tuva::ISystemPowerEvents::OnSystemSuspending);
        return std::exchange(savers->told, {});
    }
    std::vector<std::string> Wake() {
        Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp);
        return std::exchange(savers->told, {});
    }
    std::uint32_t Frequency() { return Get<IScheduler>()->GetFrequency(); }

    const tuva::InterfacePtr<Savers> savers = tuva::Make<Savers>();
};

TEST_F(ConnectedStandbyTest, RestoresEverythingAfterRepeatedEvents) {
    Put<tuva::IRemoteCallsState>(savers);
    Put<tuva::IZephNetworkNotification>(savers);
    EXPECT_EQ(Get<IConnectedStandby>()->SetTaskRules({}), tuva::Result(0xA1910008));

    EXPECT_THAT(Suspend(), ElementsAre("no calls", "+ConnectedStandby", "suspend", "enter"));
    EXPECT_THAT(Suspend(), ElementsAre("no calls", "+ConnectedStandby"));
    EXPECT_EQ(Frequency(), 60'000);
    EXPECT_THAT(Wake(), ElementsAre("calls", "-ConnectedStandby", "resume", "notify", "leave"));
    EXPECT_THAT(Wake(), ElementsAre("calls", "-ConnectedStandby"));
    EXPECT_EQ(Frequency(), 1000);
}

TEST_F(ConnectedStandbyTest, KeepsAFrequencyThatWasSetDuringStandby) {
    Suspend();
    std::ignore = Get<IScheduler>()->SetFrequency(5000);
    Wake();
    EXPECT_EQ(Frequency(), 5000);
    Suspend();
    Wake();
    EXPECT_EQ(Frequency(), 5000);
}

TEST_F(ConnectedStandbyTest, EndsStandbyEvenIfServicesAreMissing) {
    Suspend();
    EXPECT_THAT(Wake(), ElementsAre("-ConnectedStandby", "resume", "leave"));
    EXPECT_EQ(Frequency(), 1000);
    EXPECT_THAT(Traces(), HasSubstr("Failed to set remote calls state"));
    EXPECT_THAT(Traces(), HasSubstr("Can't get interface"));
}

}  // namespace
}  // namespace bl::system
