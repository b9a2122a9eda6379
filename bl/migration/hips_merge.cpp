// Merges the user's HIPS settings into those that a new version ships. The shipped ones are the target, which
// takes over the user's changes step by step.
#include "hips_merge.h"

#include <set>

#include "bl/migration/hips_settings.h"
#include "ostrel/registry.h"
#include "tuva/exception.h"
#include "tuva/host/environment.h"
#include "tuva/paths.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/os_info.h"

namespace bl::upgrade {
namespace {

using ost::kHipsUserPrefix;
using tuva::trace::TraceStream;

// Each node names its parent, so even a flat list can describe a tree of any depth. Much deeper ones couldn't
// be stored.
constexpr int kDeepest = 64;

// Bit n is set if the system with index n has the privilege.
std::uint32_t SystemsWithPrivilege(std::uint32_t privilege) {
    // The bits follow GetHipsOsIndex: six groups of systems with three architecture columns each,
    // so indexes run from 0 to 17. For example, 0xFFF covers indexes 0 to 11, and 0x9249 covers 0,
    // 3, 6, 9, 12 and 15, which is column 0 of each group.
    static const struct {
        std::uint32_t systems;
        std::initializer_list<std::uint32_t> privileges;
    } kTable[] = {
        {0x3FFFF, {0x01, 0x05, 0x06, 0x08, 0x0A, 0x0F, 0x10, 0x11, 0x12, 0x18, 0x19, 0x1C, 0x1E, 0x2D}},
        {0x3FFC9, {0x02, 0x04, 0x09, 0x16}},
        {0x9FFF, {0x03, 0x0B, 0x0E, 0x22, 0x2B}},
        {0x9249,
         {0x07, 0x0C, 0x0D, 0x13, 0x17, 0x1B, 0x1D, 0x20, 0x21, 0x23, 0x24, 0x25, 0x26, 0x27, 0x28, 0x29,
          0x2A}},
        {0xFFF, {0x1A}},
        {0x1B6DB, {0x32, 0x34}},
        {0, {0x14}},
    };
    for (const auto& [systems, privileges] : kTable)
        if (std::ranges::count(privileges, privilege)) return systems;
    // A privilege that isn't listed counts as present on no system, so
    // MergeStep_ValidateResourcesByOs removes it everywhere. A new privilege therefore needs an
    // entry in the table.
    return 0;
}

// The protected applications group doesn't count as built in, whatever its flags. The merge
// therefore copies the user's whole group over the shipped one instead of comparing the entries.
bool IsBuiltIn(const HipsResource& resource) {
    return !(resource.id & kHipsUserPrefix) && !(resource.flags & HipsResource::kUserCreated) &&
           resource.id != HipsResource::kProtectedApplications;
}

// One user-prefixed ID among the rule and its two resources is enough. A prefixed application ID
// counts only without kCalculated. Such rules survive the merge even if the new version changes or
// drops them.
bool IsUserRule(const HipsRule& rule) {
    return (rule.flags & HipsRule::kChangedByUser) ||
           ((rule.id | rule.resourceId | rule.resource2Id) & kHipsUserPrefix) ||
           ((rule.applicationId & kHipsUserPrefix) && !(rule.applicationId & HipsApplication::kCalculated));
}

template <class Item>
bool IsRoot(const Item& item) {
    // A root record names itself as its parent. Both IDs are tested because an ordinary top node
    // also has kRoot as its parent.
    return item.id == Item::kRoot && item.parentId == Item::kRoot;
}

// Searches all levels, so a group that holds nothing but empty groups gives false.
bool HoldsApplication(const HipsApplication& group) {
    return std::ranges::any_of(group.children, [](const HipsApplication& child) {
        return !child.IsGroup() || HoldsApplication(child);
    });
}

// Adds the item and its branch to its parent, and removes the node with the same ID. Returns null and changes
// nothing if the parent is missing, or would be removed with that node.
template <class Item>
typename IndexedTree<Item>::Node* Replace(IndexedTree<Item>& tree, const Item& item) {
    using Node = typename IndexedTree<Item>::Node;
    Node *const parent = tree.Find(item.parentId), *const old = tree.Find(item.id);
    if (!parent) return nullptr;
    // Suppose node 9 lies below node 7 and the new item 7 names 9 as its parent. Removing the old
    // 7 would take 9 with it, so the item is refused before anything changes.
    for (const Node* above = parent; above->parent; above = above->parent)
        if (above == old) return nullptr;

    // The old node goes first, so that its ID is free for the new one. Its whole branch goes with
    // it, and only the children that come with `item` are there afterwards.
    if (old) tree.Remove(*old);
    Node& added = tree.Add(*parent, item);
    // Walk doesn't visit the node it starts from, so that one is checked separately. A branch that
    // is too deep makes the whole merge fail, not just this item.
    const auto checkDepth = [](const Node& node) { tuva::Check(node.depth <= kDeepest); };
    checkDepth(added);
    Walk(added, checkDepth);
    return &added;
}

// Gives the settings their own output operator, which prints only the general values and leaves
// out the trees and rules.
struct General {
    const HipsSettings& settings;
};
TraceStream& operator<<(TraceStream& out, General general) {
    const HipsSettings& s = general.settings;
    return out << "\nm_AnalyzeTimeOut: " << s.m_AnalyzeTimeOut << "\nm_DefaultGr: " << s.m_DefaultGr
               << "\nm_DevicesState: " << s.m_DevicesState << "\nm_FileAndRegState: " << s.m_FileAndRegState
               << "\nm_nFlags: " << s.m_nFlags << "\nm_PermissionsState: " << s.m_PermissionsState
               << "\nm_uncategorizedGroupId: " << s.m_uncategorizedGroupId
               << "\nm_videoCamAccessControlMode: " << s.m_videoCamAccessControlMode
               << "\nm_videoCamControlled: " << s.m_videoCamControlled
               << "\nm_audioAccessControlMode: " << s.m_audioAccessControlMode
               << "\nm_audioControlled: " << s.m_audioControlled;
}

// Holds the shipped settings as trees while the steps change them. Merge moves the result out at
// the end, so an object serves for one merge only.
class HipsMergeContext {
public:
    HipsMergeContext(const HipsMergeEnvironment& environment, HipsSettings target)
        : environment_(environment), target_(std::move(target)) {
        IndexNamesBelow(applications_.root());
    }

