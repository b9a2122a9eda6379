// Where the VPN can lead to, as far as its servers have told.
#pragma once

#include <optional>

#include "bl/vpn/connection_types.h"
#include "bl/vpn/location.h"
#include "tuva/events.h"

namespace vesp {

// Answers from memory, and 1 for an empty list. What the servers say then comes as an event, if it is news.
struct ILocationsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6DCAD8B5};
    // Ascending by id. Every call asks the servers again.
    virtual tuva::result_t GetLocations(Locations& locations) = 0;
    // "word.word" means all profiles with that in their name. 0 with an empty list: there are none, and no
    // event will come.
    virtual tuva::result_t GetProfileLocations(const tuva::string8_t& profile, Locations& locations) = 0;
    // Without the feature "ProxyLocations": 0, and the list stays as it is.
    virtual tuva::result_t GetProxyLocations(Locations& locations) = 0;
    // 0x80000063 while no locations are known.
    virtual tuva::result_t GetUltraReliableLocations(Locations& locations) = 0;
};

// Told one after the other, in the order of the changes.
struct ILocationsProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x49AF880B};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x2D252BFF};
    virtual tuva::result_t OnLocationsChanged(const Locations& locations) = 0;
    virtual tuva::result_t OnProfileLocationsChanged(const tuva::string8_t& profile,
                                                     const Locations& locations) = 0;
    virtual tuva::result_t OnProxyLocationsChanged(const Locations& locations) = 0;
    virtual tuva::result_t OnUltraReliableLocationsChanged(const Locations& locations) = 0;
};

struct ILocationsCacheInvalidator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3E319B28};
    // Forgets all lists. Nobody is told, and nothing is asked for.
    virtual tuva::result_t InvalidateLocations() = 0;
};

// A location as the servers call it.
struct InfraLocation {
    tuva::string8_t region;    // empty: the optimal location
    tuva::string8_t location;  // empty: anywhere in the region

    bool operator==(const InfraLocation&) const = default;
};
struct InfraLocations {
    InfraLocation outLocation;
    std::optional<InfraLocation> proxyLocation;
    tuva::string8_t profile;  // whose regions were searched; empty for the default ones
};

struct IInfraLocationsConverter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCFB3DFEB};
    // 0x8000004C: no such place; 0x8000006B: no regions are known; 0x80000040: nothing of the profile is.
    virtual tuva::result_t GetInfraLocations(const ConnectionSettings& settings,
                                             InfraLocations& infraLocations) = 0;
};

}  // namespace vesp
