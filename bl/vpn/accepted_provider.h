// Finds the VPN provider whose statement the user has accepted.
#pragma once

#include "bl/vpn_features/vpn_statements.h"
#include "tuva/exception.h"

namespace bl::vpn {

// Returns `std::nullopt` also if the statements can't be read.
inline std::optional<vpn_client_facade::VpnProvider> GetAcceptedVpnProvider(
    vesp::IVpnStatementProvider& statements, tuva::ITracer* tracer) {
    tuva::InterfacePtr<vesp::IVpnStatement> vpnStatement;
    vpn_client_facade::VpnProvider vpnProvider{};
    if (statements.GetAcceptedStatement(vpnStatement) != tuva::sOk ||
        Failed(TUVA_TRY(tracer, vpnStatement->GetProvider(vpnProvider))))
        return std::nullopt;
    return vpnProvider;
}

}  // namespace bl::vpn
