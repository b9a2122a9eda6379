/*
 * Walks a registry depth first with a single path string that follows the current key, and hands
 * profiles to a callback. FindProfiles uses this walk to compare one value of each profile, read
 * through ViewOf and ValueToText, with a given text.
 */
#include "old_profiles.h"

namespace bl::upgrade {
namespace {

using ost::ValueType;

void Visit(const ost::RegistryKey& key, ost::String& path, const ProfileVisitor& visit) {
    const bool holdsProfiles = SameName(key.name, u"profiles");
    for (const ost::RegistryKey& child : key.keys) {
        // `path` must name the child during both calls below and the parent again afterwards.
        const PathStep step(path, child.name);
        Visit(child, path, visit);
        if (holdsProfiles) visit(child, path);
    }
}

}  // namespace

ValueRecord ViewOf(const ost::RegistryValue& value) {
    ValueType type = value.type;
    if (type == ValueType::String || type == ValueType::String16) type = ValueType::Wide;
    if (type == ValueType::String8) type = ValueType::Narrow;
    return {value.data.data(), type, static_cast<std::uint32_t>(value.data.size())};
}

void VisitProfiles(const ost::RegistryKey& root, const ProfileVisitor& visit) {
    ost::String path = root.name;
    Visit(root, path, visit);
}

UpgradeContext::Names FindProfiles(const ost::RegistryKey& root, std::u16string_view valueName,
                                   std::u16string_view text) {
    UpgradeContext::Names paths;
    VisitProfiles(root, [&](const ost::RegistryKey& profile, const ost::String& path) {
        const ost::RegistryValue* const value = profile.FindValue(valueName);
        // A profile without the value doesn't match, not even when `text` is empty.
        if (!value) return;
        ost::String stored;
        std::ignore = ValueToText(ViewOf(*value), stored);
        if (stored == text) paths.push_back(path);
    });
    return paths;
}

}  // namespace bl::upgrade
