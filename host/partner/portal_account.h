// The suite's account in the customer portal, which the product may use too.
#pragma once

#include "host/process/package.h"

namespace host::partner {

class Suite;

void ServeCredentials(Host& host);
void TellOfOffers(Console& console);

// For commands: they say what has happened, or throw std::runtime_error.
void SignIn(Console& console, Suite& suite, std::string_view login);
void RegisterWithOffer(Console& console);

}  // namespace host::partner
