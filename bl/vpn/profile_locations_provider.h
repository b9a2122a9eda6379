// The locations and regions of each profile, a named part of the VPN's servers.
#pragma once

#include "bl/vpn/location.h"
#include "tuva/host/vpn_service.h"
#include "tuva/trace.h"

namespace bl::vpn {

// The case of ASCII letters doesn't count in a name. The owner's lock guards it. Regions with a city that is
// no UTF-8 throw, and change nothing.
struct IProfileLocationsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6D5C4F4C};
    // Replaces the profiles that these locations belong to, which lose their own regions. Others stay.
    virtual tuva::result_t SetRegions(const vpn_client_facade::Regions& regions) = 0;
    virtual tuva::result_t SetProfileRegions(std::string_view profile,
                                             const vpn_client_facade::Regions& regions) = 0;
    // 0x80000040 unless it has regions of its own.
    virtual tuva::result_t GetProfileRegions(std::string_view profile,
                                             vpn_client_facade::Regions& regions) = 0;
    virtual tuva::result_t GetProfiles(
        tuva::vector_t<tuva::string8_t>& profiles) = 0;  // appends, in lower case
    // "word.word" means all profiles that have it, as it is written, in their lower-case name. 1: there are
    // none.
    virtual tuva::result_t GetProfileLocations(std::string_view profile, vesp::Locations& locations) = 0;
    virtual tuva::result_t Clear() = 0;
};

tuva::InterfacePtr<IProfileLocationsProvider> CreateProfileLocationsProvider(tuva::ITracer* tracer);

}  // namespace bl::vpn
