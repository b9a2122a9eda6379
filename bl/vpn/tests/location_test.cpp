/*
 * Checks how a region and a city become a location id: the region is lowercased, spaces and
 * hyphens turn into underscores, apostrophes vanish, and some accented letters lose their accents
 * while others stay.
 */
#include "bl/vpn/location.h"

#include <gtest/gtest.h>

#include "bl/vpn/location_id.h"
#include "tuva/exception.h"

namespace vesp {
namespace {

// The region id is the part before the underscore, or the whole text without one.
static_assert(product_platform::GetRegionId("us_east") == "us" &&
              product_platform::GetRegionId("de") == "de");

TEST(LocationTest, MakesIdsFromRegionAndCity) {
    struct {
        const char *region, *city, *id;
    } const kCases[] = {{"", "Paris", ""},
                        {"DE", "", "de"},
                        {"DE", "Frankfurt am Main", "de_Frankfurt_am_Main"},
                        {"ca", "Saint-Jean d'Acre", "ca_Saint_Jean_dAcre"},
                        {"MX", "M\xC3\xA9rida \xC3\xA1\xC3\xAD\xC3\xB3", "mx_Merida_ai\xC3\xB3"}};
    for (const auto& [region, city, id] : kCases) EXPECT_EQ(MakeLocationId(region, city), id);
    // The byte 0xFF can't occur in UTF-8.
    EXPECT_THROW(MakeLocationId("DE", "\xFF"), tuva::Exception);
}

}  // namespace
}  // namespace vesp
