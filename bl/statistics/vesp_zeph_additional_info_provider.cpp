#include "bl/core/package.h"
#include "bl/partner/bundle_storage.h"
#include "bl/statistics/additional_info_provider_helper.h"
#include "bl/vpn_features/product_facts.h"
#include "os_statistics.h"

namespace bl::statistics {

using namespace product_platform;

namespace {

class VespZephAdditionalInfoProvider final : public tuva::Implements<IZephAdditionalInfoProvider> {
public:
    static constexpr tuva::ClassId kClassId = kAdditionalInfoProviderClass;

    explicit VespZephAdditionalInfoProvider(tuva::IServiceLocator& locator)
        : environment_(locator), osStatistics_(BuildOsStatisticInfo()), helper_(tracer(), locator) {}

    tuva::result_t GetAdditionalInfo(tuva::SerId requestId, tuva::vector_t<std::uint8_t>& bytes) override {
        try {
            TUVA_TRACE(tracer(), 700)
                << "Additional data for id: "
                << tuva::trace::WriteHex32{static_cast<std::uint32_t>(requestId)} << " required.";
            switch (requestId) {
                case ProductStatisticInfo::kSerId:
                    return SerializeProductStatistics(bytes);
                case licensing::agreements::AgreementAcceptanceStatistic::kSerId:
                    return helper_.SerializeAgreementAcceptance(bytes);
                case DwelHardwareId::kSerId:
                    return helper_.SerializeDwelHardwareId(bytes);
                case ProductFacts::kSerId:
                    return helper_.SerializeProductFacts(bytes);
                case OsStatisticInfo::kSerId:
                    return SerializeOsStatistics(bytes);
                case DwelUserId::kSerId:
                    return helper_.SerializeDwelUserId(bytes);
            }
        } catch (...) {
            // The request is sent without this record.
            std::ignore = tuva::handle_current_exception(tracer());
        }
        return tuva::eNotFound;
    }

private:
    tuva::ITracer* tracer() const { return environment_.tracer.get(); }

    tuva::result_t SerializeProductStatistics(tuva::vector_t<std::uint8_t>& bytes) const {
        return helper_.Serialize(ProductStatisticInfo{.bundleProductType = ReadBundleProductType()}, bytes);
    }
    tuva::result_t SerializeOsStatistics(tuva::vector_t<std::uint8_t>& bytes) const {
        return helper_.Serialize(osStatistics_, bytes);
    }

    // Returns 0, standalone, unless another type is stored.
    std::uint8_t ReadBundleProductType() const {
        tuva::InterfacePtr<IBundleStandaloneStorage> storage;
        if (Failed(tuva::TraceFailure(tracer(), tuva::GetInterfaceNoThrow(*environment_.locator, storage),
                                      "tuva::GetInterface(GetServiceLocator(), storage.Ref())")))
            return 0;
        std::uint32_t type = 0;
        if (!storage->GetInstallationType(type)) {
            TUVA_TRACE(tracer(), 700) << "ReadBundle error";
        }
        TUVA_TRACE(tracer(), 700) << "ReadBundle value:" << type;
        return static_cast<std::uint8_t>(type);
    }

    const tuva::ObjectEnvironment environment_;
    const OsStatisticInfo osStatistics_;
    AdditionalInfoProviderHelper helper_;
};

}  // namespace

// Registered only by class: the host finds the platform's provider by the interface.
extern const ServiceObject kVespZephAdditionalInfoProvider{
    VespZephAdditionalInfoProvider::kClassId, {}, &ServiceObject::Create<VespZephAdditionalInfoProvider>};

}  // namespace bl::statistics
