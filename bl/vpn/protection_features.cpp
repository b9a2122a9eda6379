/*
 * Converts between the client's texts for protection features, the enum and the enum's own names.
 * One table serves both directions between text and enum, so a feature missing from it is skipped
 * when reading and has no client text.
 */
#include "bl/vpn/protection_features.h"

#include <algorithm>

namespace vesp {
namespace {

struct FeatureName {
    std::string_view text;
    ProtectionFeature feature;
};
constexpr FeatureName kFeatures[] = {{"ad-block", ProtectionFeature::AntiBanner},
                                     {"anti-tracking", ProtectionFeature::AntiTracking}};

}  // namespace

std::string_view GetName(ProtectionFeature feature) {
    constexpr std::string_view kNames[] = {"AntiBanner", "AntiTracking"};
    return detail::NameIn(kNames, feature);
}

// Matches the exact text, including case. `feature` is written only on success, so callers must
// check the result first.
tuva::result_t FindProtectionFeature(std::string_view text, ProtectionFeature& feature) {
    const auto found = std::ranges::find(kFeatures, text, &FeatureName::text);
    if (found == std::end(kFeatures)) return tuva::eNotFound;
    feature = found->feature;
    return tuva::sOk;
}

// Unknown texts are dropped without an error, while order and duplicates are kept.
tuva::vector_t<ProtectionFeature> FindProtectionFeatures(const vpn_client_facade::Features& texts) {
    tuva::vector_t<ProtectionFeature> features;
    for (const tuva::string8_t& text : texts)
        if (ProtectionFeature feature; Succeeded(FindProtectionFeature(text, feature)))
            features.push_back(feature);
    return features;
}

// Returns an empty view for a feature that isn't in the table.
std::string_view GetClientName(ProtectionFeature feature) {
    const auto found = std::ranges::find(kFeatures, feature, &FeatureName::feature);
    return found == std::end(kFeatures) ? std::string_view() : found->text;
}

}  // namespace vesp
