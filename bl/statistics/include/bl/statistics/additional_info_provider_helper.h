// The additional data that every product of the maker answers alike.
#pragma once

#include <mutex>

#include "bl/core/serialization.h"
#include "bl/statistics/additional_info.h"

namespace bl::statistics {

// Any thread. What fails throws and leaves the bytes as they were; 0x80000063 says that an id isn't known
// yet.
class AdditionalInfoProviderHelper {
public:
    using Bytes = tuva::vector_t<std::uint8_t>;

    AdditionalInfoProviderHelper(tuva::ITracer* tracer, tuva::IServiceLocator& locator)
        : tracer_(tracer), locator_(&locator) {}

    tuva::result_t SerializeProductFacts(Bytes& bytes) const;
    tuva::result_t SerializeAgreementAcceptance(Bytes& bytes) const;
    tuva::result_t SerializeDwelUserId(Bytes& bytes);
    tuva::result_t SerializeDwelHardwareId(Bytes& bytes);

    // The user may change, so the last id answers only while the portal's client doesn't.
    tuva::result_t GetDwelUserId(std::optional<tuva::Guid>& id);
    // Read once.
    tuva::result_t GetDwelHardwareId(std::optional<Bytes>& id);

    template <tuva::Serializable T>
    tuva::result_t Serialize(const T& record, Bytes& bytes) const {
        const tuva::result_t result =
            product_platform::BinarySerializer(*locator_).Serialize(record, bytes, &tuva::DescriptorOf<T>());
        if (Failed(result)) throw tuva::CheckResultFailedException(result) << "Serialize failed";
        return tuva::sOk;
    }

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;

    std::mutex lock_;  // guards the rest
    std::optional<tuva::Guid> userId_;
    std::optional<Bytes> hardwareId_;
};

}  // namespace bl::statistics
