// Structures as JSON, through the services of the host. All of these throw when one is missing or refuses.
#pragma once

#include "tuva/host/serialization.h"
#include "tuva/service_locator.h"

namespace tuva {

// Writes the structure into a storage of any kind, and flushes it.
void SerializeToStorage(IServiceLocator& locator, IStorage& storage, anydescrptr_t structure);

// One object with the structure's fields as its members, in their order.
string8_t WriteObjectAsJson(IServiceLocator& locator, anydescrptr_t structure, bool pretty = false);

// Members that the text lacks stay as they are in the structure, and a failure changes nothing.
void DeserializeJson(IServiceLocator& locator, std::string_view text, any_struct_t& structure);
template <Serializable T>
void DeserializeJson(IServiceLocator& locator, std::string_view text, T& structure) {
    any_struct_t read(structure);
    DeserializeJson(locator, text, read);
    structure = std::move(Cast<T>(read));
}

}  // namespace tuva
