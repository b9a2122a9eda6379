/*
 * Fills a store with regions whose locations name profiles, then reads the locations of a profile
 * back as joined ids. A profile can also get regions of its own, which take precedence until new
 * general regions name that profile. The tests cover the name matching and which lists survive a
 * replacement or a failed one.
 */
#include "profile_locations_provider.h"

#include <gmock/gmock.h>

#include "location_lists.h"
#include "tuva/exception.h"

namespace bl::vpn {
namespace {

using tuva::sOk;
using vpn_client_facade::Regions;

struct ProfileLocationsTest : testing::Test {
    ProfileLocationsTest() {
        tuva::Check(store->SetRegions(
            {{"US", {{"1", "A", 0, {"Streaming", "streaming", "abc.def"}}, {"2", "B", 0, {"abc.def.ghi"}}}},
             {"DE", {{"3", "C", 0, {"xABC.def", "a.b.c", "a-b.c"}}}}}));
    }
    std::string Of(std::string_view profile) {
        // Starts with a stale entry to show that the list is replaced even if nothing matches;
        // sFalse has to go with an empty result.
        vesp::Locations locations = {{"stale"}};
        const tuva::result_t result = store->GetProfileLocations(profile, locations);
        EXPECT_EQ(result, locations.empty() ? tuva::sFalse : sOk);
        return JoinIds(locations);
    }

    const tuva::InterfacePtr<IProfileLocationsProvider> store = CreateProfileLocationsProvider(nullptr);
};

TEST_F(ProfileLocationsTest, MatchesSeveralProfilesOnlyByWordDotWord) {
    // A profile of the form word.word is searched for, as spelt, inside the lowercased names:
    // "abc.def" is found in "abc.def.ghi" and "xABC.def", "ABC.def" nowhere. Other profiles must
    // equal a whole name, ignoring case. A location is listed once per matching name, hence us_A
    // twice.
    const std::pair<std::string, std::string> kCases[] = {
        {"STREAMING", "us_A;us_A"}, {"stream", " None"}, {"abc.def", "us_A;us_B;de_C"},
        {"ABC.def", " None"},       {"A.B.C", "de_C"},   {"A-B.c", "de_C"},
        {"abc.", " None"},          {".def", " None"},   {std::string(1'000'000, 'a') + ".b", " None"},
    };
    for (const auto& [profile, expected] : kCases) EXPECT_EQ(Of(profile), expected) << profile.substr(0, 20);
}

TEST_F(ProfileLocationsTest, ReplacesOnlyProfilesThatNewRegionsName) {
    Regions regions;
    EXPECT_EQ(store->GetProfileRegions("Torrent", regions), tuva::eUnexpected);
    for (const char* name : {"Streaming", "Torrent"})
        ASSERT_EQ(store->SetProfileRegions(name, {{"FR", {{"4", "D"}}}}), sOk);
    EXPECT_EQ(Of("streaming"), "fr_D");

    ASSERT_EQ(store->SetRegions({{"NL", {{"5", "E", 0, {"STREAMING"}}}}}), sOk);
    EXPECT_EQ(Of("streaming"), "nl_E");
    EXPECT_EQ(store->GetProfileRegions("Streaming", regions), tuva::eUnexpected);
    // Torrent keeps its own regions because the new ones don't name it.
    ASSERT_EQ(store->GetProfileRegions("TORRENT", regions), sOk);
    EXPECT_EQ(regions.at(0).code, "FR");

    // The city isn't valid UTF-8. The exception must leave the earlier regions in place.
    EXPECT_ANY_THROW(std::ignore = store->SetProfileRegions("Torrent", {{"FR", {{"4", "\xFF"}}}}));
    EXPECT_EQ(Of("Torrent"), "fr_D");
}

}  // namespace
}  // namespace bl::vpn
