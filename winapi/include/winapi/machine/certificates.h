// Whom the current machine trusts. Certificates are given in DER.
#pragma once

#include <span>
#include <vector>

#include "winapi/types.h"

namespace winapi {

void AddRootCertificate(std::span<const BYTE> certificate);
std::vector<std::vector<BYTE>> RootCertificates();

// What its issuer answers when asked about it.
enum class Revocation { Good, Revoked, Offline, OfflineButCached };
void SetRevocation(std::span<const BYTE> certificate, Revocation state);

}  // namespace winapi
