#include "tuva/host/json.h"

namespace tuva {
namespace {

void CheckCall(result_t result, std::string_view what) {
    if (Failed(result)) throw CheckResultFailedException(result) << what;
}

void CheckSerialized(result_t result, std::string_view what, const SerializationError& error) {
    if (Succeeded(result)) return;
    throw CheckResultFailedException(result) << what << ", Object name: " << error.object
                                             << ", Field name: " << error.field << ", Index: " << error.index;
}

InterfacePtr<IStorageSerializer2> GetSerializer(IServiceLocator& locator) {
    InterfacePtr<IStorageSerializer2> serializer;
    CheckCall(GetInterfaceNoThrow(locator, serializer), "Failed to get tuva::IStorageSerializer2");
    return serializer;
}

}  // namespace

void SerializeToStorage(IServiceLocator& locator, IStorage& storage, anydescrptr_t structure) {
    const auto serializer = GetSerializer(locator);
    SerializationError error;
    const result_t result = serializer->Serialize(structure, &storage, &error);
    CheckSerialized(result, "Serialize", error);
    CheckCall(storage.Flush(), "IStorage::Flush");
}

string8_t WriteObjectAsJson(IServiceLocator& locator, anydescrptr_t structure, bool pretty) {
    string8_t text;
    InterfacePtr<IStorage> document;
    const auto factory = Get<IJsonStorageFactory2>(locator);
    CheckCall(factory->CreateJsonStorage(CreateIOFromBuffer(text).get(), pretty, document),
              "CreateJsonStorage");
    SerializeToStorage(locator, *document, structure);
    return text;
}

void DeserializeJson(IServiceLocator& locator, std::string_view text, any_struct_t& structure) {
    InterfacePtr<IJsonStorageFactory> factory;
    CheckCall(GetInterfaceNoThrow(locator, factory), "Failed to get tuva::IJsonStorageFactory");
    InterfacePtr<IStorage> document;
    CheckCall(factory->OpenJsonStorage(CreateIOFromCopy(text).get(), true, document), "OpenJsonStorage");
    SerializationError error;
    const result_t result = GetSerializer(locator)->Deserialize(structure, document.get(), &error);
    CheckSerialized(result, "Deserialize", error);
}

}  // namespace tuva
