// Stores the locations and regions of profiles, which are named groups of VPN servers.
#pragma once

#include "bl/vpn/location.h"
#include "tuva/host/vpn_service.h"
#include "tuva/trace.h"

namespace bl::vpn {

// Names ignore ASCII case. The owner's lock guards this object. A city that isn't UTF-8 throws, and changes
// nothing.
struct IProfileLocationsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6D5C4F4C};
    // Replaces the profiles that these locations name, including their own regions. Keeps other profiles.
    virtual tuva::result_t SetRegions(const vpn_client_facade::Regions& regions) = 0;
    virtual tuva::result_t SetProfileRegions(std::string_view profile,
                                             const vpn_client_facade::Regions& regions) = 0;
    // Returns 0x80000040 unless `SetProfileRegions` has set them.
    virtual tuva::result_t GetProfileRegions(std::string_view profile,
                                             vpn_client_facade::Regions& regions) = 0;
    // Appends lowercase names.
    virtual tuva::result_t GetProfiles(tuva::vector_t<tuva::string8_t>& profiles) = 0;
    // "word.word" stands for all profiles whose lowercase names contain exactly that text. Returns 1 if there
    // are no locations.
    virtual tuva::result_t GetProfileLocations(std::string_view profile, vesp::Locations& locations) = 0;
    virtual tuva::result_t Clear() = 0;
};

tuva::InterfacePtr<IProfileLocationsProvider> CreateProfileLocationsProvider(tuva::ITracer* tracer);

}  // namespace bl::vpn
