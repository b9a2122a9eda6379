/*
 * Adapts user settings for parental control in a profile tree, in place. Users come from an old
 * tree: ImportOldUserNames lists their names, and CreateDefaultUserSettings gets or creates an
 * item for each. Separately, UpgradeParCtlUrlCategories extends the users' website categories, and
 * CoordinateHipsAppIds repairs the application list of "hips" and carries the changed IDs over to
 * the users' restrictions. These last two drop the outcome of their guarded work, so callers learn
 * of problems from traces at most.
 */
#include "bl/migration/parental_control.h"

#include <stdexcept>

#include "bl/migration/profile_tree.h"
#include "indexed_tree.h"
#include "tuva/exception.h"

namespace bl::upgrade {
namespace {

using ost::NamedRecord;
using ost::ParCtlUserSettings;
using tuva::ITracer;
using Categories = tuva::vector_t<std::uint32_t>;

constexpr char16_t kDefaultUser[] = u".DEFAULT";

// An empty name finds the default user in either spelling, unnamed or ".DEFAULT". Other names must
// match exactly, including case. The result still belongs to `settings`.
NamedRecord* FindUser(ost::MultiUserSettings& settings, const ost::String& name) {
    for (const ost::SerializablePtr& held : settings.users) {
        auto* const item = held.As<NamedRecord>();
        if (item && (name.empty() ? IsDefaultUser(*item) : item->name == name)) return item;
    }
    return nullptr;
}

// --- Website categories

void AppendCategoryOnce(Categories& list, std::uint32_t category) {
    if (std::ranges::find(list, category) == list.end()) list.push_back(category);
}

// Every old category stays in the result and may bring others with it: 1 gives 1 and 39, while 3
// gives just 3.
void MapOldUrlCategory(std::uint32_t old, Categories& out) {
    const auto add = [&](std::initializer_list<std::uint32_t> categories) {
        for (const std::uint32_t category : categories) AppendCategoryOnce(out, category);
    };
    switch (old) {
        case 1:
            return add({1, 39});
        case 2:
            return add({2, 22});
        case 7:
            return add({7, 27});
        // These three form one group, so any of them adds all of them. The list {9, 8} becomes {8,
        // 9, 11, 28}, without duplicates.
        case 8:
        case 9:
        case 11:
            return add({8, 9, 11, 28});
        case 10:
        case 14:
            return add({10, 14, 34});
        case 15:
            return add({15, 35});
        default:
            return add({old});
    }
}

// Builds a second list, because adding to the one being read would invalidate the loop. {1, 8}
// becomes {1, 39, 8, 9, 11, 28}. Running it again changes nothing, since the added categories map
// to themselves.
void RebuildUserUrlCategories(Categories& list) {
    Categories rebuilt;
    for (const std::uint32_t old : list) MapOldUrlCategory(old, rebuilt);
    list = std::move(rebuilt);
}

// Needs exactly the type ParCtlSettings, which the cast below relies on. An invalid user ends the
// loop with an exception, and users before it are already converted by then.
void UpgradeUsersUrlCategories(ost::Serializable& settings) {
    if (settings.GetTypeId() != ost::ParCtlSettings::kTypeId)
        throw std::invalid_argument(
            "Parental Control upgrade url categories has failed: upgrade within settings with serialization "
            "id " +
            std::to_string(static_cast<std::uint32_t>(settings.GetTypeId())) + " is not supported");
    for (const ost::SerializablePtr& held : static_cast<ost::ParCtlSettings&>(settings).users) {
        const auto* const item = held.As<NamedRecord>();
        if (!item) throw std::invalid_argument("Invalid or empty parental control user item");
        auto* const user = item->settings.As<ParCtlUserSettings>();
        if (!user) throw std::invalid_argument("Invalid or empty parental control user settings");
        RebuildUserUrlCategories(user->urlCategories);
    }
}

// --- Application restrictions

// `idMap` lacks applications whose ID isn't calculated, but `applications` contains them.
void FollowNewIds(ITracer* tracer, const ApplicationIdMap& idMap, const std::set<std::uint64_t>& applications,
                  tuva::vector_t<ost::ParCtlAppEntry>& restrictions) {
    tuva::vector_t<ost::ParCtlAppEntry> kept;
    kept.reserve(restrictions.size());
    // Each entry is looked up once, by its old ID, so exchanged IDs such as 5->9 and 9->5 don't
    // interfere. With the map {5->9} and the applications {7, 9}, the entries 5, 7, 8 become 9, 7:
    // the first is renumbered, the second kept, and the third dropped.
    for (ost::ParCtlAppEntry& entry : restrictions) {
        if (const auto found = idMap.find(entry.id); found != idMap.end()) {
            TUVA_TRACE(tracer, 700) << "Fixing app (name: " << entry.name << ") id " << entry.id << "->"
                                    << found->second;
            entry.id = found->second;
        } else if (!applications.contains(entry.id)) {
            TUVA_TRACE(tracer, 700) << "Not found entry for app id: " << entry.id << ", name: " << entry.name;
            continue;
        }
        kept.push_back(std::move(entry));
    }
    restrictions = std::move(kept);
}

void CoordinateHipsAppIdsWithParentalControl(ITracer* tracer, const ApplicationIdMap& idMap,
                                             const ost::HipsSettings& hips, ost::MultiUserSettings* parctl) {
    TUVA_TRACE(tracer, 700) << "Coordinate hips app IDs with parental control";
    if (!parctl) return;
    // Collected after the repair. Groups are left out, so an entry whose ID belongs to a group
    // alone isn't kept on that account.
    std::set<std::uint64_t> applications;
    Walk(hips.applications, [&](const ost::HipsApplication& node) {
        if (!node.IsGroup()) applications.insert(node.id);
    });
    for (const ost::SerializablePtr& held : parctl->users) {
        const auto* const item = held.As<NamedRecord>();
        // The default user and other names with a leading dot keep their restrictions as they are.
        // IsDefaultUser also covers the empty name, which the test for the dot misses.
        if (!item || IsDefaultUser(*item) || item->name.starts_with(u'.')) continue;
        if (auto* const user = item->settings.As<ParCtlUserSettings>())
            FollowNewIds(tracer, idMap, applications, user->restrictions);
    }
    TUVA_TRACE(tracer, 700) << "Coordinate hips appids with parental control OK";
}

// Restrictions are touched only if the repair succeeds and has changed something. sFalse is a
// success code too, so it needs its own test after Failed. A failed repair is traced and doesn't
// throw here.
void RepairHipsAndCoordinate(tuva::IServiceLocator& locator, ITracer* tracer, ost::HipsSettings& hips,
                             ost::MultiUserSettings* parctl) {
    ApplicationIdMap idMap;
    const tuva::result_t result = settings_helpers::RepairHipsSettings(locator, hips, idMap);
    if (Failed(result)) {
        TUVA_TRACE(tracer, 300) << "Failed to repair Hips settings, "
                                << tuva::trace::WriteHex32{Code(result)};
    } else if (result == tuva::sFalse) {
        TUVA_TRACE(tracer, 700) << "Hips settings repair didn't find any problems";
    } else {
        TUVA_TRACE(tracer, 700) << "Updating ParCtl settings after Hips settings repair";
        CoordinateHipsAppIdsWithParentalControl(tracer, idMap, hips, parctl);
        TUVA_TRACE(tracer, 700) << "Coordinate Hips app IDs with procmon done.";
    }
}

}  // namespace

// Moves the selection in `old`. SelectRelative starts from the base that SelectNode sets, so their
// order matters.
ost::error_t ImportOldUserNames(tuva::IServiceLocator& locator, const ost::String& profileName,
                                UpgradeContext& old, ost::cProfileEx& root) {
    ost::error_t error = old.SelectNode(u"profiles/" + profileName);
    if (Succeeded(error)) error = old.SelectRelative(u"settings/users");
    // A missing profile or a missing "settings/users" key means that there is nothing to import.
    // The test precedes ListChildren, so an error from listing is passed on as it is.
    if (error == ost::eNothingFound) return ost::sFalse;
    UpgradeContext::Names userNames;
    if (Succeeded(error)) error = old.ListChildren(userNames);
    return Failed(error) ? error : CreateDefaultUserSettings(locator, profileName, userNames, root);
}

// Returns sFalse if the profile doesn't exist or its settings aren't divided by user. Repeated
// names do no harm, because existing items are reused. After an error, items that were already
// added remain.
ost::error_t CreateDefaultUserSettings(tuva::IServiceLocator& locator, const ost::String& profileName,
                                       const UpgradeContext::Names& userNames, ost::cProfileEx& root) {
    const auto tracer = tuva::TryGet<ITracer>(locator);
    const ost::cProfileEx* const profile = FindProfileByName(root, ToUtf8(profileName), true);
    auto* const settings = profile ? profile->cfg.settings.As<ost::MultiUserSettings>() : nullptr;
    if (!settings) return ost::sFalse;
    for (const ost::String& name : userNames) {
        TUVA_TRACE(tracer.get(), 700)
            << "Creating default settings for user " << name << " of profile " << profileName;
        if (!GetOrCreateUserItem(*settings, name)) return ost::eUnexpected;
    }
    return ost::sOk;
}

bool IsDefaultUser(const NamedRecord& item) {
    return item.name.empty() || item.name == kDefaultUser;
}

// Returns null if the settings can't be created, or if an existing item holds another type, which
// is not replaced. Otherwise the item belongs to `settings`.
NamedRecord* GetOrCreateUserItem(ost::MultiUserSettings& settings, const ost::String& name) {
    const ost::TypeId userType = settings.GetUserSettingsType();
    if (NamedRecord* const item = FindUser(settings, name)) {
        // An existing item without settings gets newly created ones, not a copy of the default
        // user's.
        if (!item->settings && Failed(item->settings.Create(userType))) return nullptr;
        return item->settings->GetTypeId() == userType ? item : nullptr;
    }
    auto item = std::make_unique<NamedRecord>();
    item->name = name.empty() ? kDefaultUser : name;
    // The item joins the list at the very end, so a failure here leaves the users unchanged, and
    // the search for the default user below can't find the new item itself.
    if (Failed(item->settings.Create(userType))) return nullptr;
    // Settings of another type leave the new ones unchanged.
    if (const NamedRecord* const pattern = FindUser(settings, {}); pattern && pattern->settings)
        std::ignore = item->settings->Assign(*pattern->settings, true);
    return settings.users.emplace_back(std::move(item)).As<NamedRecord>();
}

void UpgradeParCtlUrlCategories(tuva::IServiceLocator& locator, ost::cProfileEx& root) {
    const auto tracer = tuva::TryGet<ITracer>(locator);
    std::ignore = tuva::Guarded(tracer.get(), [&] {
        TUVA_TRACE(tracer.get(), 700) << "Upgrade ParCtl url cats";
        // Missing settings are normal and just traced. Settings of an unexpected type make the
        // call below throw inside the guard.
        if (ost::Serializable* const settings = FindProfileSettings(locator, root, "ParCtl"))
            return UpgradeUsersUrlCategories(*settings);
        TUVA_TRACE(tracer.get(), 700) << "ParCtl settings not present";
    });
}

void CoordinateHipsAppIds(tuva::IServiceLocator& locator, ost::cProfileEx& root) {
    const auto tracer = tuva::TryGet<ITracer>(locator);
    std::ignore = tuva::Guarded(tracer.get(), [&] {
        TUVA_TRACE(tracer.get(), 700) << "Coordinate app IDs with procmon";
        ost::Serializable* const hips = FindProfileSettings(locator, root, "hips");
        if (!hips) return;
        // Only the step after the repair needs these settings, so unlike "hips" they are no reason
        // to return early.
        ost::Serializable* const parctl = FindProfileSettings(locator, root, "ParCtl");
        // The cast to HipsSettings below is valid only for this type or one derived from it.
        tuva::Check(hips->isBasedOn(ost::HipsSettings::kTypeId));
        RepairHipsAndCoordinate(locator, tracer.get(), static_cast<ost::HipsSettings&>(*hips),
                                ost::Cast<ost::MultiUserSettings>(parctl));
    });
}

}  // namespace bl::upgrade
