// Windows sessions and their users.
#pragma once

#include "tuva/windows/token.h"

namespace tuva::windows {

// Returns true if a user is working in the session, and false if unknown.
bool IsSessionActive(std::uint32_t session);

// Uses the token of the user's shell if Windows returns ERROR_INSUFFICIENT_BUFFER.
result_t GetSessionUserToken(std::uint32_t session, AccessToken& token);

}  // namespace tuva::windows
