// What the user has agreed to.
#pragma once

#include "tuva/service_locator.h"

namespace bl::agreements {

struct IAgreementsService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8D359518};
    virtual tuva::result_t IsAgreementAccepted(std::string_view agreement) = 0;  // 1: no
};

// Throws when there is no agreements service.
inline bool IsNamedAgreementAccepted(tuva::IServiceLocator& locator, std::string_view agreement) {
    return tuva::Get<IAgreementsService>(locator)->IsAgreementAccepted(agreement) == tuva::sOk;
}
inline bool IsEulaAccepted(tuva::IServiceLocator& locator) {
    return IsNamedAgreementAccepted(locator, "Eula");
}

}  // namespace bl::agreements