    // The order matters. Resources must be merged before the steps that filter them, so that
    // entries taken from the user are filtered, too. Network paths are marked once the user's
    // applications are in. The consistency pass comes last because it drops rules that the earlier
    // steps may have left invalid.
    HipsSettings Merge(const HipsSettings& current) {
        MergeStep_CommonSettings(current);
        MergeStep_Resources(current);
        if (environment_.validateByOs) MergeStep_ValidateResourcesByOs();
        MergeStep_Applications(current);
        MergeStep_NetworkApplications();
        MergeStep_RemoveUserPrefixedProtectedApps();
        MergeStep_CommonRules(current);
        hips_merge::MakeConsistent(target_);
        return target_.Take();
    }

private:
    tuva::ITracer* tracer() const { return environment_.tracer; }

    void MergeStep_CommonSettings(const HipsSettings& current) {
        using S = HipsSettings;
        // Bits 4 to 8 come from the user, the others from the new version. For example, target
        // 0x10F and current 0x033 give 0x00F | 0x030 = 0x03F.
        constexpr std::uint32_t kUserChoices = 0x1F0;
        HipsSettings& target = target_.settings;
        TUVA_TRACE(tracer(), 600) << "Current:" << General{current};
        TUVA_TRACE(tracer(), 600) << "Update:" << General{target};

        for (const auto member :
             {&S::m_FileAndRegState, &S::m_DevicesState, &S::m_PermissionsState, &S::m_AnalyzeTimeOut,
              &S::value1, &S::value2, &S::value3, &S::value4, &S::value5, &S::value6})
            target.*member = current.*member;
        target.m_DefaultGr = current.m_DefaultGr;
        target.m_uncategorizedGroupId = current.m_uncategorizedGroupId;
        target.m_nFlags =
            (static_cast<std::uint32_t>(target.m_nFlags) & ~kUserChoices) | (current.m_nFlags & kUserChoices);
        // Mode 0 is replaced by 2, and the control value is then cleared. So mode 0 with control 1
        // becomes 2 and 0, while mode 1 with control 1 is kept as it is.
        for (const auto& [mode, controlled] :
             {std::pair(&S::m_videoCamAccessControlMode, &S::m_videoCamControlled),
              std::pair(&S::m_audioAccessControlMode, &S::m_audioControlled)}) {
            target.*mode = current.*mode ? current.*mode : 2;
            target.*controlled = current.*mode ? current.*controlled : 0;
        }
        TUVA_TRACE(tracer(), 600) << "Result:" << General{target};
    }

