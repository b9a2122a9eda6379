// Reports to the vendor that the last run of the service hung when it stopped.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/statistics/error_info_sender.h"

namespace bl::system {
namespace {

using namespace product_platform;
using statistics::IErrorInfoStatisticsSender;

class HungDetectorStatSender final
    : public Logic<HungDetectorStatSender, Requires<IErrorInfoStatisticsSender>,
                   CreatedBy<IStartupDelayedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x170D9D5B};
    static constexpr char kName[] = "HungDetectorStatSender";
    using Logic::Logic;

    tuva::result_t OnStartupDelayed() override {
        return Guarded([&] {
            if (hasHung_) PushTask([this] { Send(); });
        });
    }

private:
    // After a failure, the next start tries again.
    void Send() {
        tuva::Check(Get<IErrorInfoStatisticsSender>().SendErrorInfo(
            {.error_type = 1, .error_system = Code(tuva::eOperationTimeout), .error_info = u"ProcessHang"}));
        hasHung_ = false;
    }

    // Set by the hung detector, directly in the registry.
    PersistentParam<bool> hasHung_{*this, {"", "IsNeedToSendHungDetectorStat"}};
};

}  // namespace

extern const LogicRegistryRecord kHungDetectorStatSender = LogicRegistryRecord::Of<HungDetectorStatSender>();

}  // namespace bl::system
