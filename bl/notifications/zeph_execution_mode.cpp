#include "bl/core/logic.h"
#include "bl/notifications/task_saving.h"
#include "tuva/host/reputation_network.h"

namespace bl::notifications {

using namespace product_platform;

class ZephExecutionMode final
    : public Logic<ZephExecutionMode, Uses<tuva::IZephStatusProvider>, Serves<IZephExecutionMode>> {
public:
    static constexpr tuva::ClassId kClassId{0x42500BEE};
    static constexpr char kName[] = "ZephExecutionMode";
    using Logic::Logic;

    // Calls the client under the lock, so that it receives the changes in order.
    tuva::result_t Suspend() override {
        std::scoped_lock lock(generalLock_);
        return suspensions_++ == 0 ? SetBackgroundActivity(false) : tuva::sOk;
    }
    tuva::result_t Resume() override {
        std::scoped_lock lock(generalLock_);
        if (suspensions_ == 0) return tuva::sOk;
        return --suspensions_ == 0 ? SetBackgroundActivity(true) : tuva::sOk;
    }

private:
    tuva::result_t SetBackgroundActivity(bool allowed) {
        return Guarded([&] { return Get<tuva::IZephStatusProvider>().SetBackgroundActivity(allowed); });
    }

    int suspensions_ = 0;
};

extern const LogicRegistryRecord kZephExecutionMode = LogicRegistryRecord::Of<ZephExecutionMode>();

}  // namespace bl::notifications
