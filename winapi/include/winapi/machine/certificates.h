// Trusted roots and revoked certificates of the current machine, in DER format.
#pragma once

#include <span>
#include <vector>

#include "winapi/types.h"

namespace winapi {

void AddRootCertificate(std::span<const BYTE> certificate);
std::vector<std::vector<BYTE>> RootCertificates();

// The issuer's answer when asked about a certificate.
enum class Revocation { Good, Revoked, Offline, OfflineButCached };
void SetRevocation(std::span<const BYTE> certificate, Revocation state);

}  // namespace winapi
