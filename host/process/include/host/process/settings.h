// Helpers for a folder's settings records, and for its lines of host.ini.
//
//   host.services->Define(Named(u"NewsServer", tuva::any_struct_t(ServerSettings())));  // its own service
//   DefineSettingsObject(*host.locator, *host.services, ...);                           // a module's object
#pragma once

#include "host/framework/settings_object.h"

namespace host {

// Defines a service that is known only by its name.
ServiceDefinition Named(std::u16string_view name, tuva::any_struct_t defaults = {});

// For ServiceDefinition::restore. Ignores records of other types, which are rejected later.
template <tuva::Serializable T>
auto Restore(void (*restore)(T& imported, const T& own)) {
    return [restore](tuva::any_struct_t& imported, const tuva::any_struct_t& own) {
        if (T* const record = imported.As<T>()) restore(*record, Cast<T>(own));
    };
}

// Accepts "12" and "0xC". Throws std::runtime_error.
std::uint32_t OptionNumber(std::string_view text);

}  // namespace host
