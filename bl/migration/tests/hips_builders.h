// Builds small HIPS settings, and converts them to text.
#pragma once

#include <sstream>

#include "bl/migration/hips_settings.h"
#include "hips_trees.h"
#include "host/ostrel/ostrel.h"
#include "testing/logic_test.h"
#include "tuva/host/application_ids.h"

namespace bl::upgrade {

using testing::HasSubstr;

inline constexpr std::uint32_t kProtected = HipsResource::kProtectedApplications;
inline constexpr char kProtectedName[] = "VXProtected applications";

// Children without a parent ID get the ID of `parent`.
template <class Item>
Item With(Item parent, std::initializer_list<Item> children) {
    // A parent ID that is already set stays, which lets tests build misplaced nodes.
    // With(App(0x80000010), {Under(5, App(0xA)), App(0xB)}) gives 0xA the parent 5 and 0xB the
    // parent 0x80000010.
    for (const Item& child : children) {
        Item& added = parent.children.emplace_back(child);
        if (!added.parentId) added.parentId = parent.id;
    }
    return parent;
}
template <class Item>
Item Under(std::uint64_t parentId, Item item) {
    // The ID is cast to the item's own ID type, so one helper serves applications and resources. A
    // parent of 0 counts as unset and is replaced by With.
    item.parentId = static_cast<decltype(item.id)>(parentId);
    return item;
}

inline HipsApplication App(std::uint64_t id, std::string_view name = "app", std::uint64_t flags = 0) {
    HipsApplication node;
    node.id = id, node.name = ost::String(name), node.flags = flags;
    return node;
}
inline HipsApplication Related(HipsApplication node, std::initializer_list<std::uint64_t> ids) {
    // Sets the flag together with the list, and keeps the flags that the node already has.
    node.flags |= HipsApplication::kHasRelatedIds;
    node.relatedIds = ids;
    return node;
}

inline HipsResource Folder(std::uint32_t id, std::string_view name = "folder", std::uint32_t flags = 0) {
    HipsResource node;
    node.id = id, node.name = ost::String(name), node.flags = flags;
    return node;
}
template <class Details>
HipsResource Detailed(std::uint32_t id, const Details& details, std::uint32_t flags = 0) {
    HipsResource node = Folder(id, "entry", flags);
    // The node gets its own clone, so callers such as File can pass a local object.
    node.details = details.Clone();
    return node;
}
inline HipsResource File(std::uint32_t id, std::string_view path = "file", std::uint32_t flags = 0) {
    ost::HipsPathDetails details;
    details.path = ost::String(path);
    return Detailed(id, details, flags);
}
template <class Details = ost::HipsNumberDetails>
HipsResource Numbered(std::uint32_t id, std::uint32_t number, std::uint32_t flags = 0) {
    // The type of the details is a parameter, so that tests can make entries that have the same
    // number but differ in type.
    Details details;
    details.number = number;
    return Detailed(id, details, flags);
}

inline HipsRule Rule(std::uint32_t id, std::uint64_t application, std::uint32_t resource,
                     std::uint32_t resource2 = 0, std::uint32_t flags = 0) {
    HipsRule rule;
    rule.id = id, rule.applicationId = application, rule.flags = flags;
    rule.resourceId = resource, rule.resource2Id = resource2;
    return rule;
}

inline HipsSettings Hips(std::initializer_list<HipsApplication> applications,
                         std::initializer_list<HipsResource> resources = {},
                         std::initializer_list<HipsRule> rules = {}) {
    HipsSettings settings;
    // With starts from the default root, so top-level nodes get the root's ID as their parent
    // unless Under has set another.
    settings.applications = With(settings.applications, applications);
    settings.resources = With(settings.resources, resources);
    settings.rules = rules;
    return settings;
}

// Returns hexadecimal IDs, with children in parentheses: "a(b c) d".
template <class Item>
std::string Ids(const tuva::vector_t<Item>& items) {
    std::ostringstream text;
    // The position is 0 before the first item, so a space is written only between items. Rules
    // have no children and skip the recursion.
    for (const Item& item : items) {
        text << (text.tellp() ? " " : "") << std::hex << item.id;
        if constexpr (requires { item.children; })
            if (!item.children.empty()) text << "(" << Ids(item.children) << ")";
    }
    return text.str();
}
inline std::string Ids(const HipsSettings& settings) {
    // The separators are always written: empty settings give " |  | ".
    return Ids(settings.applications.children) + " | " + Ids(settings.resources.children) + " | " +
           Ids(settings.rules);
}

// Uses the first letter of a name as its ID: 0x61 for "a.exe".
struct FakeCalculator : tuva::Implements<tuva::IApplicationIdCalculator> {
    // Names with the same first letter get the same ID, so tests can provoke collisions. An empty
    // name gives 1, and "unreadable" stands for a file whose ID can't be calculated.
    tuva::result_t CalculateId(std::u16string_view name, std::uint64_t& id) override {
        if (name == u"unreadable") return tuva::eAccessDenied;
        id = name.empty() ? 1 : name.front();
        return tuva::sOk;
    }
    tuva::result_t Reset() override { return ++resets, tuva::sOk; }

    int resets = 0;
};

struct MigrationTest : vesp::LogicTest {
    MigrationTest() {
        Put<tuva::IApplicationIdCalculator>(calculator);
        ost::SetRoot(&framework.root());
    }
    // Runs before the members are destroyed, so the global root does not point to a framework that
    // is gone.
    ~MigrationTest() override { ost::SetRoot(nullptr); }

    const tuva::InterfacePtr<FakeCalculator> calculator = tuva::Make<FakeCalculator>();
    host::OstrelFramework framework{{.locator = locator.get()}};
};

}  // namespace bl::upgrade