    // --- Resources

    void MergeStep_Resources(const HipsSettings& current) {
        const HipsResource* oldWebServices = nullptr;
        Walk(current.resources, [&](const HipsResource& resource) {
            // Noted before the built-in test, so that it is found whichever way the node is
            // handled below.
            if (resource.id == HipsResource::kWebServices) oldWebServices = &resource;
            if (!IsBuiltIn(resource)) {
                TUVA_TRACE(tracer(), 600) << "Force add user resource, id: " << resource.id;
                // This copies the whole branch, so the children must be skipped. Visiting them
                // would add them a second time.
                AddResource(resource);
                return Children::Skip;
            }
            // Only switching off is carried over. If the user has the resource enabled, the
            // shipped flag stays, even if that one is off.
            if (!(resource.flags & HipsResource::kEnabled))
                if (Resource* const shipped = resources_.Find(resource.id))
                    shipped->flags &= ~HipsResource::kEnabled;
            return Children::Visit;
        });

        if (current.resources.children.empty()) {
            TUVA_TRACE(tracer(), 700) << "MergeStep_Resources(): the first start";
            return;
        }
        TUVA_TRACE(tracer(), 700) << "MergeStep_Resources(): not the first start";
        // Looked up only after the walk, which may have replaced nodes of the target tree.
        const Resource* const newWebServices = resources_.Find(HipsResource::kWebServices);
        if (newWebServices && oldWebServices) {
            TUVA_TRACE(tracer(), 700) << "MergeStep_Resources(): override new web serv by old";
            // The user's branch replaces the shipped one completely. If either side lacks it,
            // nothing is replaced and the two pointers are traced.
            AddResource(*oldWebServices);
        } else {
            TUVA_TRACE(tracer(), 500) << "MergeStep_Resources(): pNewWebServ=" << newWebServices
                                      << ", pOldWebServ=" << oldWebServices;
        }
    }

    void AddResource(const HipsResource& resource) {
        if (IsRoot(resource)) {
            // A root record can't be added as a node, so its values go into the existing root.
            // Flags are copied only for resources; the application root keeps the shipped ones.
            TakeOverRoot(resources_, resource).flags = resource.flags;
        } else if (Resource* const added = Replace(resources_, resource); added && added->depth > 1) {
            // The parent takes on the kind and the enabled state of its new child, so a group that
            // was switched off earlier in the walk is switched on again by an enabled user
            // resource. Depth 1 is left out because the parent is then the tree's root. A resource
            // whose parent is missing in the target is dropped.
            added->parent->flags |= resource.flags & (HipsResource::kKind | HipsResource::kEnabled);
        }
    }

    template <class Item>
    static Item& TakeOverRoot(IndexedTree<Item>& tree, const Item& item) {
        auto& root = tree.root();
        // The ID must be changed through the tree, which looks nodes up by it. The other fields
        // can be set directly.
        if (root.id != item.id) tree.SetId(root, item.id);
        root.parentId = item.parentId;
        root.name = item.name;
        return root;
    }

    void MergeStep_ValidateResourcesByOs() {
        Resource* const privileges = resources_.Find(HipsResource::kPrivileges);
        if (!privileges) return;
        // The index is at most 17, so the shift fits into 32 bits.
        const std::uint32_t system = 1u << GetHipsOsIndex(environment_);
        RemoveResourcesBelow(*privileges, [&](const Resource& resource) {
            if ((resource.flags & HipsResource::kKind) != HipsResource::kPrivilegeKind || !resource.details)
                return false;
            const auto details = DetailsKey::Of(resource.details.get());
            // A privilege stays only if its number can be read and the table lists it for this
            // system. Unreadable details therefore lead to removal.
            if (details && details->number && (SystemsWithPrivilege(*details->number) & system)) return false;
            TUVA_TRACE(tracer(), 600)
                << "MergeStep_ValidateResourcesByOs() del priv: " << resource.name << ", id: " << resource.id;
            return true;
        });
    }

