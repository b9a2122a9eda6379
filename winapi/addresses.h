#pragma once

#include <optional>
#include <string>

#include "winapi/network.h"

namespace winapi {

// Of either family; empty for any other text.
std::optional<sockaddr_storage> ParseAddress(const std::string& text, WORD port = 0);

}  // namespace winapi
