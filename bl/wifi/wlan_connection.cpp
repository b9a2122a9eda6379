#include "wlan_connection.h"

#include <cstdio>

#include "tuva/utf8.h"

namespace bl::wifi {

using namespace network_services;

std::string_view SsidBytes(const WlanConnectionInfo& connection) {
    return std::string_view(connection.ssid.data(), connection.ssid.size()).substr(0, connection.ssidLength);
}

tuva::vector_t<std::uint8_t> BssidBytes(const WlanConnectionInfo& connection) {
    const std::size_t length = std::min<std::size_t>(connection.bssidLength, connection.bssid.size());
    return {connection.bssid.begin(), connection.bssid.begin() + length};
}

tuva::string16_t GetSsidText(const WlanConnectionInfo& connection) {
    return tuva::text::DecodeUtf8OrBytes(SsidBytes(connection));
}

tuva::string16_t SsidToText(const WlanConnectionInfo& connection) {
    if (connection.ssid[0] == 0 || connection.ssidLength > connection.ssid.size()) return {};
    const auto units = tuva::text::DecodeUtf8Leniently(SsidBytes(connection));
    return {units.begin(), units.end()};
}

tuva::string8_t FormatAdapterId(const winapi::GUID& id) {
    char text[sizeof("{00000000-0000-0000-0000-000000000000}")];
    const auto& b = id.Data4;
    std::snprintf(text, sizeof(text), "{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.Data1,
                  id.Data2, id.Data3, b[0], b[1], b[2], b[3], b[4], b[5], b[6], b[7]);
    return text;
}

void ForEachWlanConnection(tuva::IServiceLocator& locator, WlanFilter filter,
                           const std::function<void(const WlanConnectionInfo&)>& action) {
    tuva::InterfacePtr<IWlanInfoProvider> provider;
    tuva::Check(tuva::GetInterfaceNoThrow(locator, provider));
    WlanConnections connections;
    tuva::Check(provider->EnumerateConnections(filter, connections) != tuva::eProhibited);
    for (const WlanConnectionInfo& connection : connections) action(connection);
}

}  // namespace bl::wifi
