// Reads the host's records of connections, whose lengths and bytes can't be trusted.
#pragma once

#include <functional>
#include <span>

#include "bl/wifi/wireless_info.h"
#include "tuva/host/wlan.h"
#include "tuva/service_locator.h"

namespace bl::wifi {

using network_services::WlanConnectionInfo;

std::string_view SsidBytes(const WlanConnectionInfo& connection);
tuva::vector_t<std::uint8_t> BssidBytes(const WlanConnectionInfo& connection);

// Returns the product's name for the network. A name that isn't UTF-8 is converted byte by byte.
tuva::string16_t GetSsidText(const WlanConnectionInfo& connection);
// Returns the name as in a profile: empty for hidden networks, and with U+FFFD for invalid UTF-8.
tuva::string16_t SsidToText(const WlanConnectionInfo& connection);

tuva::string8_t FormatAdapterId(const winapi::GUID& id);  // uppercase, in braces

// The system and the reputation network use the same category numbers.
inline WlanNetworkType NetworkTypeOf(std::uint32_t category) {
    return category <= static_cast<std::uint32_t>(WlanNetworkType::Work) ? WlanNetworkType{category}
                                                                         : WlanNetworkType::Unknown;
}

// Throws if the host has no `IWlanInfoProvider`, or refuses to list the networks.
void ForEachWlanConnection(tuva::IServiceLocator& locator, network_services::WlanFilter filter,
                           const std::function<void(const WlanConnectionInfo&)>& action);

// Returns text for traces: "10, 40, ".
template <class Code>
tuva::string8_t ListCodes(const tuva::vector_t<Code>& codes) {
    tuva::string8_t text;
    for (const Code code : codes) text.append(std::to_string(static_cast<std::uint32_t>(code))).append(", ");
    return text;
}

}  // namespace bl::wifi
