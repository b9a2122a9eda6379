// Changes the settings of a service:
//
//   tuva::ModifyServiceSettings<NewsSettings>(manager, kNewsClass, [&](NewsSettings& settings) { ... });
#pragma once

#include "tuva/host/service_settings.h"

namespace tuva {

inline constexpr std::uint32_t kChangedByUser = 1;

// `change` runs before the function returns. If it returns 0 or void, the changed settings are stored.
template <Serializable Settings, class Change>
result_t ModifyServiceSettings(IServiceManager& manager, ClassId service, Change change,
                               std::uint32_t initiator = kChangedByUser) {
    struct Modifier final : Implements<ISettingsModifier> {
        explicit Modifier(Change change) : change(std::move(change)) {}
        result_t Modify(any_struct_t& settings) override {
            Settings* const record = settings.As<Settings>();
            return record ? Guarded(ModuleTracer(), [&] { return change(*record); }) : eWrongServiceSettings;
        }
        Change change;
    };
    std::uint32_t revision = 0;
    return manager.UpdateServiceSettings(service, initiator, Make<Modifier>(std::move(change)).get(),
                                         revision);
}

}  // namespace tuva
