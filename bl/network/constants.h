// Values that only this folder uses.
#pragma once

namespace bl::network {

// Probed if the update configuration lists no sites.
inline constexpr const char16_t* kDefaultPingUrls[] = {u"https://www.norvane.example",
                                                       u"http://support.norvane.example"};

}  // namespace bl::network
