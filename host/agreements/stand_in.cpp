#include "stand_in.h"

#include "bl/agreements/agreements_service.h"
#include "tuva/event_list.h"

namespace host {
namespace {

using namespace bl::agreements;
using tuva::result_t;

constexpr char kNode[] = "Agreements";

class Agreements final
    : public tuva::Implements<IAgreementsService,
                              tuva::EventSource<IAgreementFactRegisteredEventSubscription>> {
public:
    explicit Agreements(tuva::IStorage& storage) {
        if (Succeeded(storage.GetNode(kNode, facts_))) return;
        tuva::Check(storage.AppendNode(kNode, facts_));
        tuva::Check(SetAgreementAccepted(kEula, true));
    }

    result_t SetAgreementAccepted(std::string_view agreement, bool accepted) override {
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            tuva::Check(facts_->SetValue(agreement, accepted));
            tuva::Check(facts_->Flush());
            Fire(&IAgreementFactRegisteredEvent::OnAgreementFactRegistered,
                 AgreementAcceptanceFact{tuva::string8_t(agreement), tuva::DateTime::Now(), accepted});
        });
    }
    result_t IsAgreementAccepted(std::string_view agreement) override {
        tuva::variant_t accepted = false;
        std::ignore = facts_->GetValue(agreement, accepted);  // never asked means not accepted
        return *accepted.Get<bool>() ? tuva::sOk : tuva::sFalse;
    }

private:
    tuva::InterfacePtr<tuva::IStorage> facts_;
};

}  // namespace

void AddAgreementsStandIn(ServiceLocator& locator, tuva::IStorage& storage) {
    // Registered locators are asked after the module's classes.
    const auto standIn = tuva::Make<ServiceLocator>();
    standIn->AddAll(tuva::Make<Agreements>(storage));
    tuva::Check(locator.RegisterLocator(standIn.get()));
}

}  // namespace host