    void RemoveResourcesBelow(Resource& group, const auto& isUnwanted) {
        // Nodes are collected first, so the tree doesn't change during the walk. The walk also
        // goes on below an unwanted node, so the list can hold both a node and its descendant.
        std::vector<Resource*> unwanted;
        Walk(group, [&](Resource& resource) {
            if (isUnwanted(resource)) unwanted.push_back(&resource);
        });
        for (Resource* const resource : unwanted) resources_.Remove(*resource);
    }

    // --- Applications

    void MergeStep_Applications(const HipsSettings& current) {
        // IDs of applications that aren't taken over. Nodes related to them are removed after the
        // walk.
        std::vector<std::uint64_t> skipped;
        Walk(current.applications, [&](const HipsApplication& node) {
            // The user's own entries are taken with their whole branch, even if the target has a
            // node with the same ID, which is then replaced.
            if (node.flags & HipsApplication::kUserEntry) {
                AddApplication("Force add user application", node);
                return Children::Skip;
            }
            if (node.IsGroup()) {
                // If the group exists, its children are visited, so that single missing
                // applications can still be added. A missing group is copied as a whole, but only
                // if it holds an application at some level.
                if (HasGroup(node.name) || !HoldsApplication(node)) return Children::Visit;
                AddApplication("Application group added", node);
                return Children::Skip;
            }
            if (node.name.find(u"cmd.exe \"") != node.name.npos) {
                Trace("Application skipped", node);
                skipped.push_back(node.id);
            } else if (const Application* const shipped = applications_.Find(node.id)) {
                // The shipped node wins over the user's one with the same ID; nothing is copied
                // from the latter.
                Trace("Application exist", *shipped);
            } else {
                AddApplication("Application added", node);
            }
            return Children::Visit;
        });

        // Built only now, so that it covers the applications added above. Take hands out one
        // holder at a time until none is left for the ID, which ends the loop.
        auto related = target_.IndexRelatedIds();
        for (const std::uint64_t id : skipped)
            while (Application* const holder = related.Take(id)) applications_.Remove(*holder);
    }

    void Trace(const char* what, const HipsApplication& node) const {
        TUVA_TRACE(tracer(), 600) << what << ", name: " << node.name << ", id: " << node.id
                                  << ", flags: " << node.flags;
    }

    void AddApplication(const char* why, const HipsApplication& node) {
        Trace(why, node);
        if (IsRoot(node)) {
            TakeOverRoot(applications_, node);
        } else if (Application* const added = Replace(applications_, node)) {
            // The index must follow each addition, or HasGroup would miss groups added earlier in
            // the same walk. IndexNamesBelow leaves out the node it is given, so that one is added
            // here.
            names_.Add(added->name, *added);
            IndexNamesBelow(*added);
        }
    }

    void IndexNamesBelow(Application& parent) {
        Walk(parent, [this](Application& node) { names_.Add(node.name, node); });
    }

    // Checks only the first node with this name. Groups below an application don't count.
    bool HasGroup(const ost::String& name) {
        // The root isn't in `names_`, so its name is compared separately. From a group that was
        // found, the loop climbs through its parents until it meets a root record or an
        // application.
        Application& root = applications_.root();
        const Application* node = root.name == name ? &root : names_.Find(name);
        while (node && node->IsGroup() && !IsRoot(*node)) node = node->parent;
        // Null means that the name is unknown or that no root record was met on the way up. An
        // application here means that the group lies below it. All these cases count as no group.
        return node && node->IsGroup();
    }

    // --- Protected applications

    Resource* FindProtectedApplications() {
        Resource* const group = resources_.Find(HipsResource::kProtectedApplications);
        if (!group) TUVA_TRACE(tracer(), 600) << "Can't find protected applications resource node";
        return group;
    }

