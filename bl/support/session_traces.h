// Enables and disables the traces of a support session, and removes its files.
#pragma once

#include <functional>

#include "bl/core/product_id.h"
#include "bl/support/support_tools.h"
#include "tuva/host/environment.h"
#include "tuva/service_locator.h"

namespace bl::support {

// The owner must serialize the calls, except MayClearNetworkTraces, and make all of them as the service.
class SessionTraces {
public:
    SessionTraces(tuva::ITracer* tracer, tuva::IServiceLocator& locator, tuva::IEnvironment* environment)
        : tracer_(tracer), locator_(locator), environment_(environment) {}

    bool HasEnoughFreeSpace() const;  // for the trace folder
    // Stops at the first failure, and leaves enabled traces on.
    tuva::result_t EnableTraces(const support_tools::SessionConfig& config) const;
    // These two functions trace failures and continue.
    void DisableTraces() const;
    void ClearTraces(tuva::DateTime since) const;

    // Returns false if the product has no network traces, or must keep all traces.
    bool MayClearNetworkTraces() const;
    tuva::result_t ClearNetworkTraces() const;

private:
    using Filter = std::function<bool(std::u16string_view path)>;

    tuva::result_t EnableProductTraces(bool lowLevel, product_platform::ProductId productType) const;
    tuva::result_t SetTrafficDumperEnabled(bool enabled) const;
    tuva::result_t SetTracingFilterMask(std::uint32_t mask) const;
    bool KeepsTraces() const;
    bool MayClear() const;
    bool IsFileCreatedAfter(std::u16string_view path, tuva::DateTime threshold) const;
    tuva::result_t ClearFolder(const tuva::string16_t& folder, const Filter& filter) const;
    tuva::result_t ClearTrafficFolder(const Filter& filter) const;

    tuva::ITracer* const tracer_;
    tuva::IServiceLocator& locator_;
    tuva::IEnvironment* const environment_;
};

}  // namespace bl::support
