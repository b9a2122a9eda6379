// A fake of the agreements service and its manager, with lists that tests fill and read. Answered agreements
// become known. It sends no events; fire them in the test.
//
//   const auto fake = tuva::Make<vesp::FakeAgreements>("Eula", "Zeph");   // these are accepted
//   Put<bl::agreements::IAgreementsService>(fake);
#pragma once

#include <mutex>
#include <set>

#include "bl/agreements/agreements_path.h"
#include "bl/agreements/agreements_service.h"
#include "bl/agreements/feature_permission.h"

namespace vesp {

class FakeAgreements final
    : public tuva::Implements<bl::agreements::IAgreementsService, bl::agreements::IAgreementsPath,
                              licensing::agreements::IAgreementsManager,
                              licensing::agreements::IFeatureAllowedChecker> {
public:
    using result_t = tuva::result_t;
    using Description = licensing::agreements::AgreementDescription;
    using Fact = licensing::agreements::AgreementAcceptanceFact;

    template <class... Ids>
    explicit FakeAgreements(const Ids&... accepted) {
        (Answer(accepted, true), ...);
    }

    void Answer(std::string_view id, bool accepted) { tuva::Check(SetAgreementAccepted(id, accepted)); }

    // Use these only while no other thread uses the fake.
    tuva::vector_t<Description> agreements, auxiliary;
    tuva::vector_t<Fact> facts, staged;
    std::set<std::uint32_t> allowedFeatures;
    std::set<tuva::string8_t> withText;  // their paths are documents + product type + localization + version
    result_t changeResult = tuva::sOk;   // on failure, nothing changes

    result_t RegisterScheduledAgreements() override;
    result_t ScheduleRegisterAgreement(const Fact& fact) override;
    result_t ClearScheduledAgreements() override;
    result_t GetAgreements(tuva::vector_t<bl::agreements::AgreementInfo>& infos) override;
    result_t IsAgreementAccepted(std::string_view id) override;
    result_t GetAcceptedFact(std::string_view id, Fact& fact) override;
    result_t GetAgreementState(std::string_view id) override;
    result_t IsAgreementKnown(std::string_view id) override;
    result_t SetAgreementAccepted(std::string_view id, bool accepted) override;
    result_t SetAgreementVersionAccepted(std::string_view id, std::string_view version,
                                         bool accepted) override;
    result_t SetAgreementsAccepted(
        const tuva::vector_t<bl::agreements::AgreementAcceptance>& answers) override;

    result_t GetAgreementPath(const Description& agreement, tuva::string16_t& path) override;
    result_t FindAgreementPath(std::u16string_view documents, std::u16string_view localization,
                               const Description& agreement, std::u16string_view productType,
                               tuva::string16_t& path) override;

    result_t GetAgreements(tuva::vector_t<Description>& all) override;
    result_t GetAuxiliaryAgreements(tuva::vector_t<Description>& all) override;
    result_t RegisterAcceptanceFact(const Fact& fact) override;
    result_t RegisterAcceptanceFacts(const tuva::vector_t<Fact>& batch) override;
    result_t GetAcceptanceFact(std::string_view id, Fact& fact) override;
    result_t GetAcceptanceFact(const licensing::agreements::AgreementKey& key, Fact& fact) override;
    result_t GetAllAcceptanceFacts(tuva::vector_t<Fact>& all) override;
    result_t GetAllAcceptanceFactInfos(
        tuva::vector_t<licensing::agreements::AcceptanceFactInfo>& all) override;

    result_t IsFeatureAllowed(std::uint32_t featureId) override;

private:
    const Description* Current(std::string_view id) const;

    std::recursive_mutex mutex_;
};

}  // namespace vesp