    void TraceUnprotected(const char* what, const Resource& entry) const {
        TUVA_TRACE(tracer(), 700) << "Remove " << what << " from protected resources: id=" << entry.id
                                  << ", parentId=" << entry.parentId << ", name=" << entry.name;
    }

    void MergeStep_NetworkApplications() {
        // Without the protected group the step does nothing at all, so network flags aren't set
        // either.
        if (!FindProtectedApplications()) return;
        auto entries = target_.IndexProtectedApplications();
        std::vector<Resource*> unwanted;
        Walk(applications_.root(), [&](Application& node) {
            // Only names that start with two backslashes qualify: \\server\tools\a.exe is marked,
            // C:\tools\a.exe isn't. Applications already flagged are passed over, along with their
            // protected entries.
            if (node.IsGroup() || (node.flags & HipsApplication::kNetwork) || !node.name.starts_with(u"\\\\"))
                return;
            TUVA_TRACE(tracer(), 700)
                << "Mark application as network: id=" << node.id << ", path=" << node.name;
            node.flags |= HipsApplication::kNetwork;
            // The flag is set whether or not there is a protected entry for this path. Entries are
            // matched by path, not by ID.
            if (Resource* const entry = entries.Find(DetailsKey::OfPath(node.name))) {
                TraceUnprotected("application", *entry);
                unwanted.push_back(entry);
            }
        });
        for (Resource* const entry : unwanted) resources_.Remove(*entry);
    }

    // MergeStep_Resources has copied the user's protected group by now, so this also reaches the
    // entries that came with it.
    void MergeStep_RemoveUserPrefixedProtectedApps() {
        Resource* const group = FindProtectedApplications();
        if (!group) return;
        RemoveResourcesBelow(*group, [this](const Resource& entry) {
            if (!(entry.id & kHipsUserPrefix)) return false;
            TraceUnprotected("application with HIPS_USER_PREFIX", entry);
            return true;
        });
    }

    // --- Rules keep the user's order

    void MergeStep_CommonRules(const HipsSettings& current) {
        // Starting from the user's list keeps its order. With user rules 3, 1, 2 and shipped rules
        // 1, 2, 4, where only 2 was changed by the user, the result is 1 as shipped, 2 as the user
        // left it, and 4 at the end; 3 is dropped.
        tuva::vector_t<HipsRule> work = current.rules;
        std::map<std::uint32_t, std::size_t> positions;
        // Indexes are stored because push_back below may move the elements, which would break
        // pointers. For a repeated ID, emplace keeps the first position.
        for (std::size_t i = 0; i < work.size(); ++i) positions.emplace(work[i].id, i);

        std::set<std::uint32_t> shippedIds;
        for (const HipsRule& shipped : target_.settings.rules) {
            shippedIds.insert(shipped.id);
            if (const auto position = positions.find(shipped.id); position == positions.end()) {
                TUVA_TRACE(tracer(), 700)
                    << "MergeStep_CommonRules(): add new VX rule with ID=" << shipped.id;
                work.push_back(shipped);
            } else if (HipsRule& rule = work[position->second]; !IsUserRule(rule)) {
                rule = shipped;
            }
        }

        const auto isObsolete = [&](const HipsRule& rule) {
            return !shippedIds.contains(rule.id) && !IsUserRule(rule);
        };
        // This loop only traces. The rules are removed by erase_if afterwards with the same test.
        for (const HipsRule& rule : work | std::views::reverse) {
            if (!isObsolete(rule)) continue;
            TUVA_TRACE(tracer(), 700) << "MergeStep_CommonRules(): remove old rule with ID=" << rule.id
                                      << " as it is not in new rules; type=" << rule.type;
        }
        std::erase_if(work, isObsolete);
        target_.settings.rules = std::move(work);
    }

