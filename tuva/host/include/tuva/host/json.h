// Converts structures to JSON and back. All functions throw if a service of the host is missing or fails.
#pragma once

#include "tuva/host/serialization.h"
#include "tuva/service_locator.h"

namespace tuva {

// Also flushes the storage.
void SerializeToStorage(IServiceLocator& locator, IStorage& storage, anydescrptr_t structure);

// Returns an object with the structure's fields in their order.
string8_t WriteObjectAsJson(IServiceLocator& locator, anydescrptr_t structure, bool pretty = false);

// Fields that the text lacks keep their values, except that optional ones become empty. On failure, nothing
// changes.
void DeserializeJson(IServiceLocator& locator, std::string_view text, any_struct_t& structure);
template <Serializable T>
void DeserializeJson(IServiceLocator& locator, std::string_view text, T& structure) {
    any_struct_t read(structure);
    DeserializeJson(locator, text, read);
    structure = std::move(Cast<T>(read));
}

}  // namespace tuva
