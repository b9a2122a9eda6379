// Answers staged in the registry for the agreements manager.
#pragma once

#include <optional>

#include "bl/agreements/agreements_manager.h"
#include "tuva/host/storage.h"
#include "tuva/service_locator.h"

namespace bl::agreements {

class StagedFacts {
public:
    using Fact = licensing::agreements::AgreementAcceptanceFact;

    // Throws if the setup hasn't created their registry key.
    StagedFacts(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

    tuva::result_t Write(const Fact& fact);  // may write only a part before a failure
    // Returns `std::nullopt` if there is no complete answer. Throws if reading fails, or std::bad_cast if a
    // value has the wrong type.
    std::optional<Fact> Read(const tuva::string8_t& id);
    tuva::result_t Clear();

private:
    tuva::ITracer* const tracer_;
    tuva::InterfacePtr<tuva::IStorage> agreements_;
};

}  // namespace bl::agreements
