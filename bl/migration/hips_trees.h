// Editable HIPS settings, with the checks that both the repair and the merge need.
#pragma once

#include <optional>

#include "indexed_tree.h"
#include "ostrel/records/hips.h"
#include "ostrel/trace.h"

namespace bl::upgrade {

using ost::HipsApplication;
using ost::HipsResource;
using ost::HipsRule;
using ost::HipsSettings;

using ApplicationTree = IndexedTree<HipsApplication>;
using Application = ApplicationTree::Node;

class ResourceTree : public IndexedTree<HipsResource> {
public:
    using IndexedTree::IndexedTree;

    static constexpr std::uint32_t kRange = 0xF0000000;  // bits of an ID that select its range
    // Returns a free ID in the range of `base`: if possible, the one after the highest.
    std::uint32_t NextFreeResourceId(std::uint32_t base);

private:
    std::map<std::uint32_t, std::uint32_t> lastGap_;  // key: `base`
};
using Resource = ResourceTree::Node;

// Equal details have equal keys. The hash comes first, because most paths begin alike.
struct DetailsKey {
    // Returns `std::nullopt` if `details` is null or of an unknown type.
    static std::optional<DetailsKey> Of(const ost::Serializable* details);
    static DetailsKey OfPath(std::u16string_view path);
    auto operator<=>(const DetailsKey&) const = default;

    std::uint32_t hash = 0;
    ost::TypeId type{};
    std::u16string_view text1, text2;  // views into the details
    std::optional<std::uint32_t> number;
};

// Returns true if either the name or the ID is that of the group of protected applications, but not both.
bool IsFalseProtectedGroup(const Resource& resource);
bool IsEmptyGroup(const Resource& resource);

template <class... Arguments>
void TraceRepair(std::string_view format, const Arguments&... arguments) {
    std::ignore = ost_FormatString(nullptr, 400, format, arguments...);
}
// Converts an ID for "%d".
constexpr std::int32_t AsInt(std::uint64_t id) {
    return static_cast<std::int32_t>(id);
}

class HipsTrees {
public:
    explicit HipsTrees(HipsSettings taken);
    // Returns the settings with their trees. Don't use this object afterwards.
    HipsSettings Take();

    // Returns whether the rule has a resource, and everything that it refers to exists.
    bool IsValid(const HipsRule& rule) const;

    // Both functions index the trees as they are now.
    NodeIndex<DetailsKey, Resource> IndexProtectedApplications();
    NodeIndex<std::uint64_t, Application> IndexRelatedIds();

    // These return whether anything has changed.
    bool RemoveRepeatedExcludes();
    bool MakeDefaultGroupConsistent();
    bool RemoveInvalidRules();

    ResourceTree resources;
    ApplicationTree applications;
    HipsSettings settings;  // without the two trees
};

}  // namespace bl::upgrade
