/*
 * Wraps HIPS settings in two trees that can be searched by ID, and supplies checks and clean-ups
 * for them. The constructor takes resources and applications out of the settings, callers edit the
 * trees, and Take puts them back. DetailsKey turns the details of a resource into a comparable
 * value, which serves to find protected applications by path and to spot repeated excludes. Rules
 * stay in the settings and are checked against the trees, so RemoveInvalidRules belongs after
 * other deletions.
 */
#include "hips_trees.h"

#include <cstring>
#include <set>

namespace bl::upgrade {
namespace {

std::uint32_t MurmurHash2(std::span<const std::byte> bytes) {
    constexpr std::uint32_t kSeed = 0xC70F6907, kMultiplier = 0x5BD1E995;
    std::uint32_t hash = kSeed ^ static_cast<std::uint32_t>(bytes.size());
    // memcpy is used because the bytes needn't be aligned. "abc" in UTF-16 has 6 bytes: one word
    // is read here, and the last 2 bytes go into `rest`, which starts at 0 so that its unused
    // bytes are defined.
    for (std::uint32_t word; bytes.size() >= sizeof(word); bytes = bytes.subspan(sizeof(word))) {
        std::memcpy(&word, bytes.data(), sizeof(word));
        word *= kMultiplier;
        hash = (hash * kMultiplier) ^ ((word ^ (word >> 24)) * kMultiplier);
    }
    if (std::uint32_t rest = 0; !bytes.empty()) {
        std::memcpy(&rest, bytes.data(), bytes.size());
        hash = (hash ^ rest) * kMultiplier;
    }
    hash = (hash ^ (hash >> 13)) * kMultiplier;
    return hash ^ (hash >> 15);
}

std::uint32_t HashOf(std::u16string_view text) {
    // Hashes the code units as they are, so paths that differ only in case get different keys.
    return MurmurHash2(std::as_bytes(std::span(text)));
}

template <class Details>
std::optional<std::uint32_t> NumberOf(const ost::Serializable* details) {
    const auto* const numbered = ost::Cast<Details>(details);
    return numbered ? std::optional(numbered->number) : std::nullopt;
}

}  // namespace

std::uint32_t ResourceTree::NextFreeResourceId(std::uint32_t base) {
    // For the base 0x20000000, the range ends at 0x2FFFFFFF. If it holds no ID yet, the base
    // itself is returned.
    const std::uint32_t last = base | ~kRange;
    const auto above = index_.upper_bound(last);
    if (above == index_.begin() || std::prev(above)->first < base) return base;
    if (const std::uint32_t highest = std::prev(above)->first; highest != last) return highest + 1;
    // Reached only if the last ID of the range is taken. The search resumes where the previous one
    // for this base stopped, and passes over 0, which IsValid treats as no resource.
    std::uint32_t& gap = lastGap_.try_emplace(base, base).first->second;
    while (gap == 0 || Find(gap)) ++gap;
    return gap;
}

DetailsKey DetailsKey::OfPath(std::u16string_view path) {
    // The key only views `path`, so that text has to outlive it.
    return {HashOf(path), ost::HipsPathDetails::kTypeId, path};
}

std::optional<DetailsKey> DetailsKey::Of(const ost::Serializable* details) {
    if (const auto* const path = ost::Cast<ost::HipsPathDetails>(details)) return OfPath(path->path);
    if (const auto* const texts = ost::Cast<ost::HipsFlaggedTextsDetails>(details)) {
        const std::uint32_t hashes[] = {HashOf(texts->text1), HashOf(texts->text2)};
        return DetailsKey{MurmurHash2(std::as_bytes(std::span(hashes))), texts->GetTypeId(), texts->text1,
                          texts->text2};
    }
    // A hash of 0 doesn't make different texts equal, because the comparison goes on to the type
    // and both texts.
    if (const auto* const texts = ost::Cast<ost::HipsTextsDetails>(details))
        return DetailsKey{0, texts->GetTypeId(), texts->text1, texts->text2};
    for (const auto number :
         {NumberOf<ost::HipsNumberDetails>(details), NumberOf<ost::HipsNumberDetails2>(details),
          NumberOf<ost::HipsNumberDetails3>(details)})
        if (number) return DetailsKey{.type = details->GetTypeId(), .number = number};
    return std::nullopt;
}

bool IsFalseProtectedGroup(const Resource& resource) {
    return (resource.name == u"VXProtected applications") !=
           (resource.id == HipsResource::kProtectedApplications);
}

bool IsEmptyGroup(const Resource& resource) {
    return resource.children.empty() && !resource.details && !(resource.flags & HipsResource::kUserCreated) &&
           resource.name != u"VXIPRanges" && resource.id != 0;
}

// Members are initialized in the order of their declaration. Both trees must come before
// `settings`, or `taken` would be moved away before they were taken out.
HipsTrees::HipsTrees(HipsSettings taken)
    : resources(std::exchange(taken.resources, {})),
      applications(std::exchange(taken.applications, {})),
      settings(std::move(taken)) {}

HipsSettings HipsTrees::Take() {
    settings.resources = resources.Take();
    settings.applications = applications.Take();
    return std::move(settings);
}

bool HipsTrees::IsValid(const HipsRule& rule) const {
    // 0 is allowed for the application and the second resource, but a rule with `resourceId` 0 is
    // invalid.
    return (!rule.applicationId || applications.Find(rule.applicationId)) &&
           (rule.resourceId && resources.Find(rule.resourceId)) &&
           (!rule.resource2Id || resources.Find(rule.resource2Id));
}

NodeIndex<DetailsKey, Resource> HipsTrees::IndexProtectedApplications() {
    NodeIndex<DetailsKey, Resource> index;
    if (Resource* const group = resources.Find(HipsResource::kProtectedApplications))
        Walk(*group, [&](Resource& resource) {
            if (const auto key = DetailsKey::Of(resource.details.get())) index.Add(*key, resource);
        });
    return index;
}

NodeIndex<std::uint64_t, Application> HipsTrees::IndexRelatedIds() {
    NodeIndex<std::uint64_t, Application> index;
    Walk(applications.root(), [&](Application& node) {
        // An application with the related IDs 5 and 7 is filed under both.
        if (node.flags & HipsApplication::kHasRelatedIds)
            for (const std::uint64_t id : node.relatedIds) index.Add(id, node);
    });
    return index;
}

// Keeps excludes that can't be compared.
bool HipsTrees::RemoveRepeatedExcludes() {
    Resource* const group = resources.Find(HipsResource::kExcludes);
    if (!group) return false;
    const std::size_t count = group->children.size();
    std::set<DetailsKey> seen;
    Walk(*group, [&](Resource& exclude) {
        // The first of several equal excludes stays. `seen` keeps only keys of excludes that
        // remain, so the text they view isn't removed.
        if (const auto key = DetailsKey::Of(exclude.details.get()); key && !seen.insert(*key).second) {
            TraceRepair("bl\tMakeExcludesConsistent: delete resource: %S (%d)", exclude.name,
                        AsInt(exclude.id));
            resources.Remove(exclude);
        }
        return Children::Skip;
    });
    return group->children.size() != count;
}

bool HipsTrees::MakeDefaultGroupConsistent() {
    std::uint64_t& group = settings.m_DefaultGr;
    // Values up to 3 pass without a lookup, including the 1 that is set below. A larger value must
    // be a group ID that exists in the tree.
    if (group <= 3 || (HipsApplication::IsGroupId(group) && applications.Find(group))) return false;
    TraceRepair("bl\tMakeConsistent: Resetting DefaultGr due to it has a wrong value (%d)", AsInt(group));
    group = 1;
    return true;
}

bool HipsTrees::RemoveInvalidRules() {
    return std::erase_if(settings.rules, [this](const HipsRule& rule) { return !IsValid(rule); }) != 0;
}

}  // namespace bl::upgrade
