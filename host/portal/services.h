// The smaller services of the portal client.
#pragma once

#include "host/process/package.h"

namespace host::portal {

void ServeAccounts(Host& host);  // signing in, and switching to an account
void ServeAuthTokens(Host& host);
void ServeDevice(Host& host);
void AllowTestValues(Host& host, std::string_view option);

}  // namespace host::portal