    const HipsMergeEnvironment environment_;
    // Must be declared before the two references below, which are bound to its trees.
    HipsTrees target_;
    ResourceTree& resources_ = target_.resources;
    ApplicationTree& applications_ = target_.applications;
    // The keys are views of strings, so a node's name must not change while it is indexed.
    NodeIndex<std::u16string_view, Application> names_;  // all nodes but the root, whose name may change
};

// A missing file and a failed read both end in nullopt, and the caller then leaves the user's
// settings alone.
std::optional<HipsSettings> LoadUpdatedSettings(tuva::IServiceLocator& locator, tuva::ITracer* tracer) try {
    tuva::string16_t path;
    tuva::Check(tuva::Get<tuva::IEnvironment>(locator)->ExpandEnvironmentVars(u"%Bases%", path));
    tuva::filesystem::PathAppend(path, u"hipsdb7.xml");
    if (tuva::filesystem::IsExists(path) != tuva::sOk) {
        TUVA_TRACE(tracer, 300) << "LoadUpdatedSettings(), file '" << path << "' not found.";
        return std::nullopt;
    }
    ost::Blob bytes;
    tuva::Check(tuva::filesystem::LoadFileContents(path, bytes, UINT32_MAX));
    ost::RegistryKey registry;
    tuva::Check(Succeeded(OpenRegistry(bytes, registry)));
    // Other registries would be read as empty settings, and merging into those would delete user rules.
    tuva::Check(registry.Find(u"resources") != nullptr);
    HipsSettings shipped;
    tuva::Check(Succeeded(ReadRecord(shipped, registry)));
    // Repairs the shipped data first, so that the merge starts from consistent trees.
    settings_helpers::MakeConsistent(shipped);
    return shipped;
} catch (const std::exception&) {
    return std::nullopt;
}

}  // namespace

// The result is a group start plus an architecture column. Version 6.1 on x64 gives 9 + 1 = 10,
// and 10.0 on x64 gives 15 + 1 = 16. Changing the numbering means changing the masks in
// SystemsWithPrivilege, too.
std::uint32_t GetHipsOsIndex(const HipsMergeEnvironment& environment) {
    using namespace tuva::sys_info;
    OsInfo os;
    tuva::Check(GetOsInfo(os));
    TUVA_TRACE(environment.tracer, 800)
        << "Detected OS: " << os.major << "." << os.minor << "." << os.build << ", " << os.architecture;

    const std::uint32_t column = os.architecture == kArm64                             ? 2
                                 : os.architecture == kX64 || os.architecture == kIa64 ? 1
                                                                                       : 0;
    if (os.major == 5 && (os.minor == 1 || os.minor == 2)) return column;
    // Takes every version without a group of its own, newer or older, so 5.0 also lands here.
    if (os.major != 6 || os.minor > 3) return 15 + column;
    // Version 6.0 has two groups: 3 without a service pack and 6 with one.
    if (os.minor == 0) return (os.servicePackMajor ? 6 : 3) + column;
    return (os.minor == 1 ? 9 : 12) + column;
}

tuva::result_t UpdateHipsSettings(const HipsMergeEnvironment& environment, const HipsSettings& current,
                                  HipsSettings& target) {
    // `target` is moved into the context, so after a failure its content must not be used.
    return tuva::Guarded(environment.tracer,
                         [&] { target = HipsMergeContext(environment, std::move(target)).Merge(current); });
}

bool MergeHipsSettings(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                       ost::Serializable& current) try {
    using tuva::trace::WriteHex32;
    TUVA_TRACE(tracer, 700) << "Merging Hips settings...";
    std::optional<HipsSettings> target = LoadUpdatedSettings(locator, tracer);
    if (!target) return false;
    // Must be copied before the merge, which replaces `rules` with the combined list.
    target->shippedRules = target->rules;

    const auto* const settings = ost::Cast<HipsSettings>(&current);
    // Settings of another type fail here; the handler below turns that into false.
    tuva::Check(settings != nullptr);
    const tuva::result_t result = UpdateHipsSettings({tracer, true}, *settings, *target);
    if (Failed(result)) {
        TUVA_TRACE(tracer, 300) << "UpdateHipsSettings failed, err = " << WriteHex32{Code(result)};
        return false;
    }
    // The only write to `current`. Failures before this point leave the user's settings as they
    // were.
    const ost::error_t error = current.Assign(*target, true);
    TUVA_TRACE(tracer, 700) << "Merging Hips settings done, ost_err = " << WriteHex32{Code(error)};
    return Succeeded(error);
} catch (...) {
    std::ignore = tuva::handle_current_exception(tracer);
    return false;
}

}  // namespace bl::upgrade
