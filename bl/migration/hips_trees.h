// HIPS settings while they are edited, and what the repair and the merge both ask of them.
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

    static constexpr std::uint32_t kRange = 0xF0000000;  // the bits of an id that name its range
    // One above the highest id of the range. When that is the range's last one, the lowest that is free.
    std::uint32_t NextFreeResourceId(std::uint32_t base);

private:
    std::map<std::uint32_t, std::uint32_t> lastGap_;  // by base
};
using Resource = ResourceTree::Node;

// What two details have in common when they are equal. The hash comes first: paths mostly begin alike.
struct DetailsKey {
    // None without details, and for those of an unknown type.
    static std::optional<DetailsKey> Of(const ost::Serializable* details);
    static DetailsKey OfPath(std::u16string_view path);
    auto operator<=>(const DetailsKey&) const = default;

    std::uint32_t hash = 0;
    ost::TypeId type{};
    std::u16string_view text1, text2;  // into the details
    std::optional<std::uint32_t> number;
};

// Named like the group of protected applications without being it, or the other way round.
bool IsFalseProtectedGroup(const Resource& resource);
bool IsEmptyGroup(const Resource& resource);

template <class... Arguments>
void TraceRepair(std::string_view format, const Arguments&... arguments) {
    std::ignore = ost_FormatString(nullptr, 400, format, arguments...);
}
// For "%d".
constexpr std::int32_t AsInt(std::uint64_t id) {
    return static_cast<std::int32_t>(id);
}

class HipsTrees {
public:
    explicit HipsTrees(HipsSettings taken);
    // The settings with their trees again; this object is of no use afterwards.
    HipsSettings Take();

    // All that it names exists.
    bool IsValid(const HipsRule& rule) const;

    // Of the trees as they are now. Those below the group of protected applications, by their details:
    NodeIndex<DetailsKey, Resource> IndexProtectedApplications();
    // Nodes by each of their related ids:
    NodeIndex<std::uint64_t, Application> IndexRelatedIds();

    // These answer whether they have changed anything.
    bool RemoveRepeatedExcludes();
    bool MakeDefaultGroupConsistent();
    bool RemoveInvalidRules();

    ResourceTree resources;
    ApplicationTree applications;
    HipsSettings settings;  // without their trees
};

}  // namespace bl::upgrade
