// Structures as bytes for requests, and as text for traces.
#pragma once

#include "tuva/host/serialization.h"
#include "tuva/service_locator.h"

namespace product_platform {

class BinarySerializer {
public:
    explicit BinarySerializer(tuva::IServiceLocator& locator) : environment_(locator) {}

    // Without a descriptor the host is asked for it. A failure leaves the bytes as they were.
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

// One JSON object. Throws when the host can't write it.
tuva::string8_t FormatSerializable(tuva::anydescrptr_t structure, bool pretty = false);

// For trace statements, which never throw: they write "{serializable structure}" instead.
struct Formatted {
    tuva::anydescrptr_t structure;
};
tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const Formatted& formatted);

}  // namespace product_platform
