// The suite's account in the customer portal, which the product can use too.
#pragma once

#include "host/process/package.h"

namespace host::partner {

class Suite;

void ServeCredentials(Host& host);
void TellOfOffers(Console& console);

// For commands: both print the result, or throw std::runtime_error.
void SignIn(Console& console, Suite& suite, std::string_view login);
void RegisterWithOffer(Console& console);

}  // namespace host::partner
