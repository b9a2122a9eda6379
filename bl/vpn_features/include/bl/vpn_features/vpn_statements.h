// Each VPN provider has a statement, an agreement that the user accepts before that provider is used.
#pragma once

#include "tuva/events.h"
#include "tuva/host/vpn_service.h"

namespace bl::agreements {
struct AgreementInfo;
}

namespace vesp {

// As it was when it was handed out.
struct IVpnStatement : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAC6E3350};
    virtual tuva::result_t GetProvider(vpn_client_facade::VpnProvider& provider) = 0;
    virtual tuva::result_t IsAccepted() = 0;  // 1: no
    virtual tuva::result_t GetAgreementInfo(bl::agreements::AgreementInfo& info) = 0;
    // Accepting one revokes all others first.
    virtual tuva::result_t SetAccepted(bool accepted) = 0;
};

// Both answer 0x80000046 for a statement that isn't empty.
struct IVpnStatementProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2036417E};
    virtual tuva::result_t GetStatement(vpn_client_facade::VpnProvider provider,
                                        tuva::InterfacePtr<IVpnStatement>& statement) = 0;
    virtual tuva::result_t GetAcceptedStatement(tuva::InterfacePtr<IVpnStatement>& statement) = 0;  // 1: none
};

// One was accepted or revoked. Told one after the other, in the order of the changes.
struct IVpnStatementProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xED9DAEA9};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x028FC509};
    virtual tuva::result_t OnStatementChanged(IVpnStatement* statement) = 0;
};

}  // namespace vesp
