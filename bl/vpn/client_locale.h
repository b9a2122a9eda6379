// Splits the product's locale for the VPN client: "sr-Latn-RS-x" becomes "sr-Latn-RS" and "x".
#pragma once

#include "bl/product/locale_parts.h"

namespace bl::vpn {

struct ClientLocale {
    tuva::string8_t locale;
    tuva::string8_t variant;
};

// Throws if the locale can't be read.
inline ClientLocale GetClientLocale(tuva::IServiceLocator& locator) {
    const product_platform::LocaleParts parts(&locator);
    ClientLocale client{parts.language, parts.variant};
    for (const tuva::string8_t& part : {parts.script, parts.region})
        if (!part.empty()) client.locale.append("-").append(part);
    return client;
}

}  // namespace bl::vpn
