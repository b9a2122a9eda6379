#pragma once

#include "host/process/package.h"

namespace host::portal {

extern const Command kShow, kSignInOrOut, kRegisterAnonymously, kPush, kReach, kListSignOn;

void DescribeBalloons(Console& console);
void TellOfPortal(Console& console);

// For commands that wait for the portal.
bool SettleCalls(Host& host, Deadline deadline);
void EndCalls(Host& host);

}  // namespace host::portal
