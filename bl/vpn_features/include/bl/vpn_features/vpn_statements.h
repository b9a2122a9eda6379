// Statements of the VPN providers. Accepting one selects its provider, if that is for sale. The VPN can
// connect even if none is accepted.
#pragma once

#include "tuva/events.h"
#include "tuva/host/vpn_service.h"

namespace bl::agreements {
struct AgreementInfo;
}

namespace vesp {

// A snapshot: later changes don't update it.
struct IVpnStatement : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAC6E3350};
    virtual tuva::result_t GetProvider(vpn_client_facade::VpnProvider& provider) = 0;
    virtual tuva::result_t IsAccepted() = 0;  // returns 1 if not accepted
    virtual tuva::result_t GetAgreementInfo(bl::agreements::AgreementInfo& info) = 0;
    // Accepting a statement first revokes all others.
    virtual tuva::result_t SetAccepted(bool accepted) = 0;
};

// Both functions return 0x80000046 if `statement` isn't null.
struct IVpnStatementProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2036417E};
    virtual tuva::result_t GetStatement(vpn_client_facade::VpnProvider provider,
                                        tuva::InterfacePtr<IVpnStatement>& statement) = 0;
    // Returns 1 if no statement is accepted.
    virtual tuva::result_t GetAcceptedStatement(tuva::InterfacePtr<IVpnStatement>& statement) = 0;
};

// Fired when a statement is accepted or revoked, one event at a time, in order.
struct IVpnStatementProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xED9DAEA9};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x028FC509};
    virtual tuva::result_t OnStatementChanged(IVpnStatement* statement) = 0;
};

}  // namespace vesp
