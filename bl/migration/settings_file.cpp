#include "bl/migration/settings_file.h"

#include "tuva/exception.h"

namespace bl::upgrade::tuva_settings_operations {

using namespace tuva;

namespace {

constexpr std::string_view kRegistrySignature = "VXsw";

std::string_view AsText(std::span<const std::uint8_t> blob) {
    return {reinterpret_cast<const char*>(blob.data()), blob.size()};
}

result_t OpenDocument(IServiceLocator& locator, ITracer* tracer, std::span<const std::uint8_t> blob,
                      InterfacePtr<IStorage>& root) {
    const auto memoryIo = CreateIOFromCopy(AsText(blob));
    InterfacePtr<IXmlStorageFactory2> factory;
    Check(GetInterfaceNoThrow(locator, factory));
    return TraceFailure(tracer, factory->CreateXmlStorageFromIO(memoryIo.get(), false, root),
                        "xmlStorageFactory->OpenXmlStorage(memoryIo, false, rootStorage.Ref())");
}

}  // namespace

bool IsTuvaSettingsBlob(std::span<const std::uint8_t> blob) {
    Check(blob.size() >= kRegistrySignature.size());
    return !AsText(blob).starts_with(kRegistrySignature);
}

result_t LoadOstrelSettings(IServiceLocator& locator, std::span<const std::uint8_t> blob,
                            vector_t<std::uint8_t>& registry) {
    const auto tracer = TryGet<ITracer>(locator);
    return Guarded(tracer.get(), [&] {
        InterfacePtr<IStorage> root, node;
        if (const result_t result = OpenDocument(locator, tracer.get(), blob, root); Failed(result))
            return result;
        if (const result_t result = root->GetNode(OstrelSettingsNodeName, node); Failed(result))
            return TraceFailure(tracer.get(), result,
                                "rootStorage->GetNode(OstrelSettingsNodeName, ostrelSettingsStorage.Ref())");
        variant_t value;
        if (const result_t result = node->GetValue(OstrelSettingsValueName, value); Failed(result))
            return TraceFailure(
                tracer.get(), result,
                "ostrelSettingsStorage->GetValue(OstrelSettingsValueName, ostrelSettings, 0)");
        if (value.type() != VariantType::Bytes) return eInvalidType;
        registry = std::move(*value.Get<variant_t::Bytes>());
        return sOk;
    });
}

result_t LoadTuvaSettings(IServiceLocator& locator, std::span<const std::uint8_t> blob,
                          InterfacePtr<IStorage>& tuvaSettings, InterfacePtr<IStorage>& persistentData,
                          bool removeTolkData) {
    const auto tracer = TryGet<ITracer>(locator);
    return Guarded(tracer.get(), [&] {
        InterfacePtr<IStorage> root, settings, data;
        if (const result_t result = OpenDocument(locator, tracer.get(), blob, root); Failed(result))
            return result;
        if (const result_t result = root->GetNode(TuvaSettingsNodeName, settings); Failed(result))
            return TraceFailure(tracer.get(), result,
                                "rootStorage->GetNode(TuvaSettingsNodeName, tuvaSettingsStorage)");
        if (const result_t result = root->GetNode(PersistentDataNodeName, data); Failed(result)) {
            TUVA_TRACE(tracer.get(), 300)
                << "LoadTuvaSettings: failed to load node persistentData, err: " << result;
        } else if (removeTolkData) {
            TUVA_TRACE(tracer.get(), 700) << "TOLK creds found, try removing TOLK persistent data";
            const result_t removed =
                RemovePersistentStorageNode(tracer.get(), *data, TolkPersistentDataNodeName);
            if (Failed(removed))
                return TraceFailure(tracer.get(), removed,
                                    "RemovePersistentStorageNode(GetTracer(), *persistentSettingsStorage, "
                                    "TolkPersistentDataNodeName)");
        }
        tuvaSettings = std::move(settings);
        persistentData = std::move(data);
        return sOk;
    });
}

result_t RemovePersistentStorageNode(ITracer* tracer, IStorage& persistentData,
                                     std::u16string_view componentName) {
    std::uint32_t count = 0;
    if (const result_t result = persistentData.GetNodesCount(count); Failed(result))
        return TraceFailure(tracer, result, "storage->GetNodesCount(nodeCount)");
    for (std::uint32_t i = 0; i < count; ++i) {
        InterfacePtr<IStorage> node;
        if (const result_t result = persistentData.GetNode(i, node); Failed(result))
            return TraceFailure(tracer, result, "storage->GetNode(i, node.Ref())");
        variant_t name;
        if (const result_t result = node->GetValue("name", name); result != sOk) {
            TUVA_TRACE(tracer, 700) << "Failed to get value 'name', code " << result << ", skip node #" << i;
            continue;
        }
        Check(name.type() == VariantType::String16);
        if (*name.Get<string16_t>() != componentName) continue;
        TUVA_TRACE(tracer, 700) << "Removing persistent data: " << componentName;
        if (const result_t result = TUVA_TRY(tracer, node->RemoveNode("data")); Failed(result)) return result;
    }
    return sOk;
}

}  // namespace bl::upgrade::tuva_settings_operations
