// Values of this folder that are the product's choice.
#pragma once

namespace bl::network {

// Probed where the update configuration lists no site.
inline constexpr const char16_t* kDefaultPingUrls[] = {u"https://www.norvane.example",
                                                       u"http://support.norvane.example"};

}  // namespace bl::network
