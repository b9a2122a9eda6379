#pragma once

#include <map>
#include <mutex>

#include "tuva/host/ipm_sources.h"
#include "tuva/service_locator.h"

namespace host::ipm {

// Evaluates filters on the module's parameters, such as "Localization=de&OsInfo.Version.Major=10".
// Thread-safe.
//
// For some parameters, the module reads files or creates logics. So each is requested when it's first needed,
// and cached until the module reports a change.
class Filters {
public:
    explicit Filters(tuva::IServiceLocator& locator) : locator_(locator) {}

    // Returns true for empty filters, and false for invalid filters and missing parameters.
    bool Hold(std::string_view filter);

    tuva::variant_t Value(std::string_view name);  // empty if missing
    // Requests a cached value again. Returns true if it has changed.
    bool Refresh(std::string_view name);

private:
    bool HoldsTerm(std::string_view term);

    tuva::IServiceLocator& locator_;
    std::mutex mutex_;  // never locked while calling the module
    std::map<std::string, tuva::variant_t, std::less<>> values_;
    std::uint64_t refreshes_ = 0;
};

}  // namespace host::ipm
