// Results of the host's VPN client that the framework has no text for.
#pragma once

#include <string>

#include "tuva/result.h"

namespace vpn_client_facade {

inline constexpr tuva::result_t eNotSupportedByVpnProvider = tuva::Result(0xA05D001C);
inline constexpr tuva::result_t eDwelLoginRequired = tuva::Result(0xA05D001D);
inline constexpr tuva::result_t eNeedRecreateConnection = tuva::Result(0xA05D001E);
inline constexpr tuva::result_t eUnknownVpnProvider = tuva::Result(0xA05D0026);
inline constexpr tuva::result_t eCantPerformRequest = tuva::Result(0xA05D0027);
inline constexpr tuva::result_t eAgreementNotAccepted = tuva::Result(0xA2CE000F);

inline constexpr std::uint32_t kNetworkFacility = 0x2001;  // the client's network and TLS layer

constexpr std::uint32_t FacilityOf(tuva::result_t result) {
    return tuva::Code(result) >> 16 & 0x7FFF;
}

// Also knows the framework's results. Returns an empty text for unnamed results of the network layer.
std::string_view GetResultName(tuva::result_t result);
// "0xa0010006 (CouldntConnect)"
std::string ResultToString(tuva::result_t result);

}  // namespace vpn_client_facade
