#include "persistent_data.h"

#include <charconv>

#include "bl/migration/settings_file.h"
#include "bl/portal/client_settings.h"
#include "entries.h"
#include "host/framework/store.h"
#include "host/process/installation.h"
#include "host/process/require.h"
#include "host/process/stores.h"
#include "tuva/text.h"
#include "winapi/machine/notices.h"

namespace host::migration {
namespace {

using namespace tuva;
using bl::upgrade::tuva_settings_operations::TolkPersistentDataNodeName;

constexpr char kRegistration[] = "registration";

string16_t RegistrationPath(Host& host) {
    string16_t path;
    Check(
        host.environment->ExpandEnvironmentVars(PathIn(u"%TolkSharedData%", tolk::kRegistrationFile), path));
    return path;
}

// CopyStorageTree rejects the numbers that some components use as names, and would store the empty text that
// XML reports for every element without children.
void Copy(IStorage& from, IStorage& to) {
    std::uint32_t count = 0;
    string8_t name;
    Check(from.GetValuesCount(count));
    for (std::uint32_t i = 0; i < count; ++i) {
        variant_t value;
        Check(from.GetValueName(i, name));
        Check(from.GetValue(i, value));
        const auto* const text = value.Get<string16_t>();
        if (!name.empty() || !text || !text->empty()) Check(to.SetValue(name, value));
    }
    Check(from.GetNodesCount(count));
    for (std::uint32_t i = 0; i < count; ++i) {
        InterfacePtr<IStorage> child, copy;
        Check(from.GetNode(i, child));
        Check(child->GetName(name));
        if (name.empty()) Check(InterfacePtr(&to).As<IStorageList>()->MakeList());
        Check(to.AppendNode(name, copy));
        Copy(*child, *copy);
    }
}

}  // namespace

std::optional<ClassId> AreaNamed(std::u16string_view name) {
    const string8_t digits = text::Utf16ToUtf8(name);
    const char* const end = digits.data() + digits.size();
    std::uint32_t id = 0;
    if (digits.size() != 8 || std::from_chars(digits.data(), end, id, 16).ptr != end) return std::nullopt;
    return ClassId{id};
}

void AddArea(SettingsFileWriter& file, ClassId component, IStorage& area) {
    Copy(area, *file.AddPersistentData(ToString16(Code(component), {.width = 8, .base = 16, .fill = '0'})));
}

void AddPortalRegistration(SettingsFileWriter& file, Host& host) {
    variant_t::Bytes bytes;
    Check(LoadStore(RegistrationPath(host), [&](std::string_view stored) {
        return bytes.assign(stored.begin(), stored.end()), true;
    }));
    if (!bytes.empty())
        Check(file.AddPersistentData(TolkPersistentDataNodeName)->SetValue(kRegistration, bytes));
}

result_t PersistentDataImporter::Import(IStorage* persistentData) {
    if (!persistentData) return eInvalidArgument;
    const result_t result =
        ForEachEntry(host_.tracer.get(), *persistentData, [this](IStorage& entry) { ImportEntry(entry); });
    result_.store(result);
    if (Failed(result)) winapi::Notice("Some stored data can't be migrated: " + PlainWords(result) + ".");
    return result;
}

void PersistentDataImporter::ImportEntry(IStorage& entry) {
    const auto name = ReadValue<string16_t>(entry, form::kName);
    if (name == TolkPersistentDataNodeName) {
        const auto bytes = ReadValue<variant_t::Bytes>(*ReadNode(entry, "data"), kRegistration);
        return Check(
            SaveStore(RegistrationPath(host_), {reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
    }
    const std::optional<ClassId> component = AreaNamed(name);
    if (!component || component == kHostArea) {
        TUVA_TRACE(host_.tracer.get(), 500)
            << "host\tThe stored data of " << name << " belongs to no component";
        return;
    }
    InterfacePtr<IPersistentStorage> area;
    Check(host_.storages->Open(*component, area));
    Check(Commit(*area, [&] { Copy(*ReadNode(entry, "data"), *area); }));
}

}  // namespace host::migration
