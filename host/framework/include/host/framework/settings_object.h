// Objects of the module that work by a settings record, which the host keeps for them.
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

// The object of the definition's class gets the stored record through `init` before anybody gets the object,
// and every later record through `set`, as long as it exists. Others wait for `init`, so that only takes the
// record over.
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
