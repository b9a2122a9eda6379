// Shows old settings and a copy of the product's profiles as the same kind of tree: a node is selected, and
// most operations work on it. Result codes are those of the older framework. Not thread-safe.
//
// In paths, ',', '/', and '\' are separators, and an empty name ends the path. Names over 255 units return
// 0x80000046.
#pragma once

#include <memory>
#include <set>

#include "bl/migration/copy_rules.h"
#include "ostrel/registry.h"
#include "tuva/service_locator.h"

namespace bl::upgrade {

// Refers to a value without owning it. `data` points to an ost::String, tuva::string16_t, or tuva::string8_t
// for the types String, String16, and String8, and otherwise to `size` bytes.
struct ValueRecord {
    const void* data = nullptr;
    ost::ValueType type = ost::ValueType::None;
    std::uint32_t size = 0;
};

// Returns 0x8000005D for types other than Narrow, Wide, String, and String16, and leaves `text` unchanged.
ost::error_t ValueToText(const ValueRecord& value, ost::String& text);

// Unsupported operations return 0x80000043. Most others return 0x8000004C or 0x800000C2 if no node is
// selected.
class UpgradeContext {
public:
    using error_t = ost::error_t;
    using Names = std::vector<ost::String>;
    using Records = std::vector<ost::SerializablePtr>;

    UpgradeContext() = default;
    UpgradeContext(const UpgradeContext&) = delete;
    UpgradeContext& operator=(const UpgradeContext&) = delete;
    virtual ~UpgradeContext() = default;

    // Returns 18 for "18.0", 213 for "21.3", 21013 for "21.13", and 0 without a version.
    virtual error_t GetVersionCode(std::uint32_t& /*code*/) { return ost::eNotImplemented; }

    // Selects the first match of the path anywhere in the tree, ignoring case. This node becomes the base.
    virtual error_t SelectNode(std::u16string_view /*path*/) { return ost::eNotImplemented; }
    // Selects a node by exact names from the base.
    virtual error_t SelectRelative(std::u16string_view /*path*/) { return ost::eNotImplemented; }

    // The result is valid until the next value is read or the tree is changed.
    virtual error_t GetValue(ValueRecord&, std::u16string_view /*name*/) { return ost::eNotImplemented; }
    virtual error_t GetRootValue(ValueRecord&, std::u16string_view /*name*/) { return ost::eNotImplemented; }
    virtual error_t SetValue(const ValueRecord&, std::u16string_view /*name*/) {
        return ost::eNotImplemented;
    }
    virtual error_t DeleteValue(std::u16string_view /*name*/) { return ost::eNotImplemented; }

    // Replaces the target's values and keys with those of the selected key.
    virtual error_t ExportSelected(ost::RegistryKey& /*target*/) { return ost::eNotImplemented; }
    virtual error_t DeserializeObject(ost::SerializablePtr&, ost::TypeId) { return ost::eNotImplemented; }
    virtual error_t CopyFrom(UpgradeContext& /*source*/) { return ost::eNotImplemented; }
    // Throws if a rule has no path, or a malformed wildcard.
    virtual error_t ApplyFilter(const CopyRuleList&) { return ost::eNotImplemented; }
    virtual error_t CreateKey(std::u16string_view /*relativePath*/) { return ost::eNotImplemented; }
    // Returns one record for each child or element. `pointerElements` must be true for vectors of held
    // records.
    virtual error_t DeserializeChildren(Records&, ost::TypeId, bool /*pointerElements*/) {
        return ost::eNotImplemented;
    }
    virtual error_t SerializeObject(const ost::Serializable&, ost::TypeId,
                                    std::u16string_view /*childName*/) {
        return ost::eNotImplemented;
    }
    virtual error_t DeleteKey(std::u16string_view /*childName*/) { return ost::eNotImplemented; }

    // Arranges the profiles like those below the selected node of `pattern`. Changes the selections of both
    // trees.
    virtual error_t RearrangeProfiles(UpgradeContext& /*pattern*/) { return ost::eNotImplemented; }
    virtual error_t ListChildren(Names&) { return ost::eNotImplemented; }
    // Adds the names of all profiles: the children of keys named "profiles".
    virtual error_t CollectProfileNames(std::set<ost::String>&) { return ost::eNotImplemented; }
    // Moves a key, and selects its old parent.
    virtual error_t MoveKey(std::u16string_view /*from*/, std::u16string_view /*to*/) {
        return ost::eNotImplemented;
    }
    // Adds the paths of all profiles of this type, nested ones first.
    virtual error_t FindProfilesByType(std::u16string_view /*type*/, Names& /*paths*/) {
        return ost::eNotImplemented;
    }
    virtual const char* GetTypeName() const = 0;

    // Returns the selected node's path from the root: "Product\profiles". A copy, so it can be passed to
    // SelectNode.
    ost::String currentPath() const { return currentPath_; }

protected:
    ost::String currentPath_, basePath_;
};

// Creates the tree of an old registry, with its key "Product" as the root. Leaves `out` unchanged on failure.
ost::error_t CreateRegContext(tuva::IServiceLocator& locator, std::span<const std::uint8_t> bytes,
                              std::shared_ptr<UpgradeContext>& out);
// Creates the tree of a profile record, which it reads and changes in place. Meanwhile, no other code may
// add, remove, or replace profiles and held records there.
ost::error_t CreateProfileContext(tuva::IServiceLocator& locator, std::shared_ptr<UpgradeContext>& out,
                                  ost::cProfileEx* profile);

}  // namespace bl::upgrade
