// Sessions of Windows and who works in them.
#pragma once

#include "tuva/windows/token.h"

namespace tuva::windows {

// A user sits at it. False when the system can't tell.
bool IsSessionActive(std::uint32_t session);

// That of the session's user. Where the system has none at hand it is taken from his shell.
result_t GetSessionUserToken(std::uint32_t session, AccessToken& token);

}  // namespace tuva::windows
