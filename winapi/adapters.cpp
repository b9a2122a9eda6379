// Lists the IP addresses of the wired and Wi-Fi adapters.
#include <cstdio>
#include <cstring>

#include "addresses.h"
#include "kernel.h"
#include "winapi/machine/wlan.h"

namespace winapi {
namespace {

struct Adapter {
    GUID id;
    IpConfiguration ip;
};

std::vector<Adapter> AllAdapters() {
    std::vector<Adapter> adapters;
    // The wired adapter comes first, and is left out while the network is off. Wi-Fi adapters are
    // listed even then, but have no addresses unless connected.
    if (Parts().network.reach() != Network::Reach::Off) {
        adapters.push_back({{0x0E7E0001, 0x7C2E, 0x4B9D, {0x8E, 0x31, 0x02, 0xAD, 0x00, 0x00, 0x00, 0x00}},
                            {.addresses = {"fd01::100", "192.168.0.100"},
                             .gateways = {"fd01::1", "192.168.0.1"},
                             .dnsServers = {"192.168.0.1", "fd01::1"},
                             .dhcpServers = {"192.168.0.1", "fd01::1"}}});
    }
    for (const WlanAdapter& adapter : Parts().network.wlan().adapters())
        adapters.push_back({adapter.id, adapter.connected ? adapter.ip : IpConfiguration()});
    return adapters;
}

// Writes records one after another into the caller's buffer. Without a buffer, only counts their bytes.
class Packer {
public:
    explicit Packer(void* buffer) : buffer_(static_cast<BYTE*>(buffer)) {}

    void Pack(const std::vector<Adapter>& adapters, bool withGateways) {
        // The records form one block at the start, and the names and addresses follow it. Without
        // a buffer, this is null and the loop below still runs to count.
        auto* const records = Reserve<IP_ADAPTER_ADDRESSES>(adapters.size());
        for (std::size_t i = 0; i < adapters.size(); ++i) {
            const IpConfiguration& ip = adapters[i].ip;
            // Built even when only counting, because its initializers reserve the space for names
            // and addresses. Both runs must reserve the same things, or the reported size would be
            // wrong.
            const IP_ADAPTER_ADDRESSES record{
                .Next = records && i + 1 < adapters.size() ? &records[i + 1] : nullptr,
                .AdapterName = Name(adapters[i].id),
                .FirstUnicastAddress = List(ip.addresses),
                .FirstDnsServerAddress = List(ip.dnsServers),
                .FirstGatewayAddress = withGateways ? List(ip.gateways) : nullptr,
                .Dhcpv4Server = First(ip.dhcpServers, kAfInet),
                .Dhcpv6Server = First(ip.dhcpServers, kAfInet6)};
            if (records) records[i] = record;
        }
    }

    ULONG used() const { return used_; }

private:
    template <class T>
    T* Reserve(std::size_t count) {
        constexpr std::size_t kAlignment = alignof(IP_ADAPTER_ADDRESSES);
        T* const place = buffer_ ? reinterpret_cast<T*>(buffer_ + used_) : nullptr;
        // Rounds up, so that the next item is aligned too. With an alignment of 8, a name of 39
        // bytes takes 40. There is no check against the buffer's end; the caller compares sizes
        // beforehand.
        used_ += (count * sizeof(T) + kAlignment - 1) / kAlignment * kAlignment;
        return place;
    }

    template <class T>
    const T* Put(const T& value) {
        T* const place = Reserve<T>(1);
        return place ? new (place) T(value) : nullptr;
    }

    const char* Name(const GUID& id) {
        constexpr std::size_t kSize = sizeof("{00000000-0000-0000-0000-000000000000}");
        char* const name = Reserve<char>(kSize);
        if (!name) return nullptr;
        int length = std::snprintf(name, kSize, "{%08X-%04X-%04X", id.Data1, id.Data2, id.Data3);
        for (int i = 0; i < 8; ++i) {
            // Dashes precede bytes 0 and 2, and the brace follows byte 7:
            // "{0E7E0001-7C2E-4B9D-8E31-02AD00000000}".
            length += std::snprintf(name + length, kSize - length, "%s%02X%s", i == 0 || i == 2 ? "-" : "",
                                    id.Data4[i], i == 7 ? "}" : "");
        }
        return name;
    }

    const IP_ADAPTER_ADDRESS* List(const std::vector<std::string>& texts) {
        const IP_ADAPTER_ADDRESS* first = nullptr;
        // Goes backwards, so that each entry can point to its successor, which is already written.
        // The list keeps the order of the texts, and is null if there are none.
        for (auto text = texts.rbegin(); text != texts.rend(); ++text)
            first = Put(IP_ADAPTER_ADDRESS{first, {Put(ParseAddress(*text).value())}});
        return first;
    }

    SOCKET_ADDRESS First(const std::vector<std::string>& texts, int family) {
        for (const std::string& text : texts)
            if (const auto address = ParseAddress(text).value(); address.family() == family)
                return {Put(address)};
        return {};
    }

    BYTE* const buffer_;
    ULONG used_ = 0;
};

DWORD InNetworkOrder(const sockaddr_storage& address) {
    DWORD number;
    std::memcpy(&number, address.v4.sin_addr, sizeof(number));
    return number;
}

}  // namespace

ULONG GetAdaptersAddresses(ULONG family, ULONG flags, void*, IP_ADAPTER_ADDRESSES* buffer, ULONG* size) {
    if (const DWORD error = Enter(__func__)) return error;
    if (family != kAfUnspec) return ERROR_NOT_SUPPORTED;
    const std::vector<Adapter> adapters = AllAdapters();
    if (adapters.empty()) return ERROR_NO_DATA;
    const bool withGateways = flags & GAA_FLAG_INCLUDE_GATEWAYS;
    Packer counter(nullptr);
    counter.Pack(adapters, withGateways);
    // The first run has only measured. If the buffer is missing or too small, the caller learns
    // the needed size and nothing is written. The second run then fits exactly.
    if (!buffer || *size < counter.used()) return *size = counter.used(), ERROR_BUFFER_OVERFLOW;
    Packer(buffer).Pack(adapters, withGateways);
    return 0;
}

DWORD GetIpAddrTable(MIB_IPADDRTABLE* table, ULONG* size, BOOL) {
    if (const DWORD error = Enter(__func__)) return error;
    // Holds IPv4 addresses only, so "fd01::100" is skipped. The rows stay in the order of the
    // adapters, whatever the last argument says.
    std::vector<MIB_IPADDRROW> rows;
    for (const Adapter& adapter : AllAdapters())
        for (const std::string& text : adapter.ip.addresses)
            if (const auto address = ParseAddress(text).value(); address.family() == kAfInet)
                rows.push_back(
                    {InNetworkOrder(address), InNetworkOrder(ParseAddress(adapter.ip.mask).value())});
    const ULONG needed = sizeof(MIB_IPADDRTABLE) + rows.size() * sizeof(MIB_IPADDRROW);
    // Without any rows the call still succeeds, given room for the table itself, and reports 0
    // entries.
    if (!table || *size < needed) return *size = needed, ERROR_INSUFFICIENT_BUFFER;
    table->dwNumEntries = static_cast<DWORD>(rows.size());
    std::copy(rows.begin(), rows.end(), table->table);
    return 0;
}

}  // namespace winapi
