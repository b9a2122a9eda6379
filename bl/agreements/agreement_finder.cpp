/*
 * Looks up one agreement description in the manager's lists, by ID, by ID and version, or by the
 * latest accepted answer. Each successful lookup ends in Find, which copies the match into the
 * output and otherwise leaves it alone. Nothing is cached, so each valid filter asks the manager
 * anew.
 */
#include "bl/agreements/agreement_finder.h"

#include "tuva/exception.h"

namespace product_platform {

using bl::agreements::AgreementFilter;
using licensing::agreements::AgreementAcceptanceFact;
using tuva::result_t;

result_t AgreementFinder::TryFind(const AgreementFilter& filter, Agreement& agreement) const {
    switch (filter.type) {
        case AgreementFilter::ById:
            return Find(filter.id, std::nullopt, agreement);
        case AgreementFilter::LastAccepted:
            return FindLastAccepted(filter.id, agreement);
        case AgreementFilter::ByIdAndVersion:
            if (filter.version) return Find(filter.id, *filter.version, agreement);
            TUVA_TRACE(tracer_, 300) << "Argument 'filter.version' is empty";
            return tuva::eInvalidArgument;
    }
    TUVA_TRACE(tracer_, 300) << "Unexpected value 'type': " << static_cast<std::uint32_t>(filter.type);
    return tuva::eInvalidArgument;
}

result_t AgreementFinder::Find(std::string_view id, std::optional<std::string_view> version,
                               Agreement& agreement) const {
    for (const auto list : {&Manager::GetAgreements, &Manager::GetAuxiliaryAgreements}) {
        tuva::vector_t<Agreement> agreements;
        if (const result_t result = TUVA_TRY(tracer_, (manager_.*list)(agreements)); Failed(result))
            return result;
        for (const Agreement& candidate : agreements)
            if (candidate.id == id && (!version || candidate.version == *version))
                return agreement = candidate, tuva::sOk;
        // Without a version only the main list counts, so an ID found only among auxiliary
        // agreements gives eNotFound.
        if (!version) break;
    }
    return tuva::eNotFound;
}

result_t AgreementFinder::FindLastAccepted(std::string_view id, Agreement& agreement) const {
    tuva::vector_t<AgreementAcceptanceFact> facts;
    if (const result_t result = TUVA_TRY(tracer_, manager_.GetAllAcceptanceFacts(facts)); Failed(result))
        return result;
    const AgreementAcceptanceFact* last = nullptr;
    // Facts come in the manager's order, and `>=` lets a later one win a tie: accepted answers
    // with times 10, 20 and 20 select the third. Unaccepted facts don't count, however new.
    for (const AgreementAcceptanceFact& fact : facts)
        if (fact.accepted && fact.agreementId == id &&
            (!last || fact.modificationTime >= last->modificationTime))
            last = &fact;
    return last ? Find(id, last->version, agreement) : tuva::eNotFound;
}

}  // namespace product_platform
