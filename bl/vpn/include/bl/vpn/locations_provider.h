// VPN locations that the servers have reported.
#pragma once

#include <optional>

#include "bl/vpn/connection_types.h"
#include "bl/vpn/location.h"
#include "tuva/events.h"

namespace vesp {

// Returns cached lists, or 1 if a list is empty. Changed lists arrive as events.
struct ILocationsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6DCAD8B5};
    // Sorted by ID. Each call requests the current list.
    virtual tuva::result_t GetLocations(Locations& locations) = 0;
    // "word.word" stands for all profiles whose lowercase names contain it. 1 means that the list was
    // requested, and 0 with an empty list that the profile isn't available now.
    virtual tuva::result_t GetProfileLocations(const tuva::string8_t& profile, Locations& locations) = 0;
    // Like GetLocations, but without the feature "ProxyLocations", returns 0 and leaves `locations`
    // unchanged.
    virtual tuva::result_t GetProxyLocations(Locations& locations) = 0;
    // Returns 0x80000063 if no locations are known yet.
    virtual tuva::result_t GetUltraReliableLocations(Locations& locations) = 0;
};

// Reports changes in order, one at a time.
struct ILocationsProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x49AF880B};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x2D252BFF};
    virtual tuva::result_t OnLocationsChanged(const Locations& locations) = 0;
    virtual tuva::result_t OnProfileLocationsChanged(const tuva::string8_t& profile,
                                                     const Locations& locations) = 0;
    virtual tuva::result_t OnProxyLocationsChanged(const Locations& locations) = 0;
    virtual tuva::result_t OnUltraReliableLocationsChanged(const Locations& locations) = 0;  // never empty
};

struct ILocationsCacheInvalidator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3E319B28};
    // Clears all lists without firing events or sending requests.
    virtual tuva::result_t InvalidateLocations() = 0;
};

// A location as the servers identify it.
struct InfraLocation {
    tuva::string8_t region;    // empty: the optimal location
    tuva::string8_t location;  // empty: anywhere in the region

    bool operator==(const InfraLocation&) const = default;
};
struct InfraLocations {
    InfraLocation outLocation;
    std::optional<InfraLocation> proxyLocation;
    tuva::string8_t profile;  // the requested profile, if the servers have it
};

struct IInfraLocationsConverter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCFB3DFEB};
    // The optimal location needs no regions. For others, returns 0x8000006B if no regions are known, and
    // 0x8000004C for an unknown location. Returns 0x80000040 if no locations of an available profile are
    // known.
    virtual tuva::result_t GetInfraLocations(const ConnectionSettings& settings,
                                             InfraLocations& infraLocations) = 0;
};

}  // namespace vesp
