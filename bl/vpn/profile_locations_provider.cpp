/*
 * Keeps one map from lowercase profile names to locations and, for some profiles, the regions they
 * came from. The general region list fills many entries at once, while a profile's own region list
 * replaces a single entry. Lookups read the same map, either by one name or by a "word.word"
 * pattern that gathers several entries. No method takes a lock, so calls must be serialized from
 * outside.
 */
#include "profile_locations_provider.h"

#include <algorithm>
#include <map>

#include "location_lists.h"
#include "tuva/expect.h"
#include "tuva/letter_case.h"

namespace bl::vpn {
namespace {

using tuva::result_t;
using tuva::text::ToLowerAscii;
using vpn_client_facade::Regions;

// The test for empty text is needed because `all_of` is true for an empty range.
bool IsWord(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
    });
}

// Splits at the first dot. "ab.cd" qualifies, but "ab" has no dot, "ab." has an empty second part,
// and "a.b.c" leaves "b.c", whose dot isn't a word character.
bool NamesFamily(std::string_view profile) {
    const std::size_t dot = profile.find('.');
    return dot != profile.npos && IsWord(profile.substr(0, dot)) && IsWord(profile.substr(dot + 1));
}

class ProfileLocationsProvider final : public tuva::Implements<IProfileLocationsProvider> {
public:
    explicit ProfileLocationsProvider(tuva::ITracer* tracer) : tracer_(tracer) {}

    result_t SetRegions(const Regions& regions) override {
        // The new entries are built aside, so an exception in the loops leaves the stored map
        // untouched.
        Profiles named;
        for (const auto& region : regions) {
            for (const auto& record : region.locations) {
                const vesp::Location location = MakeLocation(region, record);
                // A location goes into every profile it names. Names that differ only in ASCII
                // case share one entry.
                for (const auto& name : record.profiles)
                    named[ToLowerAscii(name)].locations.push_back(location);
            }
        }
        // `merge` moves over just the names that `named` lacks, so new entries win. With a and b
        // stored and b and c named, the result is the old a, the new b and c. The old b is dropped
        // together with its regions.
        named.merge(locationProfiles_);
        locationProfiles_ = std::move(named);
        Trace();
        return tuva::sOk;
    }

    result_t SetProfileRegions(std::string_view profile, const Regions& regions) override {
        // `ListLocations` runs before the map is touched, so if it throws, the old entry stays.
        locationProfiles_.insert_or_assign(ToLowerAscii(profile), Profile{ListLocations(regions), regions});
        Trace();
        return tuva::sOk;
    }

    result_t GetProfileRegions(std::string_view profile, Regions& regions) override {
        const auto it = locationProfiles_.find(ToLowerAscii(profile));
        // The first check must come first, because the second one dereferences the iterator. The
        // second fails for an entry made by `SetRegions`, which stores no regions. `regions` is
        // left alone on failure.
        if (!tuva::Expect(tracer_.get(), it != locationProfiles_.end(), "it != m_locationProfiles.end()") ||
            !TUVA_EXPECT(tracer_.get(), it->second.regions.has_value()))
            return tuva::eUnexpected;
        regions = *it->second.regions;
        return tuva::sOk;
    }

    result_t GetProfiles(tuva::vector_t<tuva::string8_t>& profiles) override {
        for (const auto& [name, profile] : locationProfiles_) profiles.push_back(name);
        return tuva::sOk;
    }

    result_t GetProfileLocations(std::string_view profile, vesp::Locations& locations) override {
        locations.clear();
        // A family gathers the locations of each matching profile in name order. "ab.cd" matches
        // both "ab.cd" and "x-ab.cd", and a location found in both is returned twice.
        if (NamesFamily(profile)) {
            for (const auto& [name, member] : locationProfiles_)
                if (name.find(profile) != name.npos)
                    locations.insert(locations.end(), member.locations.begin(), member.locations.end());
        } else if (const auto it = locationProfiles_.find(ToLowerAscii(profile));
                   it != locationProfiles_.end()) {
            locations = it->second.locations;
        }
        // An unknown profile and a known one without locations give the same result.
        return locations.empty() ? tuva::sFalse : tuva::sOk;
    }

    result_t Clear() override {
        locationProfiles_.clear();
        return tuva::sOk;
    }

private:
    struct Profile {
        vesp::Locations locations;
        std::optional<Regions> regions;  // set by `SetProfileRegions`
    };
    using Profiles = std::map<tuva::string8_t, Profile>;

    void Trace() const {
        const auto describe = [this] {
            std::string text;
            for (const auto& [name, profile] : locationProfiles_)
                text.append("\n\t\tProfile: ")
                    .append(name)
                    .append(" Locations: ")
                    .append(JoinIds(profile.locations));
            return text;
        };
        TUVA_TRACE(tracer_.get(), 700) << "Profile locations is " << describe();
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    Profiles locationProfiles_;
};

}  // namespace

tuva::InterfacePtr<IProfileLocationsProvider> CreateProfileLocationsProvider(tuva::ITracer* tracer) {
    return tuva::Make<ProfileLocationsProvider>(tracer);
}

}  // namespace bl::vpn
