// Reading the host's record of a connection, whose lengths and bytes are not to be trusted.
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

// The name by which the product knows the network. One that is no UTF-8 is taken byte for byte.
tuva::string16_t GetSsidText(const WlanConnectionInfo& connection);
// The name as a profile would have it. Empty for a hidden network; U+FFFD for what is no UTF-8.
tuva::string16_t SsidToText(const WlanConnectionInfo& connection);

tuva::string8_t FormatAdapterId(const winapi::GUID& id);  // in capitals and braces

// The system and the reputation network number their categories alike.
inline WlanNetworkType NetworkTypeOf(std::uint32_t category) {
    return category <= static_cast<std::uint32_t>(WlanNetworkType::Work) ? WlanNetworkType{category}
                                                                         : WlanNetworkType::Unknown;
}

// Throws when the host has no such service, or limits the access to it.
void ForEachWlanConnection(tuva::IServiceLocator& locator, network_services::WlanFilter filter,
                           const std::function<void(const WlanConnectionInfo&)>& action);

// For traces: "10, 40, ".
template <class Code>
tuva::string8_t ListCodes(const tuva::vector_t<Code>& codes) {
    tuva::string8_t text;
    for (const Code code : codes) text.append(std::to_string(static_cast<std::uint32_t>(code))).append(", ");
    return text;
}

}  // namespace bl::wifi
