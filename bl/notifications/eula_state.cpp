/*
 * Delays balloons according to the license agreement. Each time a balloon is considered, the
 * agreements are asked again, and nothing is cached here. When acceptance is registered, an event
 * announces that the decision has changed, so that held balloons can be reconsidered.
 */
#include "bl/agreements/agreements_service.h"
#include "bl/core/logic.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/quiet_modes.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using agreements::IAgreementFactRegisteredEvent;

// Holds back even urgent balloons until the user accepts the license agreement.
class EulaState final
    : public Logic<EulaState, Serves<IIpmAgreementsAcceptanceFactProvider>, CreatedBy<IBalloonEvent>,
                   Listens<IAgreementFactRegisteredEvent>, Fires<IUINotificationDecisionChangedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xB985AA61};
    static constexpr char kName[] = "EulaState";

    explicit EulaState(Context context) : Logic(std::move(context)) {
        std::ignore = Subscribe<IAgreementFactRegisteredEvent>();
    }

    bool IsEulaAccepted() override {
        // Stays false if the query fails, so balloons are then held as if the agreement weren't
        // accepted.
        bool accepted = false;
        std::ignore = Guarded([&] { accepted = agreements::IsEulaAccepted(*context().locator); });
        return accepted;
    }

    // Ignores the balloon, so even ForceShow doesn't get past it, unlike in the quiet modes.
    bool ShouldHold(const Balloon&) override {
        if (IsEulaAccepted()) return false;
        TUVA_TRACE(tracer(), 700) << "Balloon is suppressed because there is no EULA";
        return true;
    }

    tuva::result_t OnAgreementFactRegistered(const agreements::AgreementAcceptanceFact& fact) override {
        // Other agreements and refusals can't release a balloon, so they fire nothing.
        if (fact.agreementId != agreements::kEula || !fact.accepted) return tuva::sOk;
        return Guarded([&] { Fire(&IUINotificationDecisionChangedEvent::OnUINotificationDecisionChanged); });
    }
};

}  // namespace

extern const LogicRegistryRecord kEulaState = LogicRegistryRecord::Of<EulaState>();

}  // namespace bl::notifications
