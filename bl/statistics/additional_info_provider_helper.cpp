#include "bl/statistics/additional_info_provider_helper.h"

#include <algorithm>

#include "bl/agreements/agreements_manager.h"
#include "bl/portal/identity.h"
#include "bl/vpn_features/product_facts.h"

namespace bl::statistics {

using namespace licensing::agreements;
using tuva::result_t;

result_t AdditionalInfoProviderHelper::SerializeProductFacts(Bytes& bytes) const {
    ProductFacts facts;
    tuva::Check(tuva::Get<IProductFactsProvider>(*locator_)->GetProductFacts(facts));
    return Serialize(facts, bytes);
}

result_t AdditionalInfoProviderHelper::SerializeAgreementAcceptance(Bytes& bytes) const {
    TUVA_TRACE(tracer_.get(), 700) << "Initialization of agreement manager";
    const auto manager = tuva::Get<IAgreementsManager>(*locator_);
    tuva::vector_t<AgreementDescription> agreements, auxiliary;
    tuva::vector_t<AgreementAcceptanceFact> facts;
    tuva::Check(manager->GetAgreements(agreements));
    tuva::Check(manager->GetAuxiliaryAgreements(auxiliary));
    tuva::Check(manager->GetAllAcceptanceFacts(facts));

    AgreementAcceptanceStatistic statistic;
    for (const AgreementAcceptanceFact& fact : facts) {
        const auto isMeant = [&](const AgreementDescription& one) { return one.id == fact.agreementId; };
        if (std::ranges::none_of(agreements, isMeant) && std::ranges::none_of(auxiliary, isMeant)) continue;
        const bool accepted = fact.accepted && fact.modificationTime != tuva::DateTime();
        statistic.acceptanceFacts.push_back(
            {fact.agreementId, fact.version, accepted, fact.modificationTime});
        TUVA_TRACE(tracer_.get(), 800) << "Add statistics " << fact.agreementId << ", accepted - " << accepted
                                       << ", time - " << fact.modificationTime;
    }
    return Serialize(statistic, bytes);
}

result_t AdditionalInfoProviderHelper::SerializeDwelUserId(Bytes& bytes) {
    std::optional<tuva::Guid> dwelUserId;
    const result_t result = TUVA_TRY(tracer_.get(), GetDwelUserId(dwelUserId));
    return Failed(result) ? result : Serialize(DwelUserId{*dwelUserId}, bytes);
}

result_t AdditionalInfoProviderHelper::SerializeDwelHardwareId(Bytes& bytes) {
    std::optional<Bytes> dwelHardwareId;
    const result_t result = TUVA_TRY(tracer_.get(), GetDwelHardwareId(dwelHardwareId));
    return Failed(result) ? result : Serialize(DwelHardwareId{*dwelHardwareId}, bytes);
}

result_t AdditionalInfoProviderHelper::GetDwelUserId(std::optional<tuva::Guid>& id) {
    if (const auto client = tuva::TryGet<ITolkClientInfoProvider>(*locator_)) {
        tuva::string8_t text;
        const result_t result = client->GetUserId(text);
        if (Failed(result)) throw tuva::CheckResultFailedException(result) << "Can't get user id";
        id = tuva::GuidFromString(text);
        TUVA_TRACE(tracer_.get(), 700) << "userId = {" << tuva::FormatGuid(*id) << "}";
        std::scoped_lock lock(lock_);
        userId_ = id;
    } else {
        std::scoped_lock lock(lock_);
        id = userId_;
    }
    if (id) return tuva::sOk;
    TUVA_TRACE(tracer_.get(), 700) << "ITolkClientInfoProvider not ready";
    return tuva::eNotReady;
}

result_t AdditionalInfoProviderHelper::GetDwelHardwareId(std::optional<Bytes>& id) {
    {
        std::scoped_lock lock(lock_);
        id = hardwareId_;
    }
    if (id) return tuva::sOk;
    const auto provider = tuva::TryGet<tolk::facade::IDeviceInfoProvider>(*locator_);
    if (!provider) {
        TUVA_TRACE(tracer_.get(), 700) << "IDeviceInfoProvider not ready";
        return tuva::eNotReady;
    }
    tolk::facade::DeviceInfo device;
    const result_t result = provider->GetDeviceInfo(device);
    if (Failed(result)) throw tuva::CheckResultFailedException(result) << "GetDwelHardwareId failed";
    const tuva::Guid guid = tuva::GuidFromString(device.hardwareId);
    id.emplace(guid.begin(), guid.end());
    TUVA_TRACE(tracer_.get(), 700) << "hardwareId = {" << tuva::FormatGuid(guid) << "} (" << guid.size()
                                   << " bytes)";
    std::scoped_lock lock(lock_);
    hardwareId_ = id;
    return tuva::sOk;
}

}  // namespace bl::statistics
