#include "testing/fake_agreements.h"

#include <algorithm>

#include "tuva/text.h"

namespace vesp {

using namespace bl::agreements;
using namespace licensing::agreements;
using namespace tuva;

const AgreementDescription* FakeAgreements::Current(std::string_view id) const {
    const auto found = std::ranges::find(agreements, id, &Description::id);
    return found == agreements.end() ? nullptr : &*found;
}

// --- The service

result_t FakeAgreements::RegisterScheduledAgreements() {
    std::scoped_lock lock(mutex_);
    return RegisterAcceptanceFacts(staged);
}

result_t FakeAgreements::ScheduleRegisterAgreement(const Fact& fact) {
    std::scoped_lock lock(mutex_);
    if (Succeeded(changeResult)) staged.push_back(fact);
    return changeResult;
}

result_t FakeAgreements::ClearScheduledAgreements() {
    std::scoped_lock lock(mutex_);
    if (Succeeded(changeResult)) staged.clear();
    return changeResult;
}

result_t FakeAgreements::GetAgreements(vector_t<AgreementInfo>& infos) {
    std::scoped_lock lock(mutex_);
    infos.clear();
    for (const Description& agreement : agreements) {
        AgreementInfo info{agreement};
        Check(GetAcceptanceFact(agreement.id, info.m_acceptanceFact));
        if (Failed(GetAgreementPath(agreement, info.path))) info.path.clear();
        infos.push_back(info);
    }
    return sOk;
}

result_t FakeAgreements::IsAgreementAccepted(std::string_view id) {
    Fact fact;
    return GetAcceptedFact(id, fact);
}

result_t FakeAgreements::GetAcceptedFact(std::string_view id, Fact& fact) {
    std::scoped_lock lock(mutex_);
    for (const Fact& one : facts)
        if (one.accepted && one.agreementId == id) return fact = one, sOk;
    return sFalse;
}

result_t FakeAgreements::GetAgreementState(std::string_view id) {
    Fact fact;
    if (const result_t result = GetAcceptanceFact(id, fact); Failed(result)) return result;
    return fact.modificationTime == DateTime() ? eInvalidState : fact.accepted ? sOk : sFalse;
}

result_t FakeAgreements::IsAgreementKnown(std::string_view id) {
    std::scoped_lock lock(mutex_);
    return Current(id) ? sOk : sFalse;
}

result_t FakeAgreements::SetAgreementAccepted(std::string_view id, bool accepted) {
    return SetAgreementVersionAccepted(id, {}, accepted);
}

result_t FakeAgreements::SetAgreementVersionAccepted(std::string_view id, std::string_view version,
                                                     bool accepted) {
    std::scoped_lock lock(mutex_);
    if (Failed(changeResult)) return changeResult;
    for (Fact& other : facts)
        if (other.agreementId == id) other.accepted = false;
    return RegisterAcceptanceFact({string8_t(id), DateTime::Now(), accepted, string8_t(version)});
}

result_t FakeAgreements::SetAgreementsAccepted(const vector_t<AgreementAcceptance>& answers) {
    return Guarded(nullptr, [&] {
        for (const auto& [id, accepted] : answers) Answer(id, accepted);
    });
}

result_t FakeAgreements::GetAgreementPath(const Description& agreement, string16_t& path) {
    return FindAgreementPath({}, {}, agreement, {}, path);
}

result_t FakeAgreements::FindAgreementPath(std::u16string_view documents, std::u16string_view localization,
                                           const Description& agreement, std::u16string_view productType,
                                           string16_t& path) {
    path = string16_t(documents).append(productType).append(localization) +
           text::Cast<string16_t>(agreement.version);
    return withText.contains(agreement.id) ? sOk : eNotFound;
}

// --- The manager

result_t FakeAgreements::GetAgreements(vector_t<Description>& all) {
    std::scoped_lock lock(mutex_);
    return all = agreements, sOk;
}

result_t FakeAgreements::GetAuxiliaryAgreements(vector_t<Description>& all) {
    return all = auxiliary, sOk;
}

result_t FakeAgreements::RegisterAcceptanceFact(const Fact& fact) {
    return RegisterAcceptanceFacts({fact});
}

result_t FakeAgreements::RegisterAcceptanceFacts(const vector_t<Fact>& batch) {
    std::scoped_lock lock(mutex_);
    if (Failed(changeResult)) return changeResult;
    for (Fact fact : batch) {
        if (!Current(fact.agreementId)) agreements.push_back({fact.agreementId, "1", "explicit"});
        if (fact.version.empty()) fact.version = Current(fact.agreementId)->version;
        std::erase_if(facts, [&](const Fact& old) {
            return old.agreementId == fact.agreementId && old.version == fact.version;
        });
        facts.push_back(fact);
    }
    return sOk;
}

result_t FakeAgreements::GetAcceptanceFact(std::string_view id, Fact& fact) {
    std::scoped_lock lock(mutex_);
    const Description* const agreement = Current(id);
    if (!agreement) return eNotFound;
    if (Failed(GetAcceptanceFact(AgreementKey{agreement->id, agreement->version}, fact)))
        fact = {agreement->id, {}, false, agreement->version};
    return sOk;
}

result_t FakeAgreements::GetAcceptanceFact(const AgreementKey& key, Fact& fact) {
    std::scoped_lock lock(mutex_);
    for (const Fact& one : facts)
        if (one.agreementId == key.id && one.version == key.version) return fact = one, sOk;
    return eNotFound;
}

result_t FakeAgreements::GetAllAcceptanceFacts(vector_t<Fact>& all) {
    std::scoped_lock lock(mutex_);
    return all = facts, sOk;
}

result_t FakeAgreements::GetAllAcceptanceFactInfos(vector_t<AcceptanceFactInfo>& all) {
    std::scoped_lock lock(mutex_);
    all.clear();
    for (const auto& [id, time, accepted, version] : facts)
        all.push_back({id, version, time, accepted ? AgreementState::Accepted : AgreementState::Rejected});
    return sOk;
}

result_t FakeAgreements::IsFeatureAllowed(std::uint32_t featureId) {
    return allowedFeatures.contains(featureId) ? sOk : sFalse;
}

}  // namespace vesp
