#include "bl/core/serialization.h"

#include "ostrel/root.h"
#include "tuva/host/json.h"

namespace product_platform {

using namespace tuva;

result_t BinarySerializer::Serialize(const void* structure, SerId id, const SerObjDescriptor* descriptor,
                                     vector_t<std::uint8_t>& bytes) const {
    ITracer* const tracer = environment_.tracer.get();
    if (!descriptor) {
        InterfacePtr<IMetaInfoProvider> types;
        result_t result = TUVA_TRY(tracer, GetInterfaceNoThrow(*environment_.locator, types));
        if (Succeeded(result)) result = TUVA_TRY(tracer, types->GetMetaInfo(id, &descriptor));
        if (Failed(result)) return result;
    }
    InterfacePtr<IBinarySerializer> serializer;
    result_t result = TUVA_TRY(tracer, GetInterfaceNoThrow(*environment_.locator, serializer));
    if (Failed(result)) return result;

    void* buffer = nullptr;
    std::uint32_t size = 0;
    const abi_v1_allocator& allocator = environment_.allocator;
    result = TUVA_TRY(tracer, serializer->Serialize(structure, *descriptor, allocator, &buffer, size));
    if (Failed(result)) return result;
    const auto free = [&](void* memory) { allocator.deallocate(memory); };
    const std::unique_ptr<void, decltype(free)> owner(buffer, free);
    if (!buffer || size == 0) {
        TUVA_TRACE(tracer, 300) << "Failed to serialize data";
        return eUnspecifiedError;
    }
    const auto* const first = static_cast<const std::uint8_t*>(buffer);
    bytes = vector_t<std::uint8_t>(first, first + size);
    return sOk;
}

string8_t FormatSerializable(anydescrptr_t structure, bool pretty) {
    IServiceLocator* const locator = ost_tuva::GetSL();
    if (!locator) throw GetInterfaceException(IJsonStorageFactory2::kIid, 0, eNotReady);
    return WriteObjectAsJson(*locator, structure, pretty);
}

trace::TraceStream& operator<<(trace::TraceStream& out, const Formatted& formatted) {
    try {
        return out << std::string_view(FormatSerializable(formatted.structure));
    } catch (...) {
        return out << "{serializable structure}";
    }
}

}  // namespace product_platform
