// The VPN may protect Wi-Fi by itself only with the user's agreement, where the law asks for one.
#pragma once

#include "tuva/object.h"

namespace vesp {

struct IDozadIdorederizAgreementStateProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3515EE90};
    virtual tuva::result_t IsAgreementAccepted() = 0;  // 1: no
    // 0: the protection was on without the agreement. It was switched off, and the user has not answered yet.
    virtual tuva::result_t IsForcedOffScenarioActivated() = 0;
    // Accepted, it brings back the protection that was switched off.
    virtual tuva::result_t SetAgreementAccepted(bool accepted) = 0;
};

}  // namespace vesp
