#include "host/framework/service_manager.h"

#include <algorithm>

#include "document.h"
#include "host/framework/store.h"
#include "tuva/text.h"
#include "winapi/machine/notices.h"

namespace host {
namespace {

using tuva::any_struct_t;
using tuva::ClassId;
using tuva::result_t;

constexpr char kSettings[] = "Settings";
constexpr char kRevision[] = "Revision";
constexpr char kDamaged[] = "Damaged";

}  // namespace

ServiceManager::ServiceManager(tuva::InterfacePtr<tuva::IStorage> storage,
                               tuva::InterfacePtr<tuva::ISerializerFactory> serializers)
    : storage_(std::move(storage)), serializers_(std::move(serializers)) {}

void ServiceManager::Define(ServiceDefinition definition) {
    std::scoped_lock lock(mutex_);
    Service& service = services_[definition.clsid];
    service.definition = std::move(definition);
    Load(service);
}

std::vector<const ServiceDefinition*> ServiceManager::GetDefinitions() {
    std::scoped_lock lock(mutex_);
    std::vector<const ServiceDefinition*> definitions;
    for (const auto& [clsid, service] : services_) definitions.push_back(&service.definition);
    return definitions;
}

ServiceManager::Service* ServiceManager::Find(ClassId clsid) {
    std::scoped_lock lock(mutex_);
    const auto service = services_.find(clsid);
    return service == services_.end() ? nullptr : &service->second;
}

ServiceManager::Service* ServiceManager::Find(std::u16string_view name) {
    std::scoped_lock lock(mutex_);
    for (auto& [clsid, service] : services_)
        if (service.definition.name == name) return &service;
    return nullptr;
}

tuva::InterfacePtr<tuva::IStorage> ServiceManager::NodeOf(const Service& service) {
    tuva::InterfacePtr<tuva::IStorage> node;
    tuva::Check(storage_->AppendNode(tuva::text::Utf16ToUtf8(service.definition.name), node));
    return node;
}

void ServiceManager::Load(Service& service) {
    if (!service.definition.defaults) return;
    tuva::InterfacePtr<tuva::IStorage> node;
    if (Failed(storage_->GetNode(tuva::text::Utf16ToUtf8(service.definition.name), node))) return;
    tuva::variant_t::Bytes bytes;
    auto stored = tuva::variant_t::Ref(bytes), revision = tuva::variant_t::Ref(service.revision);
    if (tuva::Failed(node->GetValue(kSettings, stored)) || tuva::Failed(node->GetValue(kRevision, revision)))
        return;
    tuva::InterfacePtr<tuva::IBufferSerializer> serializer;
    tuva::Check(serializers_->CreateSerializer(serializer));
    tuva::IBufferSerializer::Error error;
    any_struct_t record = service.definition.defaults;
    if (tuva::Succeeded(serializer->Deserialize(record, bytes, error))) {
        service.stored = std::move(record);
        return;
    }
    winapi::Notice("The settings of " + std::string(tuva::text::Utf16ToUtf8(service.definition.name)) +
                   " can't be read and are reset. The old settings are kept beside the new ones.");
}

any_struct_t ServiceManager::Current(Service& service) {
    std::scoped_lock lock(mutex_);
    return service.stored ? service.stored : service.definition.defaults;
}

// The caller must hold `service.updates`.
result_t ServiceManager::Store(Service& service, const any_struct_t& settings) {
    if (!service.definition.defaults) return tuva::eServiceHasNoSettings;
    if (settings.GetSerId() != service.definition.defaults.GetSerId()) return tuva::eWrongServiceSettings;
    if (Equal(Current(service).view(), settings.view())) return tuva::sOk;

    tuva::InterfacePtr<tuva::IBufferSerializer> serializer;
    tuva::Check(serializers_->CreateSerializer(serializer));
    tuva::IBufferSerializer::Error error;
    tuva::variant_t::Bytes bytes;
    if (const result_t result = serializer->Serialize(settings.view(), bytes, error); tuva::Failed(result))
        return result;
    std::scoped_lock lock(mutex_);
    const std::uint32_t revision = service.revision + 1;
    tuva::Check(Commit(*storage_, [&] {
        const auto node = NodeOf(service);
        tuva::variant_t unreadable;
        if (!service.stored && Succeeded(node->GetValue(kSettings, unreadable)))
            tuva::Check(node->SetValue(kDamaged, unreadable));
        tuva::Check(node->SetValue(kSettings, bytes));
        tuva::Check(node->SetValue(kRevision, revision));
    }));
    service.stored = settings;
    service.revision = revision;
    service.untold.push_back({revision, settings});
    return tuva::sOk;
}

result_t ServiceManager::Update(Service& service, const std::function<result_t()>& change) {
    std::unique_lock update(service.updates);
    const result_t result = tuva::Guarded(tuva::ModuleTracer(), change);
    update.unlock();
    Tell(service);
    return result;
}

// Notifies subscribers in order, without holding a lock. If another call is doing this, it also handles the
// new changes.
void ServiceManager::Tell(Service& service) {
    std::unique_lock lock(mutex_);
    if (std::exchange(service.telling, true)) return;
    while (!service.untold.empty()) {
        const Change change = std::move(service.untold.front());
        service.untold.pop_front();
        lock.unlock();
        const ServiceDefinition& definition = service.definition;
        if (definition.deliver)
            std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { definition.deliver(change.settings); });
        changes_.Fire(&tuva::ISettingsChangedEvent::OnSettingsChanged, definition.clsid, change.revision,
                      change.settings);
        service.subscribers.Fire(&tuva::ISettingsChangedEvent::OnServiceSettingsChanged,
                                 std::u16string_view(definition.name));
        lock.lock();
    }
    service.telling = false;
}

