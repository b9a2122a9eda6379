#pragma once

#include "bl/agreements/agreements_path.h"
#include "tuva/trace.h"

namespace product_platform {

class AgreementFinder {
public:
    using Agreement = licensing::agreements::AgreementDescription;
    using Manager = licensing::agreements::IAgreementsManager;

    // Both must outlive this object.
    AgreementFinder(tuva::ITracer* tracer, Manager& manager) : tracer_(tracer), manager_(manager) {}

    // Returns 0x8000004C if there is none. ById finds only current versions.
    tuva::result_t TryFind(const bl::agreements::AgreementFilter& filter, Agreement& agreement) const;

private:
    tuva::result_t Find(std::string_view id, std::optional<std::string_view> version,
                        Agreement& agreement) const;
    tuva::result_t FindLastAccepted(std::string_view id, Agreement& agreement) const;

    tuva::ITracer* const tracer_;
    Manager& manager_;
};

}  // namespace product_platform
