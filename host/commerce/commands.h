/*
 * Declares the functions that this package's command table calls for its console commands.
 */
#pragma once

#include "host/process/package.h"

namespace host::commerce {

void SayCatalog(Console& console, Arguments);
void SayPurchaseOffers(Console& console, Arguments codes);
void SayRenewalOffers(Console& console, Arguments);
void DrawQrCode(Console& console, Arguments);

}  // namespace host::commerce
