#include "bl/bridge/profile_import.h"

#include "bl/core/product_info.h"
#include "ostrel/records/profile.h"
#include "ostrel/registry.h"
#include "tuva/exception.h"
#include "tuva/letter_case.h"

namespace bl::bridge {
namespace {

using namespace ost;
using ost::error_t;

constexpr std::u16string_view kRoots[] = {u"HKEY_LOCAL_MACHINE", u"HKEY_CURRENT_USER", u"HKEY_CLASSES_ROOT"};

// Returns false for failures.
bool Trace(error_t error, std::string_view failure, std::string_view name) {
    if (Succeeded(error)) return true;
    TUVA_TRACE(tuva::ModuleTracer(), 300)
        << failure << name << " ost err=0x" << tuva::trace::hex << Code(error);
    return false;
}

error_t ReadSettings(SerializablePtr& settings, const RegistryKey& profile) {
    const RegistryKey* const key = profile.Find(u"settings");
    return key ? ReadHeld(settings, *key) : sOk;
}

// Values that the key lacks don't change.
void ImportOneProfile(ITaskManager& tasks, const RegistryKey& key) {
    const std::string keyName = ToUtf8(key.name);
    const std::string name = key.name.Equals(product_info::GetProductInfo().productId2) ? "Product" : keyName;
    cProfile profile;
    if (Trace(tasks.GetProfileInfo(name, profile), "tm.GetProfileInfo() failed for ", keyName) &&
        Trace(ReadRecord(profile, key), "RegDeserializeEx() failed for ", keyName) &&
        Trace(ReadSettings(profile.cfg.settings, key), "settings - RegDeserializeEx() failed ", keyName) &&
        Trace(tasks.SetProfileInfo(name, profile, nullptr, ITaskManager::kStoreNow),
              "SetProfileInfo() failed for ", name)) {
        TUVA_TRACE(tuva::ModuleTracer(), 300) << "SubstProfile for " << keyName << " successed";
    }
}

void ImportSubProfiles(ITaskManager& tasks, const RegistryKey& key) {
    const RegistryKey* const profiles = key.Find(u"profiles");
    if (!profiles) return;
    for (const RegistryKey& profile : profiles->keys) {
        ImportOneProfile(tasks, profile);
        ImportSubProfiles(tasks, profile);
    }
}

}  // namespace

void ImportProfileFromRegistry(ITaskManager& taskManager, std::u16string_view path) {
    if (path.empty()) throw tuva::ResultCodeException(tuva::eUnexpected, u"Empty registry path");
    if (path.ends_with(u'\\')) path.remove_suffix(1);
    const std::size_t parentEnd = path.rfind(u'\\');
    if (parentEnd == path.npos) throw tuva::ResultCodeException(tuva::eInvalidArgument, u"Invalid parameter");

    const std::u16string_view name = path.substr(parentEnd + 1);
    TUVA_TRACE(tuva::ModuleTracer(), 700) << "Change profile :" << name;
    // The path's first part only has to begin with a root's name.
    const auto root = std::ranges::find_if(
        kRoots, [&](std::u16string_view known) { return tuva::text::StartsWithIgnoreCase(path, known); });
    RegistryKey key;
    const error_t read =
        root == std::end(kRoots)
            ? eKeyNotFound
            : ReadSystemRegistry(std::u16string(*root).append(path.substr(path.find(u'\\'))), key);
    if (read == eKeyNotFound) {
        Trace(read, "SetRootSt failed for ", ToUtf8(name));
        return;
    }
    tuva::Check(ost_tuva::OstrelErrorToTuvaResult(read));
    key.name = name;
    ImportOneProfile(taskManager, key);

    TUVA_TRACE(tuva::ModuleTracer(), 700) << "Recursing sub-profiles:";
    if (path.starts_with(*root)) ImportSubProfiles(taskManager, key);  // only if the root is in capitals
}

}  // namespace bl::bridge
