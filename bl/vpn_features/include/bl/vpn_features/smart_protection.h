// The user's agreement to automatic Wi-Fi protection, which some laws require.
#pragma once

#include "tuva/object.h"

namespace vesp {

struct IDozadIdorederizAgreementStateProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3515EE90};
    virtual tuva::result_t IsAgreementAccepted() = 0;  // returns 1 if not accepted
    // Returns 0 if protection was switched off because the agreement was missing, until the user answers.
    virtual tuva::result_t IsForcedOffScenarioActivated() = 0;
    // Accepting the agreement restores protection that was switched off this way.
    virtual tuva::result_t SetAgreementAccepted(bool accepted) = 0;
};

}  // namespace vesp
