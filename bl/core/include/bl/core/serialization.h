// Converts structures to bytes, and to text for traces.
#pragma once

#include "tuva/host/serialization.h"
#include "tuva/service_locator.h"

namespace product_platform {

class BinarySerializer {
public:
    explicit BinarySerializer(tuva::IServiceLocator& locator) : environment_(locator) {}

    // If `descriptor` is null, the host provides it. Leaves `bytes` unchanged on failure.
    template <tuva::Serializable T>
    tuva::result_t Serialize(const T& structure, tuva::vector_t<std::uint8_t>& bytes,
                             const tuva::SerObjDescriptor* descriptor = nullptr) const {
        return Serialize(&structure, T::kSerId, descriptor, bytes);
    }

private:
    tuva::result_t Serialize(const void* structure, tuva::SerId id, const tuva::SerObjDescriptor* descriptor,
                             tuva::vector_t<std::uint8_t>& bytes) const;

    const tuva::ObjectEnvironment environment_;
};

// Returns a JSON object. Throws if the host can't write it.
tuva::string8_t FormatSerializable(tuva::anydescrptr_t structure, bool pretty = false);

// For trace statements. Writes "{serializable structure}" instead of throwing.
struct Formatted {
    tuva::anydescrptr_t structure;
};
tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const Formatted& formatted);

}  // namespace product_platform
