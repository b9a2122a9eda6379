#include <algorithm>

#include "bl/core/logic.h"
#include "bl/core/tm_events.h"
#include "bl/notifications/quiet_modes.h"
#include "ostrel/records/request.h"

namespace bl::notifications {
namespace {

using namespace product_platform;

class ShouldShowAlertLogic final
    : public Logic<ShouldShowAlertLogic, Serves<IShouldShowAlert>,
                   CreatedBy<IAlertShowDecisionEvent, IAlertDefaultActionEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kShouldShowAlertClass;
    static constexpr char kName[] = "ShouldShowAlertLogic";
    using Logic::Logic;

    tuva::result_t AddDecider(IAlertDecider* decider) override {
        if (!decider) return tuva::eInvalidArgument;
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            deciders_.emplace_back(decider);
        });
    }

    bool OnDecideToShow(ost::ActionId action, ost::Serializable& alert) override {
        return std::ranges::all_of(
            Deciders(), [&](const auto& decider) { return decider->ShouldShowAlert(action, alert); });
    }
    // Alerts without a default action are shown anyway, because they would be lost.
    bool OnTakeDefaultAction(ost::ActionId action, ost::Serializable& alert) override {
        return alert.isBasedOn(ost::cAskAction::kTypeId) && !OnDecideToShow(action, alert);
    }

private:
    std::vector<tuva::InterfacePtr<IAlertDecider>> Deciders() {
        std::scoped_lock lock(generalLock_);
        return deciders_;
    }

    std::vector<tuva::InterfacePtr<IAlertDecider>> deciders_;
};

}  // namespace

extern const LogicRegistryRecord kShouldShowAlert = LogicRegistryRecord::Of<ShouldShowAlertLogic>();

}  // namespace bl::notifications
