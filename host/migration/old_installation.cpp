#include "old_installation.h"

#include <set>

#include "host/framework/files.h"
#include "host/framework/store.h"
#include "host/process/installation.h"
#include "host/process/require.h"
#include "host/process/stores.h"
#include "ostrel/registry.h"
#include "persistent_data.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/remove.h"
#include "winapi/machine.h"
#include "winapi/machine/registry.h"

namespace host::migration {
namespace {

using tuva::result_t;
using tuva::string16_t;

constexpr std::string_view kRequested = "requested ", kSetAside = "set aside ";  // followed by the version
constexpr std::u16string_view kAreaSuffix = u".dat";

// Values and keys below the data key that describe the old version. All others are kept, because the product
// needs some of them to undo its changes to the settings.
constexpr const char16_t* kOfOldVersion[] = {
    u"LastStart",
    u"RebootsSinceInstall",
    u"ProductHotfix",
    u"ProductHotfixNew",
    u"IsForceUpdateInProgress",
    u"ProductUpdate",
    u"PreviousVersionUninstallFailedNotifier",
    u"UpdateController\\bRollbackAllowed",
    u"UpdateState",
    u"Ipm\\DefaultContentEnvIsInitialized",
    u"UpdatableUi\\ProductVersion",  // without it, the product forgets its update of the user interface
};

string16_t Live(std::u16string_view name) {
    return string16_t(PathIn(kDataFolder, name));
}
string16_t Old(std::u16string_view name) {
    return Live(PathIn(u"Previous", name));
}
using Place = string16_t (*)(std::u16string_view name);

string16_t NotePath() {
    return Live(u"upgrade.dat");
}

std::string ReadNote() {
    std::string note;
    Require(LoadStore(NotePath(), [&](std::string_view stored) { return note = stored, true; }),
            "the state of the upgrade can't be read");
    return note;
}

void WriteNote(std::string_view stage, std::string_view version) {
    Require(SaveStore(NotePath(), std::string(stage).append(version)),
            "the state of the upgrade can't be saved");
}

// Returns the files of the storage areas, as names for `place`.
std::map<tuva::ClassId, std::u16string> ListAreas(Place place) {
    std::map<tuva::ClassId, std::u16string> areas;
    tuva::filesystem::FindHandle search;
    result_t result = search.FindFirst(place(kStoragesName));
    if (IsMissing(result)) return areas;
    for (; result == tuva::sOk; result = search.FindNext()) {
        const string16_t name = search.GetFileName();
        if (!name.ends_with(kAreaSuffix)) continue;
        if (const auto area = AreaNamed(name.substr(0, name.size() - kAreaSuffix.size())))
            areas[*area] = PathIn(kStoragesName, name);
    }
    Require(result, "the stored data can't be listed");
    return areas;
}

// Omits the task manager's copy of the password protection, which always stays valid.
std::vector<std::u16string> ListStores(Place place) {
    std::vector<std::u16string> names{kProfilesName};
    for (auto& [component, name] : ListAreas(place)) names.push_back(std::move(name));
    return names;
}

void Delete(const string16_t& path) {
    Require(DeleteStore(path), "the upgrade can't remove a file");
}

std::u16string InMachine(const std::u16string& key) {
    return PathIn(u"HKLM", key);
}

void DeleteStores(Place place) {
    for (const std::u16string& name : ListStores(place)) Delete(place(name));
}

void DeleteKey(const std::u16string& key) {
    winapi::Registry& registry = winapi::Machine::Current().registry();
    if (registry.Exists(InMachine(key))) registry.Delete(InMachine(key));
}

using Paths = std::set<std::u16string>;

void CopyKey(const std::u16string& from, const std::u16string& to, const Paths& except = {}) {
    winapi::Registry& registry = winapi::Machine::Current().registry();
    if (!registry.Exists(from)) return;
    registry.Create(to);
    for (const std::u16string& name : registry.ValueNames(from))
        if (!except.contains(PathIn(from, name))) registry.Set(to, name, *registry.Get(from, name));
    for (const std::u16string& child : registry.Children(from))
        if (!except.contains(PathIn(from, child))) CopyKey(PathIn(from, child), PathIn(to, child), except);
}

void RestoreNotes() {
    const std::u16string old = InMachine(OldDataKey());
    Paths ofOldVersion;
    for (const char16_t* name : kOfOldVersion) ofOldVersion.insert(PathIn(old, name));
    DeleteKey(DataKey());
    CopyKey(old, InMachine(DataKey()), ofOldVersion);
}

void SetAside() {
    DeleteStores(Old);
    DeleteKey(OldDataKey());
    for (const std::u16string& name : ListStores(Live)) {
        tuva::string8_t content;
        const result_t loaded = LoadFile(Live(name), content);
        if (IsMissing(loaded)) continue;
        Require(Succeeded(loaded) ? SaveFile(Old(name), content) : loaded,
                "the old data can't be moved aside");
    }
    CopyKey(InMachine(DataKey()), InMachine(OldDataKey()));
}

std::optional<ost::cProfileEx> ReadOldProfiles() {
    std::optional<ost::cProfileEx> product;
    const auto read = [&](std::string_view content) {
        ost::RegistryKey root;
        ost::cProfileEx profile;
        tuva::Check(Succeeded(OpenRegistry(ost::Blob(content.begin(), content.end()), root)));
        const ost::RegistryKey* const key = root.Find(u"Product");
        tuva::Check(key && Succeeded(ReadProfile(profile, *key)));
        return product = std::move(profile), true;
    };
    Require(LoadStore(Old(kProfilesName), read), "the old profiles can't be read");
    return product;
}

}  // namespace

std::u16string DataKey() {
    return PathIn(kProductKey, u"data");
}
std::u16string OldDataKey() {
    return PathIn(kProductKey, u"previous data");
}

void RequestUpgrade(std::string_view oldVersion) {
    // Otherwise, the incomplete new installation would replace the old data.
    Require(!ReadNote().starts_with(kSetAside), "the last upgrade isn't finished; \"restart\" repeats it");
    WriteNote(kRequested, oldVersion);
}

void MakeRoomForUpgrade() {
    const std::string note = ReadNote();
    if (note.starts_with(kRequested)) {
        SetAside();
        WriteNote(kSetAside, note.substr(kRequested.size()));
    } else if (!note.starts_with(kSetAside)) {
        return;
    }
    DeleteStores(Live);
    RestoreNotes();
}

void RemoveUpdates() {
    // Keep the date of the newest index, because an older index would restore older files.
    for (const char16_t* store : {u"Updater\\replaced.dat", u"Updater\\files.dat"}) Delete(Live(store));
    for (const char16_t* folder : {u"UpdatableUi", u"Updater\\Replaced", u"Updater\\Temporary Files"}) {
        ForgetStores(Live(folder));
        const result_t removed = tuva::filesystem::RemoveAll(Live(folder));
        if (!IsMissing(removed)) Require(removed, "the upgrade can't remove the updates of the old version");
    }
}

std::optional<std::string> PendingUpgrade() {
    const std::string note = ReadNote();
    return note.starts_with(kSetAside) ? std::optional(note.substr(kSetAside.size())) : std::nullopt;
}

void EndUpgrade() {
    Delete(NotePath());
}

OldInstallation::OldInstallation(Host& host)
    : storages(Old(kStoragesName), host.tracer), product(ReadOldProfiles()) {
    const auto open = [&](tuva::ClassId component) {
        tuva::InterfacePtr<tuva::IPersistentStorage> area;
        Require(storages.Open(component, area), "the old data can't be read");
        return area;
    };
    for (const auto& [component, name] : ListAreas(Old))
        if (component != kHostArea) areas[component] = open(component);

    hostArea = open(kHostArea);
    services = tuva::Make<ServiceManager>(hostArea, tuva::Get<tuva::ISerializerFactory>(*host.locator));
    for (const ServiceDefinition* service : host.services->GetDefinitions())
        services->Define({service->name, service->clsid, service->defaults, service->constant});
}

}  // namespace host::migration
