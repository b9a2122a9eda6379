#include "bl/updater/update_history.h"

#include <bit>

#include "bl/core/init_mode.h"
#include "bl/core/logic.h"
#include "bl/core/tm_events.h"
#include "tuva/host/storage.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using tuva::result_t;
using State = UpdateHistoryState;
using StateBytes = std::array<std::uint8_t, sizeof(State)>;
static_assert(std::endian::native == std::endian::little, "the stored state is little-endian");

constexpr std::uint32_t kValueNumber = 2;
constexpr ost::TaskState kAlsoCompleted{208};  // never set by this host

class UpdateHistory final
    : public Logic<UpdateHistory, ManagedByHost, Uses<tuva::INumberedValueStore>,
                   Serves<IUpdateHistory, IUpdateHistoryFlag>,
                   CreatedBy<IPostInstallEvent, IPostMigrateEvent, ITaskStateChangedEvent>,
                   Fires<IUpdateHistoryChangedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xFD860723};
    static constexpr char kName[] = "UpdateHistory";

    explicit UpdateHistory(Context context) : Logic(std::move(context)), state_(Load()) {}

    result_t GetState(State& state) override {
        std::scoped_lock lock(generalLock_);
        state = state_;
        return tuva::sOk;
    }

    result_t WasUpdatedSinceInstall(bool& updated) override {
        std::scoped_lock lock(generalLock_);
        updated = state_ == State::Updated;
        return tuva::sOk;
    }

    result_t OnPostInstall(InstallReason) override { return OnPostMigrate(); }
    result_t OnPostMigrate() override { return SetState(State::InstalledSinceUpdate, State::Updated); }

    result_t OnTaskStateChanged(const ost::cProfileBase& task) override {
        const bool completed = task.state == ost::TaskState::Completed || task.state == kAlsoCompleted;
        return task.type == u"updater" && completed ? SetState(State::Updated) : tuva::sOk;
    }

private:
    State Load() {
        tuva::vector_t<std::uint8_t> stored;
        const result_t result = Get<tuva::INumberedValueStore>().Get(kValueNumber, stored);
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 500)
                << kValueNumber << " is unavailable (first run after install?), err = " << result;
            return State::NeverUpdated;
        }
        StateBytes bytes{};
        std::copy_n(stored.begin(), std::min(stored.size(), bytes.size()), bytes.begin());
        return std::bit_cast<State>(bytes);
    }

    result_t SetState(State now, std::optional<State> onlyFrom = {}) {
        return Guarded([&] {
            std::unique_lock lock(generalLock_);  // held so that changes are stored in order
            if (state_ == now || state_ != onlyFrom.value_or(state_)) return;
            const result_t stored =
                Get<tuva::INumberedValueStore>().Set(kValueNumber, std::bit_cast<StateBytes>(now));
            if (Failed(stored)) {
                TUVA_TRACE(tracer(), 300) << "Can not save " << kValueNumber << " value "
                                          << static_cast<std::uint32_t>(now) << ", error " << stored;
            }
            const State old = std::exchange(state_, now);
            lock.unlock();
            Fire(&IUpdateHistoryChangedEvent::OnUpdateHistoryChanged, old, now);
        });
    }

    State state_;  // guarded by `generalLock_`
};

}  // namespace

extern const LogicRegistryRecord kUpdateHistory = LogicRegistryRecord::Of<UpdateHistory>();

}  // namespace bl::updater
