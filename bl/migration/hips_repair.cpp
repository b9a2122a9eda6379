// Repairs HIPS settings, and gives their applications new IDs. The merge has its own rules for conflicts
// (hips_merge_consistency.cpp).
#include <set>

#include "bl/migration/hips_settings.h"
#include "hips_trees.h"
#include "tuva/exception.h"
#include "tuva/host/application_ids.h"

namespace bl::upgrade::settings_helpers {
namespace {

// Levels 0 to 2 pick a name from the array; 3 and everything above get VXAppUntrusted.
// FindGroupIdByTrustLevel(1) therefore looks for VXAppRestrictedLow.
std::u16string_view GetTrustGroupName(std::size_t level) {
    constexpr std::u16string_view kNames[] = {u"VXAppTrusted", u"VXAppRestrictedLow", u"VXAppRestrictedHi"};
    return level < std::size(kNames) ? kNames[level] : u"VXAppUntrusted";
}

// Deletes applications with everything that depends on them, except their rules: RemoveInvalidRules deletes
// those at the end.
class ApplicationDeleter {
public:
    // The three indexes describe the trees at construction and aren't rebuilt after later
    // deletions.
    explicit ApplicationDeleter(HipsTrees& hips)
        : hips_(hips), protected_(hips.IndexProtectedApplications()), related_(hips.IndexRelatedIds()) {
        const auto index = [this](Application& node) {
            if (node.IsGroup()) groups_.Add(node.name, node);
        };
        // Walk starts below the node that it is given, so the root needs a call of its own.
        index(hips.applications.root());
        Walk(hips.applications.root(), index);
    }

    // Deletes all nodes with this ID. Avoids recursion, because related IDs can form long chains and cycles.
    void DeleteApplication(std::uint64_t id) {
        TraceRepair("bl\tMakeAppConsistent: delete app (%I64X)", id);
        Doom(id);
        // Counts with an index because DoomDependants appends to `doomed_` while the loop runs,
        // which can invalidate iterators. The loop ends when no node brings in a new ID.
        for (std::size_t i = 0; i < doomed_.size(); ++i) DoomDependants(*doomed_[i]);
        // Nodes are removed only after the search is complete, since DoomDependants still reads
        // their children, flags and names.
        for (Application* const node : doomed_) hips_.applications.Remove(*node);
        // If one of the two settings names a deleted group and no node with that ID is left, it
        // moves to VXAppRestrictedLow, or to 1 if no group has that name. This needs removed nodes
        // to stay readable.
        for (const Application* const node : doomed_)
            for (std::uint64_t* const group :
                 {&hips_.settings.m_DefaultGr, &hips_.settings.m_uncategorizedGroupId})
                if (node->IsGroup() && *group == node->id && !hips_.applications.Find(*group))
                    *group = FindGroupIdByTrustLevel(1);
        doomed_.clear();
    }

private:
    void Doom(std::uint64_t id) {
        // `doomedIds_` isn't cleared between calls of DeleteApplication, so each ID is handled
        // once per deleter, and cycles end here.
        if (!doomedIds_.insert(id).second) return;
        // The root has no parent and is spared, even if it shares the ID.
        for (Application* const node : hips_.applications.FindAll(id))
            if (node->parent) doomed_.push_back(node);
    }

    // Groups pull in their children. Applications without kHasRelatedIds pull in the applications
    // that list their ID, and take along the protected resource whose path equals their name. If
    // application 5 goes and another one has 5 in `relatedIds`, that one goes too.
    void DoomDependants(const Application& node) {
        if (node.IsGroup()) {
            for (const Application& child : node.children) Doom(child.id);
        } else if (!(node.flags & HipsApplication::kHasRelatedIds)) {
            while (const Application* const holder = related_.Take(node.id)) Doom(holder->id);
            if (Resource* const entry = FindResourceByDetails(DetailsKey::OfPath(node.name)))
                hips_.resources.Remove(*entry);
        }
    }

    Resource* FindResourceByDetails(const DetailsKey& details) { return protected_.Find(details); }

    std::uint64_t FindGroupIdByTrustLevel(std::size_t level) {
        const Application* const group = groups_.Find(GetTrustGroupName(level));
        return group ? group->id : 1;
    }

