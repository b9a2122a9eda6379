#include "bl/system/connected_standby.h"

#include "bl/core/logic.h"
#include "bl/core/scheduler.h"
#include "tuva/host/power.h"
#include "tuva/host/power_saving.h"
#include "tuva/host/reputation_network.h"

namespace bl::system {
namespace {

using namespace product_platform;
using tuva::result_t;

constexpr char kMode[] = "ConnectedStandby";
constexpr std::uint32_t kStandbyFrequencyMs = 60'000;

// IZephExecutionMode counts suspensions, so this class holds at most one. It calls the mode under the lock,
// so that resuming never overtakes suspending.
class ZephExecutionModeHolder {
public:
    ZephExecutionModeHolder(tuva::IServiceLocator& locator, IZephExecutionMode& mode)
        : environment_(locator, "bl\tZephExecutionModeHolder"), mode_(mode) {}

    void Suspend() {
        const std::scoped_lock lock(mutex_);
        if (!std::exchange(suspended_, true)) std::ignore = mode_.Suspend();
    }

    // Throws if IZephNetworkNotification is missing.
    void Resume() {
        {
            const std::scoped_lock lock(mutex_);
            if (!std::exchange(suspended_, false)) return;
            std::ignore = mode_.Resume();
        }
        TUVA_TRACE(environment_.tracer.get(), 700) << "Perform Zeph notification";
        std::ignore =
            tuva::Get<tuva::IZephNetworkNotification>(*environment_.locator)->OnNetworkSettingsChanged();
    }

private:
    const tuva::ObjectEnvironment environment_;
    IZephExecutionMode& mode_;
    std::mutex mutex_;
    bool suspended_ = false;
};

// The same for the host's power mode, which may be missing.
class PowerModeHolder {
public:
    explicit PowerModeHolder(tuva::IPowerMode* mode) : mode_(mode) {}

    void Enter() {
        const std::scoped_lock lock(mutex_);
        if (mode_ && !std::exchange(entered_, true)) std::ignore = mode_->Enter();
    }
    void Leave() {
        const std::scoped_lock lock(mutex_);
        if (std::exchange(entered_, false)) std::ignore = mode_->Leave();
    }

private:
    tuva::IPowerMode* const mode_;
    std::mutex mutex_;
    bool entered_ = false;
};

class ConnectedStandby final
    : public Logic<ConnectedStandby, Requires<IScheduler, IZephExecutionMode, IResourceSavingTaskManager>,
                   Uses<tuva::IPowerMode, tuva::IRemoteCallsState>, Serves<IConnectedStandby>,
                   Follows<tuva::ISystemPowerEvents>> {
public:
    static constexpr tuva::ClassId kClassId = kConnectedStandbyClass;
    static constexpr char kName[] = "ConnectedStandby";

    using Logic::Logic;

    result_t SetTaskRules(const tuva::vector_t<TaskRule>& rules) override {
        return Guarded([&] { return Tasks().SetModeRules(kMode, rules, eCancelledBySleep); });
    }

    result_t OnSystemSuspending() override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "Begins";
            EnableRemoteCalls(false);
            std::ignore = Tasks().EnableMode(kMode);
            zeph_.Suspend();
            powerMode_.Enter();
            // A second suspension would save our own frequency.
            if (!inStandby_.exchange(true)) savedFrequency_ = Get<IScheduler>().GetFrequency();
            std::ignore = Get<IScheduler>().SetFrequency(kStandbyFrequencyMs);
        });
    }

    result_t OnSystemWakedUp() override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "Has ended";
            EnableRemoteCalls(true);
            std::ignore = Tasks().DisableMode(kMode);
            std::ignore = Guarded([&] { zeph_.Resume(); });  // the standby must end even if this fails
            powerMode_.Leave();
            // Keep a frequency that was set during the standby.
            if (Get<IScheduler>().GetFrequency() == kStandbyFrequencyMs)
                std::ignore = Get<IScheduler>().SetFrequency(savedFrequency_);
            inStandby_ = false;
        });
    }

    result_t OnSystemShutdown() override { return tuva::sOk; }

private:
    IResourceSavingTaskManager& Tasks() { return Get<IResourceSavingTaskManager>(); }

    void EnableRemoteCalls(bool enable) {
        if (auto* const calls = Find<tuva::IRemoteCallsState>()) {
            std::ignore = calls->EnableRemoteCalls(enable);
        } else {
            TUVA_TRACE(tracer(), 300) << "Failed to set remote calls state";
        }
    }

    ZephExecutionModeHolder zeph_{*context().locator, Get<IZephExecutionMode>()};
    PowerModeHolder powerMode_{Find<tuva::IPowerMode>()};
    std::atomic<bool> inStandby_ = false;
    std::atomic<std::uint32_t> savedFrequency_ = kStandbyFrequencyMs;
};

}  // namespace

extern const LogicRegistryRecord kConnectedStandby = LogicRegistryRecord::Of<ConnectedStandby>();

}  // namespace bl::system
