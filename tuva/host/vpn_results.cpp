/*
 * Turns result codes into text for people to read. A name is looked up first among individually
 * listed codes, then, for the network facility, in a table indexed by code, and otherwise in the
 * framework's own texts. ResultToString puts the hexadecimal code before that name.
 */
#include "tuva/host/vpn_results.h"

#include <utility>

#include "tuva/hex.h"

namespace vpn_client_facade {
namespace {

// Compared by whole code and searched before the facility is considered, so the order of rows
// doesn't matter.
constexpr std::pair<tuva::result_t, std::string_view> kServiceNames[] = {
    {eNotSupportedByVpnProvider, "NotSupportedByVpnProvider"},
    {eDwelLoginRequired, "DwelLoginRequired"},
    {eNeedRecreateConnection, "NeedRecreateConnection"},
    {eUnknownVpnProvider, "UnknownVpnProvider"},
    {eCantPerformRequest, "CantPerformRequest"},
    {eAgreementNotAccepted, "AgreementNotAccepted"},
};

constexpr std::uint32_t kFirstNetworkResult = 0xA0010001;
// The position gives the code, so a name inserted or removed in the middle shifts all later ones.
// For example, CouldntConnect has index 5 and belongs to 0xA0010001 + 5 = 0xA0010006.
constexpr std::string_view kNetworkNames[] = {
    "InvalidSslCertificatesPath",
    "InvalidPeerCertificate",
    "InvalidUrl",
    "CouldntResolveProxy",
    "CouldntResolveHost",
    "CouldntConnect",
    "TooManyRedirects",
    "SslConnectError",
    "ProxyConnectForbidden",
    "ProxyConnectNoAuth",
    "ProxyConnectOther",
    "UnsupportedProtocol",
    "UnexpectedTlsProtocol",
    "UnexpectedSignatureAlgorithm",
    "UnexpectedCypherSuite",
    "UnexpectedKeySize",
    "UntrustedOscpSignature",
    "UntrustedCrlSignature",
    "CertificateUntrustedByOscpStappling",
    "CertificateUntrustedByOscp",
    "ServerCertificateIsRevoked",
    "ServerCertificateIsNotYetValid",
    "ServerCertificateHasExpired",
    "CrlIsNotYetValid",
    "CrlHasExpired",
    "OcspResponseIsNotYetValid",
    "OcspResponseHasExpired",
    "OcspStapplingResponseIsNotYetValid",
    "OcspStapplingResponseHasExpired",
    "UnexpectedNetworkError",
    "eUnexpectedNetworkErrorOnCertificateRevocation",
    "eCertificateRevocationRequestLimitExceeded",
};

}  // namespace

std::string_view GetResultName(tuva::result_t result) {
    for (const auto& [known, name] : kServiceNames)
        if (known == result) return name;
    if (FacilityOf(result) != kNetworkFacility) return tuva::GetResultCodeText(result);
    // Unsigned subtraction wraps for codes below the first: 0xA0010000 gives 0xFFFFFFFF. The
    // single comparison below thus rejects codes on both sides of the table.
    const std::uint32_t row = tuva::Code(result) - kFirstNetworkResult;
    return row < std::size(kNetworkNames) ? kNetworkNames[row] : "";
}

// The parentheses stay even if the name is empty, as in "0xa0010021 ()".
std::string ResultToString(tuva::result_t result) {
    return std::string(tuva::FormatHex32(tuva::Code(result)))
        .append(" (")
        .append(GetResultName(result))
        .append(")");
}

}  // namespace vpn_client_facade
