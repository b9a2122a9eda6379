// Cleans up after the merge, which checks only the top nodes of the user's branches for conflicts.
#include "hips_merge.h"

namespace bl::upgrade::hips_merge {
namespace {

// Children of the root may name any parent.
template <class Node>
bool IsMisplaced(const Node& node) {
    return node.depth > 1 && node.parentId != node.parent->id;
}

// Removes all nodes with a repeated ID, even if only one is left after misplaced nodes are removed.
void MakeAppConsistent(ApplicationTree& applications) {
    std::map<std::uint64_t, Application*> originals;  // first node of a repeated ID
    Walk(applications.root(), [&](const Application& node) {
        if (Application* const original = applications.Find(node.id); original != &node)
            originals.emplace(node.id, original);
    });

    Walk(applications.root(), [&](Application& node) {
        const auto original = originals.find(node.id);
        if (IsMisplaced(node)) {
            TraceRepair(
                "bl\tMakeChildAppConsistent: wrong parent refrence (%S), delete all brunch of app (%I64X)",
                node.name, node.id);
        } else if (original != originals.end() && original->second != &node) {
            TraceRepair(
                "bl\tMakeConsistent: duplicate application (%S)(id = %I64X, flags = %08X), need delete",
                node.name, node.id, static_cast<std::uint32_t>(node.flags));
        } else {
            return Children::Visit;
        }
        applications.Remove(node);
        return Children::Skip;
    });

    for (const auto& [id, original] : originals) {
        if (original->removed) continue;
        TraceRepair("bl\tMakeAppConsistent: delete app (%I64X)", id);
        applications.Remove(*original);
    }
}

class ResourceChecker {
public:
    explicit ResourceChecker(HipsTrees& target) : target_(target), resources_(target.resources) {
        for (HipsRule& rule : target.settings.rules) rules_.emplace(rule.id, &rule);
    }

    void Run() {
        Walk(resources_.root(), [this](Resource& resource) {
            if (Passes(resource)) return Children::Visit;
            resources_.Remove(resource);
            return Children::Skip;
        });
        for (const auto& [id, original] : originals_) {
            TraceRepair("bl\tMakeResConsistent: delete res (%I64X)", id);
            resources_.Remove(*original);
        }
    }

private:
    bool Passes(Resource& resource) {
        if (IsMisplaced(resource)) {
            TraceRepair(
                "bl\tMakeChildResConsistent: wrong parent refrence (%S), delete all brunch of app (%I64X)",
                resource.name, resource.id);
        } else if (!MakeUnique(resource)) {
            TraceRepair("bl\tMakeResConsistent: delete duplicate resource: (%d)", AsInt(resource.id));
        } else if (IsFalseProtectedGroup(resource)) {
            TraceRepair("bl\tMakeResConsistent: delete resource: %S (%d)", resource.name, AsInt(resource.id));
        } else if (IsEmptyGroup(resource)) {
            TraceRepair("bl\tMakeChildResourceConsistent: remove '%S'", resource.name);
        } else {
            return true;
        }
        return false;
    }

    // Gives the resource a new ID if its own is taken. Returns false if a valid rule has that ID, too: then
    // the rule and both resources are removed.
    bool MakeUnique(Resource& resource) {
        Resource* const original = resources_.Find(resource.id);
        if (original == &resource) return true;
        const auto rule = rules_.lower_bound(resource.id);
        if (rule == rules_.end() || rule->first != resource.id || !target_.IsValid(*rule->second)) {
            resources_.SetId(resource, resources_.NextFreeResourceId(ost::kHipsUserPrefix));
            return true;
        }
        rule->second->resourceId = 0;  // invalidates the rule, which is removed later
        rules_.erase(rule);
        originals_.emplace(resource.id, original);
        return false;
    }

    HipsTrees& target_;
    ResourceTree& resources_;
    std::multimap<std::uint32_t, HipsRule*> rules_;
    std::map<std::uint32_t, Resource*> originals_;
};

void MakeResConsistent(HipsTrees& target) {
    ResourceChecker(target).Run();
    target.RemoveRepeatedExcludes();
}

}  // namespace

void MakeConsistent(HipsTrees& target) {
    MakeAppConsistent(target.applications);
    MakeResConsistent(target);
    target.MakeDefaultGroupConsistent();
    target.RemoveInvalidRules();
}

}  // namespace bl::upgrade::hips_merge
