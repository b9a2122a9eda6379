// Serializes the records that both additional info providers of this folder support.
#pragma once

#include <mutex>

#include "bl/core/serialization.h"
#include "bl/statistics/additional_info.h"

namespace bl::statistics {

// Thread-safe. Failures throw and leave the bytes unchanged. Returns 0x80000063 if an ID was never read and
// its service is missing.
class AdditionalInfoProviderHelper {
public:
    using Bytes = tuva::vector_t<std::uint8_t>;

    AdditionalInfoProviderHelper(tuva::ITracer* tracer, tuva::IServiceLocator& locator)
        : tracer_(tracer), locator_(&locator) {}

    tuva::result_t SerializeProductFacts(Bytes& bytes) const;
    tuva::result_t SerializeAgreementAcceptance(Bytes& bytes) const;
    tuva::result_t SerializeDwelUserId(Bytes& bytes);
    tuva::result_t SerializeDwelHardwareId(Bytes& bytes);

    // The user may change, so the last ID is used only while the portal's client is missing.
    tuva::result_t GetDwelUserId(std::optional<tuva::Guid>& id);
    // Keeps the ID after the first success.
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
