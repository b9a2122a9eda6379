// The answers that wait in the registry until the agreements manager takes them.
#pragma once

#include <optional>

#include "bl/agreements/agreements_manager.h"
#include "tuva/host/storage.h"
#include "tuva/service_locator.h"

namespace bl::agreements {

class StagedFacts {
public:
    using Fact = licensing::agreements::AgreementAcceptanceFact;

    // Throws where the setup has not made the place for them.
    StagedFacts(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

    tuva::result_t Write(const Fact& fact);  // what was written before a failure stays
    // Empty when there is none, or only a part of one. Throws for what can't be read, std::bad_cast for a
    // value of another type.
    std::optional<Fact> Read(const tuva::string8_t& id);
    tuva::result_t Clear();

private:
    tuva::ITracer* const tracer_;
    tuva::InterfacePtr<tuva::IStorage> agreements_;
};

}  // namespace bl::agreements
