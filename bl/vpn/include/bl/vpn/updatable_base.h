// The contents of "%Bases%\vesp.xms", which the updater replaces with the component "VESP":
//
//   <vesp>
//     <vpn_services>
//       <item><host>vpn.norvane.example</host><ips>192.0.2.1;192.0.2.2</ips></item>
//     </vpn_services>
//   </vesp>
#pragma once

#include "tuva/events.h"
#include "tuva/host/vpn_client_settings.h"

namespace vesp {

struct IVpnServicesData : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9D8AD16B};
    // Returns the hosts of the last valid file, or none before that.
    virtual tuva::result_t GetVpnServices(tuva::vector_t<tuva::VpnServiceHost>& hosts) = 0;
};

// Fired after valid updates, on the updater's thread, but not at startup.
struct IUpdatableBaseEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xDDF7D653};
    virtual tuva::result_t OnBaseUpdated() = 0;
};

struct IUpdatableBase : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xDDF7D652};
    virtual tuva::result_t GetUpdateEventsSubscription(
        tuva::InterfacePtr<tuva::ISubscriptionTo<IUpdatableBaseEvents>>& subscription) = 0;
    // `data` always returns the latest hosts.
    virtual tuva::result_t GetVpnServicesData(tuva::InterfacePtr<IVpnServicesData>& data) = 0;
};

}  // namespace vesp
