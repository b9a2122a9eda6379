/*
 * Builds, loads and searches the tree of profiles, and maps a record to the part of a profile that
 * it reads or changes. The constructor makes the installed state; Load replaces it with the stored
 * tree or, if that can't be read as a whole, with what Salvage recovers profile by profile.
 * ReadPart and ChangePart test the record's type step by step, and the first match decides. For
 * configurations, ChangeConfig then copies the members selected by overrideMask.
 */
#include "profiles.h"

#include <algorithm>

#include "ostrel/records/bl_settings.h"
#include "ostrel/records/updater.h"

namespace host {

using namespace ost;
using ost::error_t;

namespace {

constexpr std::uint32_t kFirstRun = 1;  // bit of cBLSettings::InitMode

cProfileEx MakeProfile(std::u16string_view name, std::u16string_view type, bool persistent) {
    cProfileEx profile;
    profile.name = name;
    profile.type = type;
    profile.persistent = persistent;
    profile.cfg = DefaultConfig(profile.type);
    return profile;
}

// Sets the components that the updater must download.
void AddComponents(cProfileEx& product) {
    constexpr char16_t kName[] = u"components";
    // Both the constructor and Load call this, so an entry that exists is neither duplicated nor
    // overwritten.
    if (std::ranges::count(product.entries, kName, &cProfileEntry::name)) return;
    cProfileEntry& entry = product.entries.emplace_back();
    entry.name = kName;
    entry.value = u"VESP;HUXCFG";
}

bool HasName(const cProfileEx& profile, const String& name) {
    return Compare(profile.name, name, kIgnoreCase) == 0;
}

cProfileEx* FindBelow(cProfileEx& profile, const String& name) {
    if (HasName(profile, name)) return &profile;
    for (cProfileEx& child : profile.children)
        if (cProfileEx* const found = FindBelow(child, name)) return found;
    return nullptr;
}

std::optional<cProfileEx> RemoveBelow(cProfileEx& profile, const String& name) {
    // Only children are compared, so the root itself can't be removed.
    for (auto child = profile.children.begin(); child != profile.children.end(); ++child) {
        if (HasName(*child, name)) {
            // The profile is moved out before `erase` destroys its element. The loop must end
            // here, because `erase` invalidates the iterator.
            std::optional<cProfileEx> removed = std::move(*child);
            profile.children.erase(child);
            return removed;
        }
        if (auto removed = RemoveBelow(*child, name)) return removed;
    }
    return {};
}

cCfgEx ConfigTree(const cProfileEx& profile) {
    cCfgEx tree;
    std::ignore = tree.Assign(profile.cfg, false);
    tree.name = profile.name;
    for (const cProfileEx& child : profile.children) tree.children.push_back(ConfigTree(child));
    return tree;
}

error_t ChangeSettings(cCfg& config, const Serializable& wanted) {
    // A configuration without settings takes on the record's type. Otherwise the existing object
    // stays and only receives the values.
    if (!config.settings) config.settings = wanted.Clone();
    return config.settings->Assign(wanted, false);
}

void ChangeSwitchAndLevel(cCfg& config, const cCfg& wanted) {
    config.enabled = wanted.enabled;
    config.level = wanted.level;
}

error_t ChangeConfig(cCfg& config, const cCfg& wanted) {
    // This is the only step that can fail and it comes first, so an error leaves the configuration
    // unchanged. Existing settings can't be replaced by null either.
    if (wanted.overrideMask & kSettingsMember) {
        // The new object replaces the old one, so it must have the same type or a derived one.
        if (config.settings && !(wanted.settings && wanted.settings->isBasedOn(config.settings->GetTypeId())))
            return eOtherRecordType;
        config.settings = wanted.settings;
    }
    if (wanted.overrideMask & kSwitchAndLevel) ChangeSwitchAndLevel(config, wanted);
    if (wanted.overrideMask & kScheduleMember) {
        config.schedule = wanted.schedule;
        config.scheduleExtra = wanted.scheduleExtra;
    }
    if (wanted.overrideMask & kRunAsMember) config.runAs = wanted.runAs;
    if (wanted.overrideMask & kOptionsMember) config.options = wanted.options;
    if (wanted.overrideMask & kNotesMember) config.notes = wanted.notes;
    return sOk;
}

}  // namespace

cCfg DefaultConfig(const String& type) {
    cCfg config;
    config.enabled = 1;
    if (type == u"product") config.settings = std::make_unique<cBLSettings>();
    if (type == u"updater" || type == u"rollbackupdate")
        config.settings = std::make_unique<UpdaterTaskSettings>();
    if (type == u"updater") {
        config.schedule.mode = ScheduleMode::Automatic;
        config.schedule.type = 4;
        // The updater knows the vendor's servers without this entry, which tells the product that updates
        // need the Internet.
        UpdateSourceRecord& maker = config.settings.As<UpdaterTaskSettings>()->sources.emplace_back();
        maker.protocol = UpdateProtocol::Maker;
        maker.inUse = true;
    }
    return config;
}

Profiles::Profiles() : product_(MakeProfile(u"Product", u"product", true)) {
    // Load replaces the whole tree, so once stored settings have been read, their own InitMode
    // counts instead.
    product_.cfg.settings.As<cBLSettings>()->InitMode = kFirstRun;
    AddComponents(product_);
    product_.children.push_back(MakeProfile(u"Protection", u"protection", true));
    product_.children.push_back(MakeProfile(u"Updater", u"updater", false));
    product_.children.push_back(MakeProfile(u"RollbackUpdate", u"rollbackupdate", false));
}

cProfileEx* Profiles::Find(std::string_view name) {
    return FindBelow(product_, String(name));
}

std::optional<cProfileEx> Profiles::Remove(std::string_view name) {
    return RemoveBelow(product_, String(name));
}

void Profiles::Visit(cProfileEx& profile, const std::function<void(cProfileEx&)>& action) {
    action(profile);
    for (cProfileEx& child : profile.children) Visit(child, action);
}

// A damaged profile doesn't reset the others.
std::optional<cProfileEx> Profiles::Salvage(const RegistryKey& key) {
    // Works on a copy without the children, so that a damaged child can't make its parent
    // unreadable. The children are read one by one below.
    RegistryKey own = key;
    own.Delete(u"profiles");
    cProfileEx profile;
    if (Failed(ReadProfile(profile, own))) {
        // Second attempt: if only the settings were damaged, the name, type and schedule survive,
        // and the settings return to the defaults of the type. The assignment of {} discards what
        // the first attempt had filled in.
        own.Delete(u"settings");
        if (Succeeded(ReadProfile(profile = {}, own))) {
            profile.cfg.settings = DefaultConfig(profile.type).settings;
        } else if (const cProfileEx* const installed = FindBelow(product_, key.name)) {
            // Last resort: a damaged key named "Updater" becomes the installed Updater again. This
            // works because Load assigns product_ only after Salvage has returned. The children
            // are cleared, since the stored ones are appended below and would otherwise appear
            // twice.
            profile = *installed;
            profile.children.clear();
        } else {
            // The caller leaves this profile out, together with everything stored below it.
            return {};
        }
    }
    if (const RegistryKey* const children = key.Find(u"profiles"))
        for (const RegistryKey& stored : children->keys)
            if (auto child = Salvage(stored)) profile.children.push_back(std::move(*child));
    return profile;
}

bool Profiles::Load(const RegistryKey& key) {
    cProfileEx stored;
    const bool whole = Succeeded(ReadProfile(stored, key));
    product_ = whole ? std::move(stored) : Salvage(key).value();
    // A stored tree may lack this entry.
    AddComponents(product_);
    // Tasks that were running when the process ended have stopped.
    Visit(product_, [](cProfileEx& profile) {
        // -1 stands for no task, and such a profile keeps its last state. One stored with taskId 7
        // gets -1 and becomes Stopped.
        if (profile.taskId == -1) return;
        profile.taskId = -1;
        profile.state = TaskState::Stopped;
    });
    return whole;
}

error_t ReadPart(const cProfileEx& profile, Serializable& record) {
    // The tests for records with children come before the one for a single configuration, so that
    // a cCfgEx receives the whole tree.
    if (record.isBasedOn(cProfileBase::kTypeId)) return record.Assign(profile, false);
    if (record.isBasedOn(cCfgEx::kTypeId)) return record.Assign(ConfigTree(profile), false);
    if (record.isBasedOn(cCfg::kTypeId)) return record.Assign(profile.cfg, false);
    if (record.isBasedOn(cTaskSchedule::kTypeId)) return record.Assign(profile.cfg.schedule, false);
    // A record of any other type is taken as the settings, which some profiles don't have.
    return profile.cfg.settings ? record.Assign(*profile.cfg.settings, false) : eNotFound;
}

error_t ChangePart(cProfile& profile, const Serializable& record) {
    if (const auto* const whole = Cast<cProfile>(&record)) {
        // Runs before the profile's own fields are touched, so a refused configuration changes
        // nothing at all.
        if (const error_t error = ChangeConfig(profile.cfg, whole->cfg); Failed(error)) return error;
        // Any bit of profileMask selects all of these fields together, and also the switch and
        // level, even if overrideMask leaves them out. The name, children and task ID are never
        // taken from the record.
        if (whole->profileMask) {
            profile.kind = whole->kind;
            profile.persistent = whole->persistent;
            profile.temporary = whole->temporary;
            ChangeSwitchAndLevel(profile.cfg, whole->cfg);
        }
        return sOk;
    }
    if (const auto* const config = Cast<cCfg>(&record)) return ChangeConfig(profile.cfg, *config);
    // Catches profile records that aren't a cProfile. Without this line they would reach
    // ChangeSettings and be treated as settings.
    if (record.isBasedOn(cProfileBase::kTypeId)) return eNotSupported;
    if (record.isBasedOn(cTaskSchedule::kTypeId)) return profile.cfg.schedule.Assign(record, true);
    return ChangeSettings(profile.cfg, record);
}

}  // namespace host
