/*
 * Gathers what a reputation request says about the machine, the connected network, its IP
 * configuration and the access points in range. MakeReputationRequest runs the helpers one after
 * another and puts their results into one structure. Machine IDs that can't be read end the
 * request with an exception, while a failed address lookup leaves default values. The helpers
 * share no state, so each request reads the system again.
 */
#include "network_environment.h"

#include "bl/product/machine_id.h"
#include "tuva/host/environment.h"
#include "winapi/base.h"
#include "winapi/network.h"

namespace bl::wifi {
namespace {

using namespace network_services;
using namespace winapi;
using tuva::WiFiDescriptor;

constexpr std::size_t kMostVisibleNetworks = 10;
constexpr int kMostAdapterCalls = 4;

// --- The machine --------------------------------------------------------------------------------------

tuva::Guid GetMachineId(tuva::IServiceLocator& locator) {
    tuva::InterfacePtr<product_platform::IBinaryMachineId> service;
    // Check throws if the service is missing, so no request goes out without a machine ID.
    tuva::Check(tuva::GetInterfaceNoThrow(locator, service));
    tuva::Guid id{};
    tuva::Check(service->GetMachineId(id));
    return id;
}

tuva::Guid GetPcid(tuva::IServiceLocator& locator) {
    tuva::InterfacePtr<tuva::IEnvironment> environment;
    tuva::Check(tuva::GetInterfaceNoThrow(locator, environment));
    tuva::string16_t text;
    tuva::Check(environment->ExpandEnvironmentVars(u"%PCID%", text));
    return tuva::ParseGuidHexText(text);
}

// --- Networks -----------------------------------------------------------------------------------------

WiFiDescriptor Describe(const WlanConnectionInfo& connection) {
    // The algorithm's number becomes the position of a bit: 3 gives 1 << 3 = 8. Numbers above 8,
    // such as 0xFFFFFFFF, give 0, which also keeps the shift within 32 bits.
    constexpr std::uint32_t kLastAuthentication = 8;
    // The bits don't follow the order of the cipher numbers, so a table maps them: 2 gives 16, 4
    // gives 8, and 7 or more gives 0.
    constexpr std::uint32_t kCipherBits[] = {1, 4, 16, 32, 8, 2, 64};
    const std::uint32_t authentication = connection.authAlgorithm, cipher = connection.cipherAlgorithm;
    // The signal quality is taken from connectionAttribute, of which the cast keeps the low eight
    // bits.
    return {.ssid = tuva::string8_t(SsidBytes(connection)),
            .bssid = BssidBytes(connection),
            .authAlgorithm = authentication <= kLastAuthentication ? 1u << authentication : 0,
            .cipherAlgorithm = cipher < std::size(kCipherBits) ? kCipherBits[cipher] : 0,
            .signalQuality = static_cast<std::uint8_t>(connection.connectionAttribute)};
}

// Lists each access point once, even if several adapters see it.
tuva::vector_t<WiFiDescriptor> GetAvailableNetworks(tuva::IServiceLocator& locator) {
    const auto service = tuva::TryGet<IWlanAvailableNetworks>(locator);
    WlanConnections available;
    // A missing service and a failed call both give an empty list, which makes GetVisibleNetworks
    // fall back to the connections.
    if (!service || Failed(service->GetAvailableNetworks(available))) return {};
    tuva::vector_t<WiFiDescriptor> networks;
    for (const WlanConnectionInfo& network : available) networks.push_back(Describe(network));
    const auto identity = [](const WiFiDescriptor& network) { return std::tie(network.ssid, network.bssid); };
    // Equal pairs of name and BSSID must be neighbours, because unique drops only adjacent
    // duplicates.
    std::ranges::sort(networks, {}, identity);
    networks.erase(std::ranges::unique(networks, {}, identity).begin(), networks.end());
    return networks;
}

tuva::vector_t<WiFiDescriptor> GetVisibleNetworks(tuva::IServiceLocator& locator) {
    tuva::vector_t<WiFiDescriptor> networks = GetAvailableNetworks(locator);
    if (networks.empty()) {
        ForEachWlanConnection(locator, WlanFilter::All, [&](const WlanConnectionInfo& network) {
            networks.push_back(Describe(network));
        });
    }
    // The strongest networks come first, so the cut drops the weakest: of 14 networks, the last
    // four go.
    std::ranges::sort(networks, std::greater(), &WiFiDescriptor::signalQuality);
    if (networks.size() > kMostVisibleNetworks) networks.resize(kMostVisibleNetworks);
    return networks;
}

// --- Addresses ----------------------------------------------------------------------------------------

template <class Number>
Number ReadBigEndian(const void* bytes) {
    // Works byte by byte, so the source needs no alignment and the host's byte order doesn't
    // matter. The bytes 12 34 56 78 give 0x12345678.
    Number number = 0;
    for (const BYTE byte : std::span(static_cast<const BYTE*>(bytes), sizeof(Number)))
        number = number << 8 | byte;
    return number;
}

// Both functions accept only addresses of their own family.
bool Take(SOCKET_ADDRESS from, tuva::Ipv4Address& address) {
    // The pointer is null if the adapter has no such address, so it is tested before the family is
    // read. On false, `address` keeps its value.
    if (!from.lpSockaddr || from.lpSockaddr->family() != kAfInet) return false;
    address = {ReadBigEndian<std::uint32_t>(from.lpSockaddr->v4.sin_addr)};
    return true;
}
bool Take(SOCKET_ADDRESS from, tuva::Ipv6Address& address) {
    if (!from.lpSockaddr || from.lpSockaddr->family() != kAfInet6) return false;
    const BYTE* const bytes = from.lpSockaddr->v6.sin6_addr;
    address = {ReadBigEndian<std::uint64_t>(bytes), ReadBigEndian<std::uint64_t>(bytes + 8)};
    return true;
}

// Returns the rest of the list.
const IP_ADAPTER_ADDRESS* TakeFirst(const IP_ADAPTER_ADDRESS* list, auto& address) {
    // Skips entries of the other family. If an IPv4 address is wanted from the list IPv6, IPv4,
    // IPv6, the second entry is taken and the third is returned.
    for (; list; list = list->Next)
        if (Take(list->Address, address)) return list->Next;
    return nullptr;
}

// The type of the fields in `config` selects the overload of Take, so the same code fills the IPv4
// and the IPv6 part.
void Fill(auto& config, const IP_ADAPTER_ADDRESSES& adapter, SOCKET_ADDRESS dhcp) {
    TakeFirst(adapter.FirstUnicastAddress, config.localAddr);
    TakeFirst(adapter.FirstGatewayAddress, config.gateway);
    // The inner call returns the list after the first server, where the search for the second one
    // goes on. With one server, dns2 keeps its default.
    TakeFirst(TakeFirst(adapter.FirstDnsServerAddress, config.dns1), config.dns2);
    Take(dhcp, config.dhcp);
}

tuva::Ipv4Address GetSubnetMask(tuva::Ipv4Address local) {
    ULONG size = 0;
    // The call without a buffer only asks for the size, so "insufficient buffer" is the expected
    // answer here.
    if (GetIpAddrTable(nullptr, &size, FALSE) != ERROR_INSUFFICIENT_BUFFER) return {};
    std::vector<BYTE> buffer(size);
    auto* const table = reinterpret_cast<MIB_IPADDRTABLE*>(buffer.data());
    if (GetIpAddrTable(table, &size, FALSE) != ERROR_SUCCESS) return {};
    // The table stores addresses in network byte order, so they are converted before the
    // comparison with `local`.
    for (const MIB_IPADDRROW& row : std::span(&table->table[0], table->dwNumEntries))
        if (ReadBigEndian<std::uint32_t>(&row.dwAddr) == local.value)
            return {ReadBigEndian<std::uint32_t>(&row.dwMask)};
    return {};
}

// Returns null on failure. Tries again if adapters were added between two calls.
const IP_ADAPTER_ADDRESSES* ReadAdapters(std::vector<BYTE>& buffer) {
    constexpr ULONG kFlags =
        GAA_FLAG_SKIP_ANYCAST | GAA_FLAG_SKIP_MULTICAST | GAA_FLAG_INCLUDE_PREFIX | GAA_FLAG_INCLUDE_GATEWAYS;
    ULONG size = 0;
    // The first call has an empty buffer and normally just learns the size. The other calls leave
    // room for a list that grows in between.
    for (int iteration = 0; iteration < kMostAdapterCalls; ++iteration) {
        buffer.resize(size);
        auto* const adapters = reinterpret_cast<IP_ADAPTER_ADDRESSES*>(buffer.data());
        const ULONG error = GetAdaptersAddresses(kAfUnspec, kFlags, nullptr, adapters, &size);
        // The result points into `buffer`, so the caller must keep the buffer unchanged while it
        // uses the list.
        if (error == ERROR_SUCCESS) return adapters;
        TUVA_TRACE(tuva::ModuleTracer(), 300)
            << "GetAdaptersAddresses failed, rc " << error << ", iteration " << iteration;
        // A larger buffer helps only against an overflow, so other errors end the loop.
        if (error != ERROR_BUFFER_OVERFLOW) break;
    }
    return nullptr;
}

tuva::NetworkConfig GetNetworkConfig(const GUID& adapterId) {
    // Windows gives the adapter's name as its GUID in text form, so the ID is formatted the same
    // way for the comparison.
    const tuva::string8_t name = FormatAdapterId(adapterId);
    std::vector<BYTE> buffer;
    const IP_ADAPTER_ADDRESSES* adapter = ReadAdapters(buffer);
    while (adapter && name != adapter->AdapterName) adapter = adapter->Next;
    tuva::NetworkConfig config;
    if (!adapter) return config;
    Fill(config.ipv4Config, *adapter, adapter->Dhcpv4Server);
    Fill(config.ipv6Config, *adapter, adapter->Dhcpv6Server);
    // Must follow Fill, because the mask is looked up by the local address that Fill has stored.
    config.ipv4Config.subnetMask = GetSubnetMask(config.ipv4Config.localAddr);
    return config;
}

}  // namespace

tuva::WiFiNetworkReputationRequest MakeReputationRequest(tuva::IServiceLocator& locator,
                                                         const WlanConnectionInfo& connection) {
    // Braced initializers run in order, so an ID that can't be read throws before the network
    // lookups start.
    return {.machineId = GetMachineId(locator),
            .pcid = GetPcid(locator),
            .networkDescriptor = Describe(connection),
            .networkConfig = GetNetworkConfig(connection.adapterId),
            .availableNetworks = GetVisibleNetworks(locator)};
}

}  // namespace bl::wifi
