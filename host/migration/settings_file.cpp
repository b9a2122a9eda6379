/*
 * Builds the XML of a settings file from a copy of the product's profile tree and from the
 * services' settings. The constructor opens the top nodes, then writes the older framework's
 * registry and the tasks; callers add services and persistent data after that, and Finish flushes
 * the tree into content_. For Reader::User, profiles lose their secrets before anything is
 * written, while service passwords are emptied in the nodes already written. The conditions that
 * leave out tasks and services for a user must agree with what ProductConfig reads back during an
 * import.
 */
#include "settings_file.h"

#include "bl/migration/settings_file.h"
#include "ostrel/registry.h"
#include "tuva/host/storage_passwords.h"
#include "tuva/host/storage_tree.h"

namespace host::migration {
namespace {

using namespace bl::upgrade::tuva_settings_operations;
using namespace tuva;
using storage::OpenNode;

void ClearSecrets(ost::Serializable& record, const ost::RecordInfo& info);

void ClearSecrets(const ost::FieldInfo& field, void* value) {
    using enum ost::ValueType;
    if (field.IsRecord()) {
        // A held record lies behind a pointer, any other directly in its parent, so the flag
        // decides which cast is valid.
        ost::Serializable* const record = field.flags & ost::kHeldField
                                              ? static_cast<ost::SerializablePtr*>(value)->get()
                                              : static_cast<ost::Serializable*>(value);
        // Resets the whole account, so the user name goes along with the password, whether or not
        // its fields are marked secret.
        if (auto* const account = ost::Cast<ost::cTaskRunAs>(record)) return account->Reset();
        // A held pointer may be empty, and then there's nothing to clear.
        if (record) ClearSecrets(*record, record->GetInfo());
    } else if (field.secret) {
        if (field.type == String) static_cast<ost::String*>(value)->clear();
        if (field.type == String16) static_cast<string16_t*>(value)->clear();
        if (field.type == String8) static_cast<string8_t*>(value)->clear();
        if (field.type == Bytes) static_cast<ost::Blob*>(value)->clear();
    }
}

// Also clears run-as accounts.
void ClearSecrets(ost::Serializable& record, const ost::RecordInfo& info) {
    for (const ost::FieldInfo& field : info.fields) {
        void* const value = field.In(record);
        // A base is part of the same object, so the call keeps the record and changes only the
        // list of fields.
        if (field.flags & ost::kBaseField) {
            ClearSecrets(record, field.record());
        } else if (field.elements) {
            for (std::size_t i = 0; i < field.CountOf(value); ++i)
                ClearSecrets(field, field.ElementOf(value, i));
        } else {
            ClearSecrets(field, value);
        }
    }
}

// Bools and numbers aren't secrets, and must keep their type.
variant_t Emptied(const variant_t& password) {
    if (password.Get<string16_t>()) return string16_t();
    if (password.Get<string8_t>()) return string8_t();
    if (password.Get<variant_t::Bytes>()) return variant_t::Bytes();
    return password;
}

void SetRegistry(IStorage& node, const char* name, const ost::RegistryKey& registry) {
    ost::Blob bytes;
    Check(ost_tuva::OstrelErrorToTuvaResult(SaveRegistry(registry, bytes)));
    Check(node.SetValue(name, std::move(bytes)));
}

void SetRecord(IStorage& node, const char* name, const ost::Serializable& record) {
    ost::RegistryKey key;
    // The importer's ReadRecord reverses these steps with OpenRegistry and ReadHeld, so both sides
    // must change together.
    WriteHeld(record, key);
    SetRegistry(node, name, key);
}

InterfacePtr<IStorage> AddNamed(IStorage& list, std::u16string_view name) {
    InterfacePtr<IStorage> entry;
    // All entries share this node name. Readers tell them apart by the value "name".
    Check(list.AppendNode("entry", entry));
    Check(entry->SetValue(form::kName, name));
    return entry;
}

}  // namespace

SettingsFileWriter::SettingsFileWriter(Host& host, Reader reader, ost::cProfileEx product,
                                       std::u16string_view version)
    : host_(host), reader_(reader) {
    // Must come before MakeSettingsRegistry and AddTasks, because both write from this copy.
    if (reader == Reader::User) ClearSecrets(product, product.GetInfo());
    string16_t productType;
    Check(host.environment->ExpandEnvironmentVars(u"%ProductType%", productType));
    // The storage writes to content_, so that buffer must live as long as root_.
    Check(Get<IXmlStorageFactory2>(*host.locator)
              ->CreateXmlStorageFromIO(CreateIOFromBuffer(content_).get(), false, root_));
    SetRegistry(*OpenNode(*root_, OstrelSettingsNodeName), OstrelSettingsValueName,
                MakeSettingsRegistry(product, version, productType));
    settings_ = OpenNode(*root_, TuvaSettingsNodeName);
    persistentData_ = OpenNode(*root_, PersistentDataNodeName);
    AddTasks(product);
}

InterfacePtr<IStorage> SettingsFileWriter::AddEntry(const char* list, std::u16string_view name) {
    return AddNamed(*OpenNode(*settings_, list), name);
}

void SettingsFileWriter::AddTasks(const ost::cProfileEx& parent) {
    const bool isWhole = reader_ == Reader::NextVersion;
    for (const ost::cProfileEx& profile : parent.children) {
        const auto add = [&](const char* list) {
            const auto entry = AddEntry(list, profile.name);
            Check(entry->SetValue(form::kType, std::u16string_view(profile.type)));
            return entry;
        };
        if (profile.cfg.settings) {
            const auto config = OpenNode(*add(form::kTasks), form::kTaskConfig);
            Check(config->SetValue(form::kEnabled, profile.cfg.enabled));
            if (isWhole) {
                Check(config->SetValue(form::kLevel, profile.cfg.level));
                SetRecord(*config, form::kSettings, *profile.cfg.settings);
                // The settings are already stored under their own name, so the copy drops them and
                // "launch" holds only the rest. The profile itself keeps its settings.
                ost::cCfg launch = profile.cfg;
                launch.settings.reset();
                SetRecord(*config, form::kLaunch, launch);
            }
        }
        if (isWhole && (profile.name == u"Updater" || profile.name == u"RollbackUpdate")) {
            const auto task = add(form::kOnDemandTasks);
            SetRecord(*task, form::kSchedule, profile.cfg.schedule);
            SetRecord(*task, form::kCredentials, profile.cfg.runAs);
        }
        // Goes on below profiles that have no settings and so got no entry. The root passed by the
        // constructor never gets one.
        AddTasks(profile);
    }
}

void SettingsFileWriter::AddServices(ServiceManager& services, std::span<const ClassId> except) {
    const auto serializer = Get<IStorageSerializer2>(*host_.locator);
    for (const ServiceDefinition* service : services.GetDefinitions()) {
        if (!service->defaults || service->constant || std::ranges::count(except, service->clsid)) continue;
        if (reader_ == Reader::User && !service->isUsersChoice) continue;
        any_struct_t settings;
        Check(services.GetServiceSettings(service->name, settings));
        const auto entry = AddEntry(form::kServices, service->name);
        // ReadSettings needs this id to create the right struct before it can read "config".
        Check(entry->SetValue(form::kType, static_cast<std::uint32_t>(settings.GetSerId())));
        const auto config = OpenNode(*entry, form::kConfig);
        Check(serializer->Serialize(settings.view(), config.get()));
        // Works on the written nodes, so the service's own settings keep their passwords.
        if (reader_ == Reader::User) storage::ReplacePasswords(*config, Emptied);
    }
}

InterfacePtr<IStorage> SettingsFileWriter::AddPersistentData(std::u16string_view component) {
    // Each call appends another entry, and the caller fills the returned node before Finish.
    return OpenNode(*AddNamed(*persistentData_, component), "data");
}

const string8_t& SettingsFileWriter::Finish() {
    // Nodes changed after this call need another flush to reach content_. The returned reference
    // is valid only while the writer lives.
    Check(root_->Flush());
    return content_;
}

}  // namespace host::migration
