#pragma once

#include <optional>
#include <string>

#include "winapi/network.h"

namespace winapi {

// Parses an IPv4 or IPv6 address.
std::optional<sockaddr_storage> ParseAddress(const std::string& text, WORD port = 0);

}  // namespace winapi
