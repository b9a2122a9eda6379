// Stores the settings records of services, and notifies subscribers of changes.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <mutex>

#include "host/framework/events.h"
#include "tuva/host/serialization.h"
#include "tuva/host/service_settings.h"

namespace host {

struct ServiceDefinition {
    std::u16string name;
    tuva::ClassId clsid{};
    tuva::any_struct_t defaults;  // empty if the service has no settings
    bool constant = false;        // SetServiceSettings and SetFlags refuse changes
    // Passes a newly stored record to the module's object that uses it.
    std::function<void(const tuva::any_struct_t& settings)> deliver = {};
    std::vector<std::string> profiles = {};  // of the older framework, which use the record
    bool isUsersChoice = false;              // users can export and import the record
    // In an imported record, replaces values that a file must not choose.
    std::function<void(tuva::any_struct_t& imported, const tuva::any_struct_t& own)> restore = {};
};

class ServiceManager final
    : public tuva::Implements<tuva::IServiceManager, tuva::ISettingsChangedSubscription,
                              tuva::IServiceSettingsSubscription> {
public:
    ServiceManager(tuva::InterfacePtr<tuva::IStorage> storage,
                   tuva::InterfacePtr<tuva::ISerializerFactory> serializers);

    void Define(ServiceDefinition definition);
    std::vector<const ServiceDefinition*> GetDefinitions();
    // Returns the record with which a service of the host starts, as customized by the module.
    tuva::any_struct_t GetStartSettings(std::u16string_view name);

    tuva::result_t GetServiceSettings(std::u16string_view name, tuva::any_struct_t& settings) override;
    tuva::result_t SetServiceSettings(std::u16string_view name, const tuva::any_struct_t& settings) override;
    tuva::result_t GetServiceList(tuva::vector_t<tuva::string16_t>& names) override;
    tuva::result_t GetServiceSettings2(tuva::ClassId service, tuva::any_struct_t& settings,
                                       std::uint32_t& revision) override;
    tuva::result_t UpdateServiceSettings(tuva::ClassId service, std::uint32_t initiator,
                                         tuva::ISettingsModifier* modifier, std::uint32_t& revision) override;
    tuva::result_t TryUpdateServiceSettings(tuva::ClassId service, std::uint32_t initiator,
                                            const tuva::any_struct_t& settings,
                                            std::uint32_t revision) override;
    tuva::result_t GetServiceConfig(std::u16string_view name, tuva::any_struct_t& defaults) override;
    tuva::result_t CreateTransaction(tuva::InterfacePtr<tuva::ISettingsTransaction>& transaction) override;
    tuva::result_t FlushSettings() override;

    tuva::result_t Subscribe(tuva::ISettingsChangedEvent* sink) override { return changes_.Subscribe(sink); }
    tuva::result_t Unsubscribe(tuva::ISettingsChangedEvent* sink) override;
    tuva::result_t SubscribeToService(std::u16string_view name, tuva::ISettingsChangedEvent* sink) override;
    tuva::result_t Subscribe(tuva::IServiceSettingsEvents* sink) override { return starts_.Subscribe(sink); }
    tuva::result_t Unsubscribe(tuva::IServiceSettingsEvents* sink) override {
        return starts_.Unsubscribe(sink);
    }

private:
    struct Change {
        std::uint32_t revision;
        tuva::any_struct_t settings;
    };
    struct Service {
        ServiceDefinition definition;
        tuva::any_struct_t stored;  // empty while the defaults apply
        std::uint32_t revision = 0;
        std::recursive_mutex updates;  // allows one change at a time
        std::deque<Change> untold;
        bool telling = false;
        tuva::EventList<tuva::ISettingsChangedEvent> subscribers;
    };
    class Transaction;

    Service* Find(std::u16string_view name);
    Service* Find(tuva::ClassId clsid);
    tuva::any_struct_t Current(Service& service);
    void Load(Service& service);
    tuva::result_t Store(Service& service, const tuva::any_struct_t& settings);
    tuva::result_t Update(Service& service, const std::function<tuva::result_t()>& change);
    void Tell(Service& service);
    tuva::InterfacePtr<tuva::IStorage> NodeOf(const Service& service);

    const tuva::InterfacePtr<tuva::IStorage> storage_;
    const tuva::InterfacePtr<tuva::ISerializerFactory> serializers_;
    std::mutex mutex_;  // guards the services, which are never removed
    std::map<tuva::ClassId, Service> services_;
    tuva::EventList<tuva::ISettingsChangedEvent> changes_;
    tuva::EventList<tuva::IServiceSettingsEvents> starts_;
};

}  // namespace host
