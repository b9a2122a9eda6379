#include "bl/migration/profile_tree.h"

#include "ostrel/records/bl_settings.h"
#include "ostrel/records/scan.h"
#include "ostrel/root.h"
#include "tuva/text.h"
#include "tuva/trace.h"

namespace bl::upgrade {
namespace {

using ost::cProfileEx;
using ost::ITaskManager;
using tuva::ITracer;
using tuva::trace::hex;
using tuva::trace::WriteHex32;

bool Matches(const cProfileEx& profile, const ost::String& name) {
    return name.empty() || Compare(profile.name, name, ost::kIgnoreCase) == 0;
}

cProfileEx* FindBelow(cProfileEx& parent, const ost::String& name) {
    for (cProfileEx& child : parent.children)
        if (Matches(child, name)) return &child;
    for (cProfileEx& child : parent.children)
        if (cProfileEx* const found = FindBelow(child, name)) return found;
    return nullptr;
}

void CreatePlaceholder(ITracer* tracer, cProfileEx& root, const std::string& name) {
    TUVA_TRACE(tracer, 700) << "Found for unchanged settings for " << name;
    cProfileEx* const profile = FindProfileByName(root, name, true);
    auto* const settings = profile ? profile->cfg.settings.As<ost::ScanSettings>() : nullptr;
    if (!settings) {
        TUVA_TRACE(tracer, 500) << "No profile in current settings";
        return;
    }
    if (settings->ForUnchangedObjects) return;
    try {
        settings->ForUnchangedObjects = settings->options.Clone();
        TUVA_TRACE(tracer, 700) << "Created placeholder for unchanged settings for " << name;
    } catch (const std::bad_alloc&) {
        TUVA_TRACE(tracer, 300) << "Failed to init ForUnchangedObjects: "
                                << WriteHex32{Code(ost::eOutOfMemory)};
    }
}

void SetProfilePart(ITracer* tracer, ITaskManager& tasks, const cProfileEx& profile,
                    const ost::Serializable& part, const char* title) {
    const ost::error_t error =
        tasks.SetProfileInfo(ToUtf8(profile.name), part, nullptr, ITaskManager::kStoreLater);
    if (Succeeded(error)) return;
    TUVA_TRACE(tracer, 300) << "Failed to set " << title << " for '" << profile.name << "', err = 0x" << hex
                            << Code(error);
}

bool HasGuiSettings() {
    std::u16string controller = u"%GuiController%";
    ost::Root* const root = ost::GetRoot();
    return root && Succeeded(root->ExpandPath(controller)) &&
           (tuva::text::LeadingNumber<std::uint32_t>(controller) & 0x10);
}

// An imported file must not weaken the password protection, or change settings that users can't choose.
void TakeProtected(ost::cBLSettingsBase& settings, const ost::cBLSettings& live) {
    settings.selfProtection = live.selfProtection;
    settings.selfProtectionOff = live.selfProtectionOff;
    settings.ipmUiStatFlushing = live.ipmUiStatFlushing;
    settings.sendUpdaterErrorCodes = live.sendUpdaterErrorCodes;
    settings.value148 = live.value148;
    settings.value224 = live.value224;
    settings.value228 = live.value228;
    settings.value232 = live.value232;
    settings.value236 = live.value236;
    settings.passwordProtection.protectedAreas = live.passwordProtection.protectedAreas;
    settings.passwordProtection.aclRules = live.passwordProtection.aclRules;
    settings.passwordProtection.accounts = live.passwordProtection.accounts;
}

void TakePassword(ost::PasswordProtectionSettings& settings, const ost::PasswordProtectionSettings& live) {
    settings.passwordHash = live.passwordHash;
    settings.passwordSalt = live.passwordSalt;
    settings.login = live.login;
}

void AddMissingGroups(ost::SettingsFlagTable& table, const ost::SettingsFlagTable& live) {
    std::set<std::uint32_t> known;
    for (const ost::SettingsFlagGroup& group : table.groups) known.insert(group.groupId);
    for (const ost::SettingsFlagGroup& group : live.groups)
        if (known.insert(group.groupId).second) table.groups.push_back(group);
}

}  // namespace

cProfileEx* FindProfileByName(cProfileEx& root, std::string_view name, bool includeRoot) {
    const ost::String wanted(name);
    return includeRoot && Matches(root, wanted) ? &root : FindBelow(root, wanted);
}

ost::Serializable* FindProfileSettings(tuva::IServiceLocator& locator, cProfileEx& root,
                                       std::string_view name) {
    const cProfileEx* const profile = FindProfileByName(root, name, true);
    if (profile && profile->cfg.settings) return profile->cfg.settings.get();
    const auto tracer = tuva::TryGet<ITracer>(locator);
    if (profile) {
        TUVA_TRACE(tracer.get(), 500) << "Failed to retrieve \"" << name << "\" profile settings";
    } else {
        TUVA_TRACE(tracer.get(), 500) << "Failed to find \"" << name << "\" profile";
    }
    return nullptr;
}

ost::error_t CreateUnchangedObjectsPlaceholders(tuva::IServiceLocator& locator, UpgradeContext& old,
                                                cProfileEx& root) {
    const auto tracer = tuva::TryGet<ITracer>(locator);
    UpgradeContext::Names paths;
    std::ignore = old.FindProfilesByType(u"ods", paths);
    paths.emplace_back(u"Product/profiles/Scan_ContextScan");
    paths.emplace_back(u"Product/profiles/Protection/profiles/File_Monitoring");
    for (ost::String& path : paths) {
        std::ranges::replace(path, u'\\', u'/');
        const std::u16string key = path + u"/settings/ForUnchangedObjects";
        const ost::error_t error = old.SelectNode(key);
        if (error == ost::eNothingFound) continue;
        if (Failed(error)) {
            TUVA_TRACE(tracer.get(), 300)
                << "Failed to find ForUnchangedObjects for " << key << " : " << WriteHex32{Code(error)};
            return error;
        }
        CreatePlaceholder(tracer.get(), root, ost::ToUtf8(path.substr(path.rfind(u'/') + 1)));
    }
    return ost::sOk;
}

bool ClearParentRunFlags(cProfileEx& profile) {
    if (profile.children.empty()) return false;
    bool changed = false, hasPersistentChild = false;
    for (cProfileEx& child : profile.children) {
        if (!child.persistent || child.temporary) continue;
        hasPersistentChild = true;
        changed |= ClearParentRunFlags(child);
        if (child.cfg.enabled) return changed;
    }
    if (!profile.cfg.enabled || (profile.name == u"Protection" && !hasPersistentChild)) return changed;
    profile.cfg.enabled = 0;
    return true;
}

bool RefreshSettingsFormatWord(cProfileEx& profile) {
    bool changed = false;
    if (auto* const settings = profile.cfg.settings.As<ost::TaskSettings>()) {
        const ost::SerializablePtr fresh = CreateRecord(settings->GetTypeId());
        if (const auto* const now = fresh.As<ost::TaskSettings>())
            changed = std::exchange(settings->formatVersion, now->formatVersion) != now->formatVersion;
    }
    for (cProfileEx& child : profile.children) changed |= RefreshSettingsFormatWord(child);
    return changed;
}

void ResetNonCustomLevels(tuva::IServiceLocator& locator, cProfileEx& profile, ITaskManager& tasks) {
    const auto tracer = tuva::TryGet<ITracer>(locator);
    for (cProfileEx& child : profile.children) {
        if (child.cfg.level != ost::kCustomLevel && child.cfg.settings) {
            TUVA_TRACE(tracer.get(), 700) << "Reset settings to default for profile " << child.name
                                          << ", because level is not custom - " << child.cfg.level;
            std::ignore = tasks.ExchangeProfileObject(
                ToUtf8(child.name), static_cast<std::int32_t>(child.cfg.level), false, *child.cfg.settings);
        }
        ResetNonCustomLevels(locator, child, tasks);
    }
}

ost::error_t RefreshProductSettings(cProfileEx& root, ITaskManager& tasks, std::uint32_t mode) {
    auto* const settings = root.cfg.settings.As<ost::cBLSettingsBase>();
    if (!settings) return ost::sOk;
    ost::cBLSettings live;
    if (const ost::error_t error = tasks.GetProfileInfo("Product", live); Failed(error)) return error;

    const bool isUpgrade = mode == ProductUpgrade;
    if (mode == SettingsImport) TakeProtected(*settings, live);
    if (isUpgrade ? !live.text364.empty() : mode <= SettingsImport) settings->text364 = live.text364;
    if (mode != 1) {
        // If the new installation has no password yet, an upgrade must keep the old one.
        if (!isUpgrade || !live.passwordProtection.passwordHash.empty())
            TakePassword(settings->passwordProtection, live.passwordProtection);
        settings->text240 = live.text240;
    }
    settings->InitMode = live.InitMode;
    settings->text476 = live.text476;
    if (HasGuiSettings()) {
        settings->useLightDnd = live.useLightDnd;
        settings->useFullDnd = live.useFullDnd;
    }
    if (settings->passwordProtection.passwordHash.empty()) settings->value148 = 0;

    if (auto* const whole = ost::Cast<ost::cBLSettings>(settings)) {
        if (!isUpgrade) whole->value632 = live.value632;
        AddMissingGroups(whole->flagTable, live.flagTable);
    }
    return ost::sOk;
}

void ApplyProfileConfigs(tuva::IServiceLocator& locator, ITaskManager& tasks, const cProfileEx& profile,
                         const std::set<ost::String>& names) {
    const auto tracer = tuva::TryGet<ITracer>(locator);
    SetProfilePart(tracer.get(), tasks, profile, profile.cfg, "profile cfg");
    for (const cProfileEx& child : profile.children) {
        if (names.contains(child.name)) {
            ApplyProfileConfigs(locator, tasks, child, names);
        } else {
            TUVA_TRACE(tracer.get(), 700) << "Ignoring ostrel config for profile " << child.name;
        }
    }
}

void ApplyScheduleSettings(tuva::IServiceLocator& locator, ITaskManager& tasks, const cProfileEx& profile) {
    SetProfilePart(tuva::TryGet<ITracer>(locator).get(), tasks, profile, profile.cfg.schedule,
                   "schedule settings");
    for (const cProfileEx& child : profile.children) ApplyScheduleSettings(locator, tasks, child);
}

}  // namespace bl::upgrade