any_struct_t ServiceManager::GetStartSettings(std::u16string_view name) {
    Service* const service = Find(name);
    if (!service) return {};
    any_struct_t settings = Current(*service);
    if (settings) starts_.Fire(&tuva::IServiceSettingsEvents::CustomizeServiceSettings, name, settings);
    return settings;
}

result_t ServiceManager::GetServiceSettings(std::u16string_view name, any_struct_t& settings) {
    Service* const service = Find(name);
    if (!service) return tuva::eNotFound;
    settings = Current(*service);
    return settings ? tuva::sOk : tuva::eServiceHasNoSettings;
}

result_t ServiceManager::SetServiceSettings(std::u16string_view name, const any_struct_t& settings) {
    Service* const service = Find(name);
    if (!service) return tuva::eNotFound;
    if (service->definition.constant) return tuva::eServiceIsConstant;
    return Update(*service, [&] { return Store(*service, settings); });
}

result_t ServiceManager::GetServiceList(tuva::vector_t<tuva::string16_t>& names) {
    std::scoped_lock lock(mutex_);
    names.clear();
    for (const auto& [clsid, service] : services_) names.emplace_back(service.definition.name);
    return tuva::sOk;
}

result_t ServiceManager::GetServiceSettings2(ClassId clsid, any_struct_t& settings, std::uint32_t& revision) {
    Service* const service = Find(clsid);
    if (!service) return tuva::eNotFound;
    std::scoped_lock lock(mutex_);
    revision = service->revision;
    if (settings && settings.GetSerId() != service->definition.defaults.GetSerId())
        return tuva::eWrongServiceSettings;
    if (service->stored) settings = service->stored;
    return tuva::sOk;
}

result_t ServiceManager::UpdateServiceSettings(ClassId clsid, std::uint32_t,
                                               tuva::ISettingsModifier* modifier, std::uint32_t& revision) {
    if (!modifier) return tuva::eInvalidArgument;
    Service* const service = Find(clsid);
    if (!service) return tuva::eNotFound;
    return Update(*service, [&] {
        if (!service->definition.defaults) return tuva::eServiceHasNoSettings;
        any_struct_t settings = Current(*service);
        const result_t modified = modifier->Modify(settings);
        if (modified != tuva::sOk) return modified;
        const result_t result = Store(*service, settings);
        revision = service->revision;
        return result;
    });
}

result_t ServiceManager::TryUpdateServiceSettings(ClassId clsid, std::uint32_t, const any_struct_t& settings,
                                                  std::uint32_t revision) {
    Service* const service = Find(clsid);
    if (!service) return tuva::eNotFound;
    return Update(*service, [&] {
        return revision == service->revision ? Store(*service, settings) : tuva::eNotMatched;
    });
}

