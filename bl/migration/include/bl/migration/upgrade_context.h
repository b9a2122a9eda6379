// Old settings and the product's live profiles, seen as the same kind of tree: a node is selected, and the
// other operations work on it. Codes are those of the older framework. One thread uses a context.
//
// In paths ',', '/' and '\' separate, an empty name ends them, and one of more than 255 units is 0x80000046.
#pragma once

#include <memory>
#include <set>

#include "bl/migration/copy_rules.h"
#include "ostrel/registry.h"
#include "tuva/service_locator.h"

namespace bl::upgrade {

// Somebody else's value. With the types String, String16 and String8 `data` points to an ost::String, a
// tuva::string16_t or a tuva::string8_t, with all others to `size` bytes.
struct ValueRecord {
    const void* data = nullptr;
    ost::ValueType type = ost::ValueType::None;
    std::uint32_t size = 0;
};

// Of the types Narrow, Wide, String and String16; others give 0x8000005D and leave `text` as it is.
ost::error_t ValueToText(const ValueRecord& value, ost::String& text);

// What a context doesn't do answers 0x80000043. Without a selection the answer is 0x8000004C, that of
// ListChildren 0x800000C2.
class UpgradeContext {
public:
    using error_t = ost::error_t;
    using Names = std::vector<ost::String>;
    using Records = std::vector<ost::SerializablePtr>;

    UpgradeContext() = default;
    UpgradeContext(const UpgradeContext&) = delete;
    UpgradeContext& operator=(const UpgradeContext&) = delete;
    virtual ~UpgradeContext() = default;

    // 18 for "18.0", 213 for "21.3", 21013 for "21.13"; 0 when the settings don't say.
    virtual error_t GetVersionCode(std::uint32_t& /*code*/) { return ost::eNotImplemented; }

    // The first chain of these names anywhere in the tree, without regard to case. Its end becomes the base.
    virtual error_t SelectNode(std::u16string_view /*path*/) { return ost::eNotImplemented; }
    // From the base, by exact names.
    virtual error_t SelectRelative(std::u16string_view /*path*/) { return ost::eNotImplemented; }

    // What was read lasts until the next value is read.
    virtual error_t GetValue(ValueRecord&, std::u16string_view /*name*/) { return ost::eNotImplemented; }
    virtual error_t GetRootValue(ValueRecord&, std::u16string_view /*name*/) { return ost::eNotImplemented; }
    virtual error_t SetValue(const ValueRecord&, std::u16string_view /*name*/) {
        return ost::eNotImplemented;
    }
    virtual error_t DeleteValue(std::u16string_view /*name*/) { return ost::eNotImplemented; }

    // The target gets the values and keys of the selected key in place of its own.
    virtual error_t ExportSelected(ost::RegistryKey& /*target*/) { return ost::eNotImplemented; }
    virtual error_t DeserializeObject(ost::SerializablePtr&, ost::TypeId) { return ost::eNotImplemented; }
    virtual error_t CopyFrom(UpgradeContext& /*source*/) { return ost::eNotImplemented; }
    // Throws for a rule without a path, and for a malformed wildcard.
    virtual error_t ApplyFilter(const CopyRuleList&) { return ost::eNotImplemented; }
    virtual error_t CreateKey(std::u16string_view /*relativePath*/) { return ost::eNotImplemented; }
    // One record for each child or element. `pointerElements`: they are those of a vector of held records.
    virtual error_t DeserializeChildren(Records&, ost::TypeId, bool /*pointerElements*/) {
        return ost::eNotImplemented;
    }
    virtual error_t SerializeObject(const ost::Serializable&, ost::TypeId,
                                    std::u16string_view /*childName*/) {
        return ost::eNotImplemented;
    }
    virtual error_t DeleteKey(std::u16string_view /*childName*/) { return ost::eNotImplemented; }

    // Moves the profiles to where they are below the node that is selected in the template. Changes the
    // selections of both.
    virtual error_t RearrangeProfiles(UpgradeContext& /*pattern*/) { return ost::eNotImplemented; }
    virtual error_t ListChildren(Names&) { return ost::eNotImplemented; }
    // Adds to the names. A profile is any child of a key "profiles".
    virtual error_t CollectProfileNames(std::set<ost::String>&) { return ost::eNotImplemented; }
    // Selects the key that the moved one has left.
    virtual error_t MoveKey(std::u16string_view /*from*/, std::u16string_view /*to*/) {
        return ost::eNotImplemented;
    }
    // Adds to the paths, a profile after those that it holds.
    virtual error_t FindProfilesByType(std::u16string_view /*type*/, Names& /*paths*/) {
        return ost::eNotImplemented;
    }
    virtual const char* GetTypeName() const = 0;

    // Of the selected node, from the root: "Product\profiles". A copy, so that it can be selected again.
    ost::String currentPath() const { return currentPath_; }

protected:
    ost::String currentPath_, basePath_;
};

// The tree of an old registry, with its key "Product" as the root. A failure leaves `out` as it is.
ost::error_t CreateRegContext(tuva::IServiceLocator& locator, std::span<const std::uint8_t> bytes,
                              std::shared_ptr<UpgradeContext>& out);
// The tree of a live profile, which it reads and changes in place. While it is used, nobody else may add,
// remove or replace profiles and held records there.
ost::error_t CreateProfileContext(tuva::IServiceLocator& locator, std::shared_ptr<UpgradeContext>& out,
                                  ost::cProfileEx* profile);

}  // namespace bl::upgrade
