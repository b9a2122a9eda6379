// Name resolution, and events of network adapters.
#pragma once

#include "tuva/events.h"
#include "tuva/vector.h"

namespace tuva {

// Both return addresses as text, and 0x8000004C for unknown names. An address resolves to itself.
struct IHostResolver : IObject {
    static constexpr InterfaceId kIid{0x287444E6};
    virtual result_t RefreshDnsServersList() = 0;
    virtual result_t ResolveHost(std::string_view name, vector_t<string8_t>& addresses) = 0;
};
struct ISystemHostResolver : IObject {
    static constexpr InterfaceId kIid{0xBD2CE545};
    virtual result_t Resolve(std::u16string_view name, vector_t<string8_t>& addresses) = 0;
};

struct INetworkInfoProviderEvents : IObject {
    static constexpr InterfaceId kIid{0x0CD9D143};
    static constexpr InterfaceId kSubscriptionIid{0x77EBBAC7};
    virtual result_t OnNetworkChanged(std::uint32_t adapter) = 0;  // adapter added or removed
};

}  // namespace tuva