result_t ServiceManager::GetServiceConfig(std::u16string_view name, any_struct_t& defaults) {
    Service* const service = Find(name);
    if (!service) return tuva::eNotFound;
    if (!service->definition.defaults) return tuva::eServiceHasNoSettings;
    defaults = service->definition.defaults;
    return tuva::sOk;
}

result_t ServiceManager::FlushSettings() {
    return storage_->Flush();
}

result_t ServiceManager::Unsubscribe(tuva::ISettingsChangedEvent* sink) {
    result_t result = changes_.Unsubscribe(sink);
    std::vector<Service*> all;  // copied, because unsubscribing may destroy a sink, which may need the lock
    {
        std::scoped_lock lock(mutex_);
        for (auto& [clsid, service] : services_) all.push_back(&service);
    }
    for (Service* service : all)
        if (result == tuva::eNotFound) result = service->subscribers.Unsubscribe(sink);
    return result;
}

result_t ServiceManager::SubscribeToService(std::u16string_view name, tuva::ISettingsChangedEvent* sink) {
    Service* const service = Find(name);
    return service ? service->subscribers.Subscribe(sink) : tuva::eNotFound;
}

// Sets members of settings records by name, from text.
class ServiceManager::Transaction final : public tuva::Implements<tuva::ISettingsTransaction> {
public:
    explicit Transaction(ServiceManager& services) : services_(&services) {}

    // Returns the failure of the first invalid flag, but accepts the others.
    result_t SetFlags(std::uint32_t serviceKey, const tuva::vector_t<tuva::ServiceFlag>& flags) override {
        Service* const service = services_->Find(ClassId{serviceKey});
        if (!service) return tuva::eNotFound;
        if (!service->definition.defaults) return tuva::eServiceHasNoSettings;
        if (service->definition.constant) return tuva::eServiceIsConstant;
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            any_struct_t settings = services_->Current(*service);
            const result_t result = Apply(flags, settings);
            flags_[service] = flags;
            return result;
        });
    }

    result_t Commit() override {
        result_t first = tuva::sOk;
        for (const auto& [service, flags] : flags_) {
            const result_t result = services_->Update(*service, [&] {
                any_struct_t settings = services_->Current(*service);
                std::ignore = Apply(flags, settings);
                return services_->Store(*service, settings);
            });
            if (Succeeded(first)) first = result;
        }
        return first;
    }

private:
    result_t Apply(const tuva::vector_t<tuva::ServiceFlag>& flags, any_struct_t& settings) const {
        result_t first = tuva::sOk;
        for (const tuva::ServiceFlag& flag : flags) {
            const result_t result = SetMember(flag, settings);
            if (Succeeded(first)) first = result;
        }
        return first;
    }

    result_t SetMember(const tuva::ServiceFlag& flag, any_struct_t& settings) const {
        const tuva::string8_t name = tuva::text::Utf16ToUtf8(flag.name);
        const auto& fields = settings.descriptor()->fields;
        const auto field = std::ranges::find(fields, name, &tuva::SerObjFieldInfo::name);
        if (field == fields.end()) return tuva::eNotFound;
        if (field->flags & ~tuva::kOptionalField) return tuva::eInvalidType;  // not a single value

        // Optional members that the storage lacks would become empty, so read only this member.
        tuva::SerObjDescriptor descriptor = *settings.descriptor();
        descriptor.fields = {field, 1};
        any_struct_t changed(tuva::anydescrptr_t{settings.get(), &descriptor});
        const auto member = std::make_shared<Node>();
        member->Add(name, flag.value);
        const auto storage =
            OpenStorage(std::make_shared<Document>(member, Document::Kind::Text, nullptr, nullptr));
        const result_t result =
            services_->serializers_.As<tuva::IStructureXmlSerializer>()->Deserialize(changed, storage.get());
        if (Succeeded(result)) descriptor.operations->Move(changed.get(), settings.get());
        return result;
    }

    const tuva::InterfacePtr<ServiceManager> services_;
    std::map<Service*, tuva::vector_t<tuva::ServiceFlag>> flags_;
};

result_t ServiceManager::CreateTransaction(tuva::InterfacePtr<tuva::ISettingsTransaction>& transaction) {
    transaction = tuva::Make<Transaction>(*this);
    return tuva::sOk;
}

}  // namespace host
