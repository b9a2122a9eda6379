// Connects objects of the module to the settings records that the host stores for them.
#pragma once

#include "host/framework/service_locator.h"
#include "host/framework/service_manager.h"

namespace host {
namespace detail {

template <class I, class Settings>
tuva::result_t Hand(tuva::IObject& object, tuva::result_t (I::*operation)(Settings),
                    const tuva::any_struct_t& settings) {
    tuva::InterfacePtr<I> target;
    tuva::Check(object.QueryInterface(I::kIid, target.PutVoid()));
    const auto& record = Cast<std::remove_cvref_t<std::remove_pointer_t<Settings>>>(settings);
    if constexpr (std::is_pointer_v<Settings>) {
        return (target.get()->*operation)(&record);
    } else {
        return (target.get()->*operation)(record);
    }
}

}  // namespace detail

// The module's object of the definition's class receives the current record through `init` before any caller
// receives the object, and later records through `set`. Other threads wait for `init`, so it must only accept
// the record.
template <class Init, class Set>
void DefineSettingsObject(ServiceLocator& locator, ServiceManager& services, ServiceDefinition definition,
                          Init init, Set set) {
    const tuva::ClassId clsid = definition.clsid;
    locator.SetInitializer(clsid, [&services, name = definition.name, init](tuva::IObject& object) {
        tuva::any_struct_t settings;
        tuva::Check(services.GetServiceSettings(name, settings));
        return detail::Hand(object, init, settings);
    });
    definition.deliver = [&locator, clsid, set](const tuva::any_struct_t& settings) {
        if (!locator.IsInitialized(clsid)) return;
        if (const auto object = tuva::TryGet<tuva::IObject>(locator, Code(clsid)))
            tuva::Check(detail::Hand(*object, set, settings));
    };
    services.Define(std::move(definition));
}

}  // namespace host
