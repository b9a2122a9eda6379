#include "bl/agreements/agreements_service.h"
#include "console.h"

namespace host {

extern const Command kEula{
    "eula", "[accept|revoke]", "says or changes whether the licence agreement is accepted",
    [](Console& console, Arguments arguments) {
        namespace agreements = bl::agreements;
        tuva::IServiceLocator& locator = *console.host.locator;
        if (!arguments.empty()) {
            const bool accept = arguments[0] == "accept";
            if (!accept && arguments[0] != "revoke") throw std::runtime_error("say accept or revoke");
            const auto service = tuva::Get<agreements::IAgreementsService>(locator);
            if (Failed(service->SetAgreementAccepted(agreements::kEula, accept)))
                throw std::runtime_error("that can't be stored");
        }
        console.Say(agreements::IsEulaAccepted(locator) ? "The licence agreement is accepted."
                                                        : "The licence agreement is not accepted.");
    }};

}  // namespace host