    HipsTrees& hips_;
    NodeIndex<DetailsKey, Resource> protected_;
    NodeIndex<std::uint64_t, Application> related_;
    NodeIndex<std::u16string_view, Application> groups_;
    std::vector<Application*> doomed_;
    std::set<std::uint64_t> doomedIds_;
};

// --- Repair steps; true means that something has changed

void MakeChildAppConsistent(Application& root, std::vector<std::uint64_t>& misplaced) {
    Walk(root, [&](const Application& node) {
        if (node.parentId == node.parent->id) return Children::Visit;
        TraceRepair(
            "bl\tMakeChildAppConsistent: wrong parent refrence (%S), delete all brunch of app (%I64X)",
            node.name, node.id);
        misplaced.push_back(node.id);
        return Children::Skip;
    });
}

bool MakeAppConsistent(HipsTrees& hips) {
    ApplicationDeleter deleter(hips);
    std::vector<std::uint64_t> misplaced, duplicates;
    MakeChildAppConsistent(hips.applications.root(), misplaced);
    for (const std::uint64_t id : misplaced) deleter.DeleteApplication(id);

    // Runs after the misplaced nodes are gone, so that they don't count as duplicates. With the
    // IDs 5, 7, 5, the second 5 is recorded, and DeleteApplication(5) removes both nodes.
    std::set<std::uint64_t> seen;
    Walk(hips.applications.root(), [&](const Application& node) {
        if (seen.insert(node.id).second) return;
        TraceRepair("bl\tMakeConsistent: duplicate application (%S)(id = %I64X, flags = %08X), need delete",
                    node.name, node.id, static_cast<std::uint32_t>(node.flags));
        duplicates.push_back(node.id);
    });
    for (const std::uint64_t id : duplicates) deleter.DeleteApplication(id);
    return !misplaced.empty() || !duplicates.empty();
}

bool MakeChildResourceConsistent(ResourceTree& resources) {
    bool changed = false;
    // The visitor decides whether children are visited, so it sees a group before them. A group
    // that loses its last child in this walk therefore stays.
    Walk(resources.root(), [&](Resource& resource) {
        if (!IsEmptyGroup(resource)) return Children::Visit;
        TraceRepair("bl\tMakeChildResourceConsistent: remove '%S'", resource.name);
        resources.Remove(resource);
        changed = true;
        return Children::Skip;
    });
    return changed;
}

bool MakeProtectedAppsConsistent(ResourceTree& resources) {
    std::vector<Resource*> doomed;
    Walk(resources.root(), [&](Resource& resource) {
        if (!IsFalseProtectedGroup(resource)) return;
        TraceRepair("bl\tMakeResConsistent: delete resource: %S (%d)", resource.name, AsInt(resource.id));
        doomed.push_back(&resource);
    });
    for (Resource* const resource : doomed) resources.Remove(*resource);
    return !doomed.empty();
}

// A rule whose `resourceId` is a repeated ID is ambiguous: all resources with that ID are deleted, and later
// the rule.
bool MakeResConsistent(HipsTrees& hips) {
    ResourceTree& resources = hips.resources;
    // `named` takes only rules that are valid now, so a rule that RemoveInvalidRules will delete
    // anyway doesn't make an ID ambiguous.
    std::set<std::uint32_t> named, seen, ambiguous;
    for (const HipsRule& rule : hips.settings.rules)
        if (hips.IsValid(rule)) named.insert(rule.resourceId);

    bool changed = false;
    Walk(resources.root(), [&](Resource& resource) {
        if (seen.insert(resource.id).second) return;
        changed = true;
        if (named.contains(resource.id)) {
            ambiguous.insert(resource.id);
        } else {
            // The top four bits are kept: a repeated 0x20000005 becomes 0x20000008 if 0x20000007
            // is the highest ID in its range. The new ID is free in the whole tree, so it can't
            // clash with a resource that the walk has yet to reach.
            resources.SetId(resource, resources.NextFreeResourceId(resource.id & ResourceTree::kRange));
        }
    });
    for (const std::uint32_t id : ambiguous) {
        const auto found = resources.FindAll(id);
        // Loops over a copy, because Remove takes entries out of the index that is being read.
        for (Resource* const resource : std::vector(found.begin(), found.end())) {
            // A resource can lie below another one with the same ID, and be gone with it already.
            if (!resource->parent || resource->removed) continue;
            TraceRepair("bl\tMakeResConsistent: delete resource: (%d)", AsInt(id));
            resources.Remove(*resource);
        }
    }
    return changed;
}

// An exclude without details makes the whole repair fail, unless MakeChildResourceConsistent has
// already removed it as an empty group.
bool MakeExcludesConsistent(HipsTrees& hips) {
    if (const Resource* const group = hips.resources.Find(HipsResource::kExcludes))
        for (const Resource& exclude : group->children) tuva::Check(static_cast<bool>(exclude.details));
    return hips.RemoveRepeatedExcludes();
}

// Applications come first, because deleting them can also remove protected resources and leave
// their groups empty. Rules come last, because they are checked against what remains. `|=` runs
// each step, whereas `||` would stop after the first change.
bool MakeConsistent(HipsTrees& hips) {
    bool changed = MakeAppConsistent(hips);
    changed |= MakeChildResourceConsistent(hips.resources);
    changed |= MakeProtectedAppsConsistent(hips.resources);
    changed |= MakeResConsistent(hips);
    changed |= MakeExcludesConsistent(hips);
    changed |= hips.MakeDefaultGroupConsistent();
    changed |= hips.RemoveInvalidRules();
    return changed;
}

// --- New IDs

bool HasFixedId(const HipsApplication& node) {
    return !node.IsGroup() && (node.flags & HipsApplication::kFixedId);
}

bool HasCalculatedId(const HipsApplication& node) {
    return !node.IsGroup() && !(node.flags & (HipsApplication::kFixedId | HipsApplication::kHasRelatedIds));
}

std::uint64_t CalculateId(tuva::IApplicationIdCalculator& calculator, const HipsApplication& application) {
    std::uint64_t id = 0;
    tuva::Check(calculator.CalculateId(application.name, id));
    return id;
}

bool AreIdsCurrent(tuva::IApplicationIdCalculator& calculator, const HipsSettings& settings) {
    bool current = true;
    Walk(settings.applications, [&](const HipsApplication& node) {
        // Testing `current` first avoids further calculations after a mismatch, although the walk
        // goes on.
        if (current && HasCalculatedId(node)) current = CalculateId(calculator, node) == node.id;
    });
    return current;
}

// A related ID can refer to an application that the walk reaches later, so the map is completed
// before any reference is updated. Applications that get the same new ID become duplicates, which
// MakeAppConsistent then deletes.
ApplicationIdMap RecalculateIds(tuva::IApplicationIdCalculator& calculator, HipsSettings& settings) {
    ApplicationIdMap idMap;
    Walk(settings.applications, [&](HipsApplication& node) {
        if (!HasCalculatedId(node)) return;
        const std::uint64_t old = std::exchange(node.id, CalculateId(calculator, node));
        idMap[old] = node.id;
        // Otherwise, the children would be deleted as misplaced.
        for (HipsApplication& child : node.children)
            if (child.parentId == old) child.parentId = node.id;
    });
    // Looks an ID up once and doesn't follow chains: if 5 becomes 7 and 7 becomes 9, the list {5,
    // 7} turns into {7, 9}. IDs missing from the map stay as they are.
    const auto follow = [&](std::uint64_t& id) {
        if (const auto found = idMap.find(id); found != idMap.end()) id = found->second;
    };
    Walk(settings.applications, [&](HipsApplication& node) {
        if ((node.flags & HipsApplication::kHasRelatedIds) && !HasFixedId(node))
            std::ranges::for_each(node.relatedIds, follow);
    });
    for (HipsRule& rule : settings.rules)
        if (rule.applicationId) follow(rule.applicationId);  // 0 means "any", even if an application had ID 0
    return idMap;
}

}  // namespace

// Works on a copy and assigns it at the end, so an exception leaves `settings` as it was.
bool MakeConsistent(HipsSettings& settings) {
    HipsTrees copy(settings);
    const bool changed = MakeConsistent(copy);
    settings = copy.Take();
    return changed;
}

tuva::result_t RepairHipsSettings(tuva::IServiceLocator& locator, HipsSettings& settings,
                                  ApplicationIdMap& idMap) try {
    tuva::InterfacePtr<tuva::IApplicationIdCalculator> calculator;
    tuva::Check(tuva::GetInterfaceNoThrow(locator, calculator));
    // Returns here even if the settings are inconsistent in other ways.
    if (AreIdsCurrent(*calculator, settings)) return tuva::sFalse;
    tuva::Check(calculator->Reset());

    HipsSettings copy = settings;
    // The map is complete before the repair, so it can still contain applications that
    // MakeConsistent deletes.
    ApplicationIdMap newIds = RecalculateIds(*calculator, copy);
    HipsTrees trees(std::move(copy));
    MakeConsistent(trees);
    settings = trees.Take();
    idMap = std::move(newIds);
    return tuva::sOk;
} catch (...) {
    return tuva::handle_current_exception(&locator);
}

}  // namespace bl::upgrade::settings_helpers
